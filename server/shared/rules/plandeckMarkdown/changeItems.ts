/*
 * Changes the resources or the workflow of a card with as few touched lines as possible. Each new
 * item is first traced to the old one it came from; its lines are then kept, changed member by
 * member or rendered anew. If all items stay in their places, each gets its own edit, otherwise
 * the whole list is put together again with the old gaps. A changed item is parsed again to check
 * that it says what was asked for, and is rendered from scratch if it doesn't.
 */
import type { PlandeckResource, PlandeckStep } from '../../records/plandecks.ts';
import {
  append,
  type Edit,
  isAlike,
  isSame,
  keyLinesIn,
  replaceLines,
  trimPlace,
  withValue,
} from './edits.ts';
import type { Line } from './lines.ts';
import { type Layout, type Place, parsePlandeckMd } from './read.ts';
import { RESOURCE_FIELDS } from './resources.ts';
import { STEP_FIELDS } from './workflow.ts';
import { renderResource, renderStep } from './write.ts';

export type Item = PlandeckResource | PlandeckStep;

interface Kind {
  section: 'resources' | 'workflow';
  /**
   * Also put above an item's lines in read, so the parser must know it as the heading of this
   * section.
   */
  heading: string;
  /** Which keys tell which member. */
  fields: Record<string, string>;
  /**
   * The parameter is never so that renderers for different items fit in one table. The compiler
   * therefore doesn't check that an item belongs to its section; callers of changeItems must pair
   * them rightly.
   */
  render: (item: never) => string[];
  /** What stands there when there are no items. */
  none: string[];
}

const KINDS: Record<Kind['section'], Kind> = {
  resources: {
    section: 'resources',
    heading: '## Resource Dependencies',
    fields: RESOURCE_FIELDS,
    render: renderResource,
    none: ['暂无'],
  },
  workflow: {
    section: 'workflow',
    heading: '## Execution Workflow',
    fields: STEP_FIELDS,
    render: renderStep,
    none: [],
  },
};

/** Changes a list where it stands: what is the same keeps its lines, with all that only people read there. */
export function changeItems(
  lines: Line[],
  layout: Layout,
  section: Kind['section'],
  known: Item[],
  after: Item[],
): Edit[] {
  const kind = KINDS[section];
  const starts = layout[section];
  // A card that says something else than its text doesn't tell what has become of which item.
  const before = known.length === starts.length ? known : [];
  if (starts.length === 0) return addList(lines, layout, kind, after);
  // An item reaches to the next one or to the end of its section, whichever comes first, without
  // the blank lines and rules behind it. Those belong to the gap.
  const bodies = starts.map((from, at) => {
    const end = layout.sections.find(place => place.from < from && from < place.to)?.to ?? lines.length;
    return trimPlace(lines, { from, to: Math.min(end, starts[at + 1] ?? end) });
  });
  const textOf = ({ from, to }: Place) => lines.slice(from, to).map(({ raw }) => raw);
  const origins = findOrigins(before, after);
  const texts = after.map((item, at) => {
    const origin = origins[at]!;
    return origin < 0 ? render(kind, item) : changeItem(kind, textOf(bodies[origin]!), before[origin]!, item);
  });
  // Nothing was added, removed or moved, so separate edits do, and what stands between the items
  // isn't touched.
  if (after.length === before.length && origins.every((origin, at) => origin === at)) {
    return texts.flatMap((text, at) => replaceLines(lines, bodies[at]!, text));
  }
  const whole = { from: starts[0]!, to: bodies.at(-1)!.to };
  // What stood behind an item moves along with it. A new item, or one that was the last, has no
  // such gap and gets a blank line, except between two plain texts, which follow each other
  // directly.
  const gapBehind = (at: number) => {
    const origin = origins[at]!;
    const next = starts[origin + 1];
    if (origin >= 0 && next !== undefined) return textOf({ from: bodies[origin]!.to, to: next });
    return typeof after[at] === 'string' && typeof after[at + 1] === 'string' ? [] : [''];
  };
  const list = texts.flatMap((text, at) => (at < texts.length - 1 ? [...text, ...gapBehind(at)] : text));
  return replaceLines(lines, whole, after.length > 0 ? list : kind.none);
}

