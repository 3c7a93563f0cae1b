/** How agents call the chapter on the one they work for, without its number. */
const OF_USER = [
  /^USER\b(?! [A-Z]{2})/,
  /^(?:(?:my |personal )?(?:notes|facts|info(?:rmation)?|details|what i (?:know|have learn(?:ed|t))|learn(?:ed|t)) (?:about|on) |about )?(?:the |my |your )?(?:user|employer|owner|boss)(?:['’]s)?(?: (?:profile|index|notes|facts|memory|background|preferences|habits|details|info(?:rmation)?))?(?:(?:\s*[:：(（,，]|\s[-–—]\s).*)?$/i,
  /^(?:关于)?(?:我的)?(?:用户|雇主|老板|主人)(?:的?(?:索引|画像|信息|资料|档案|偏好|习惯|笔记|备注|记录|背景|情况))?(?:(?:\s*[:：(（，]|\s[-–—]\s).*)?$/,
];
const NUMBER = /^(?:§\s*\d+|\d+[.、)]?|[一二三四五六七八九十]+、)\s*/;

type Kind = 'lasting' | 'user' | 'experience';

interface Chapter {
  /** What an agent is lasts; the rest it has noted while it worked here. */
  kind: Kind;
  heading: string;
  text: string;
}

/** The file of an agent in its order, cut where its notes begin and end. */
function chaptersOf(persona: string): Chapter[] {
  const chapters: Chapter[] = [];
  for (const section of persona.split(/^(?=#{1,6}[^\S\n])/m)) {
    const [heading] = /^(?:#.*\n?)?/.exec(section)!;
    const last = chapters.at(-1);
    if (last && last.kind !== 'lasting' && !ends(last, heading)) last.text += section;
    else chapters.push({ kind: kindOf(heading), heading, text: section.slice(heading.length) });
  }
  return chapters;
}

/** Without the signs of its font. */
const titleOf = (heading: string): string => heading.replace(/^#+|[*_`]+/g, '').trim();

function kindOf(heading: string): Kind {
  if (/^# Experience\s*$/.test(heading)) return 'experience';
  const title = titleOf(heading).replace(NUMBER, '');
  return OF_USER.some(name => name.test(title)) ? 'user' : 'lasting';
}

function ends({ kind, heading }: Chapter, next: string): boolean {
  if (kind === 'experience') return false;
  if (kindOf(next) === 'experience') return true;
  // Where chapters have a sign of their own, an agent may have written other headings among its notes.
  if (titleOf(heading).startsWith('§')) return titleOf(next).startsWith('§');
  return next.search(/[^#]/) <= heading.search(/[^#]/);
}

/** The file without what the agent has noted of its user. The headings stay: elsewhere there is something to note, too. */
export const withoutNotes = (persona: string): string =>
  chaptersOf(persona)
    .map(({ kind, heading, text }) => (kind === 'lasting' ? heading + text : `${heading.trimEnd()}\n\n`))
    .join('')
    .replace(/\n\n$/, '\n');

/** What an agent is, whatever it has noted and wherever. */
export const lastingPartOf = (persona: string): string =>
  chaptersOf(persona)
    .filter(({ kind }) => kind === 'lasting')
    .map(({ heading, text }) => heading + text)
    .join('');

const closed = (persona: string): string => persona.replace(/\n?$/, '\n');

/** The file with what the agent has noted here, which stands in `known`. */
export function withNotesOf(persona: string, known: string): string {
  const chapters = chaptersOf(closed(persona));
  const notes = chaptersOf(closed(known));
  for (const kind of ['user', 'experience'] as const) {
    const [first, ...others] = notes.filter(chapter => chapter.kind === kind);
    if (!first) continue;
    const text = first.text + others.map(chapter => chapter.heading + chapter.text).join('');
    const place = chapters.find(chapter => chapter.kind === kind);
    if (place) {
      place.text = text;
      continue;
    }
    // Behind the heading of the experience, everything would belong to that.
    const end = chapters.findIndex(chapter => chapter.kind === 'experience');
    const added = { kind, heading: `\n${first.heading}`, text };
    chapters.splice(end < 0 ? chapters.length : end, 0, added);
  }
  return chapters.map(({ heading, text }) => heading + text).join('');
}