/** Which of the items before each one was; -1 for a new one. */
function findOrigins(before: Item[], after: Item[]): number[] {
  // Runs from the surest match to the weakest, and an old item can be claimed only once. From A,
  // B, C to C, A, D the first pass gives 2 and 0; D has no namesake, and its position 2 is already
  // taken, so it stays -1 and counts as new. From A, B to A, D it would take the place of B, as a
  // renamed item.
  const origins = after.map(() => -1);
  const claim = (isIt: (was: Item, now: Item, wasAt: number, nowAt: number) => boolean) => {
    after.forEach((now, nowAt) => {
      if (origins[nowAt] !== -1) return;
      origins[nowAt] = before.findIndex(
        (was, wasAt) => !origins.includes(wasAt) && isIt(was, now, wasAt, nowAt),
      );
    });
  };
  claim(isSame);
  claim((was, now) => nameOf(was) === nameOf(now));
  if (before.length === after.length) claim((_was, _now, wasAt, nowAt) => wasAt === nowAt);
  return origins;
}

export const nameOf = (item: Item): string => (typeof item === 'string' ? item : item.name);

/** Changes what is different about an item; one that is laid out in some other way is written anew. */
function changeItem(kind: Kind, text: string[], before: Item, after: Item): string[] {
  if (isSame(before, after)) return text;
  const rendered = render(kind, after);
  if (typeof before === 'string' || typeof after === 'string') return rendered;
  const was = before as unknown as Record<string, unknown>;
  const now = after as unknown as Record<string, unknown>;
  // An absent member and an empty one count as the same, so neither leads to a change.
  const members = Object.keys({ ...was, ...now }).filter(name => !isSame(was[name] || '', now[name] || ''));
  let changed = text;
  for (const member of members) changed = changeMember(kind, changed, member, was[member], now[member]);
  // The changes above partly rest on searching for words, which may hit the wrong line. They count
  // only if the result reads the same as the rendered item.
  return isAlike(read(kind, changed), read(kind, rendered)) ? changed : rendered;
}

/**
 * Tries three ways in turn: the line whose key tells the member, the first line that contains the
 * old value, and a new key line below the last one.
 */
function changeMember(kind: Kind, text: string[], member: string, was: unknown, now: unknown): string[] {
  // Keys are looked up in lower case, so the names in fields must be written that way.
  const isField = (key: string) => key.toLowerCase() in kind.fields;
  const keyLine = keyLinesIn(text, isField).find(({ key }) => kind.fields[key.toLowerCase()] === member);
  if (keyLine) {
    const lines = withValue(text[keyLine.from]!, now);
    return text.toSpliced(keyLine.from, keyLine.to - keyLine.from, ...lines);
  }
  // The name and the number of a step stand in its first line, and a short description may stand anywhere.
  const at = was ? text.findIndex(line => line.includes(String(was))) : -1;
  // The new value comes from a function because replace would read signs like $& in a plain string
  // as patterns.
  if (at >= 0)
    return text.with(
      at,
      text[at]!.replace(String(was), () => String(now ?? '')),
    );
  const key = Object.keys(kind.fields).find(name => kind.fields[name] === member);
  const last = keyLinesIn(text, isField).at(-1);
  // A new line takes the indentation of the last key line, or that of the item's first line if
  // there are no keys; in that case it goes right below the first line.
  const [indent = ''] = /^\s*/.exec(text[last?.from ?? 0]!) ?? [];
  const label = key?.replace(/\b\w/g, letter => letter.toUpperCase());
  return text.toSpliced(last?.to ?? 1, 0, ...withValue(`${indent}- **${label}**:`, now));
}

function addList(lines: Line[], { sections }: Layout, kind: Kind, items: Item[]): Edit[] {
  const list = items.flatMap(item => [...render(kind, item), ...(typeof item === 'string' ? [] : [''])]);
  const section = sections.find(place => place.section === kind.section);
  if (!section) return [append(lines, [kind.heading, '', ...list])];
  // The word that stands for an empty list has to go once there are items. Where none is an empty
  // array this finds nothing, and the list goes to the end of the section.
  const none = lines.findIndex(
    ({ text, at }) => at > section.from && at < section.to && kind.none.includes(text),
  );
  if (none >= 0) return [{ from: none, to: none + 1, lines: list }];
  const { to } = trimPlace(lines, section);
  return [{ from: to, to, lines: ['', ...list.slice(0, -1)] }];
}

/** Without the blank line at its end. */
function render(kind: Kind, item: Item): string[] {
  return kind
    .render(item as never)
    .join('\n')
    .trimEnd()
    .split('\n');
}

/** What an item says, however its empty fields are told. */
function read(kind: Kind, text: string[]): unknown {
  // The heading makes a small card of the lines, so the same parser reads them as for a whole one.
  // Sorting makes the order of the fields irrelevant.
  const items = parsePlandeckMd([kind.heading, ...text].join('\n'))[kind.section];
  return items.map(item =>
    Object.entries(item)
      .filter(([, value]) => !['', '-'].includes(value))
      .sort(),
  );
}
