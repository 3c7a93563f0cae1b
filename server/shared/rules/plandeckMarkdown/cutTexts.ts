import type { Plandeck } from '../../records/plandecks.ts';
import { type Item, nameOf } from './changeItems.ts';
import { mendDescription } from './description.ts';
import { isAlike } from './edits.ts';
import { withoutIndents } from './lines.ts';
import { parsePlandeckMd } from './read.ts';

/**
 * The card with all that its text says. Earlier versions have cut off what stood behind a line that looked like a heading or
 * another field, and the indentation of all lines. The same card when there is nothing to add.
 */
export function withCutTexts(card: Plandeck, markdown: string): Plandeck {
  // Only a longer value has lines of its own.
  if (!/^[^\S\n]+\S/m.test(markdown)) return card;
  const written = mendDescription(markdown, card);
  const read = parsePlandeckMd(written);
  // A single blank doesn't tell a field's text, which is then read as those versions have read it.
  const cut = parsePlandeckMd(written.replace(/^[^\S\n]+/gm, ' '));
  const added: Partial<Plandeck> = {};
  for (const list of ['resources', 'workflow'] as const) {
    const known: Item[] = Array.isArray(card[list]) ? card[list] : [];
    const found: Item[] = read[list];
    // Otherwise somebody has changed it in the form, and what the text says beside it may have been deleted there.
    const isCut = known.length > 0 && isAlike(known, cut[list]);
    const isBeginning = known.every((item, at) => found[at] && nameOf(item) === nameOf(found[at]));
    if (!isCut || !isBeginning) continue;
    const whole = found.map((item, at) => {
      const was = known[at];
      if (!was) return item;
      return lengthOf(item) <= lengthOf(was) ? was : withNewWords(item, was);
    });
    if (whole.some((item, at) => item !== known[at])) Object.assign(added, { [list]: whole });
  }
  return Object.keys(added).length > 0 ? { ...card, ...added } : card;
}

/**
 * Whoever missed what was cut off may have written it anew. Only what begins a longer text, or stood behind a key in one,
 * was misread.
 */
function withNewWords(item: Item, known: Item): Item {
  const told = new Map(Object.entries(item).map(([field, text]) => [field, withoutIndents(String(text))]));
  const all = [...told.values()].join('\n');
  const isNew = ([field, value]: [string, unknown]) => {
    const text = withoutIndents(String(value ?? ''));
    return !['', '-'].includes(text) && !told.get(field)?.startsWith(text) && !all.includes(`**: ${text}`);
  };
  return Object.assign(item, Object.fromEntries(Object.entries(known).filter(isNew)));
}

/** Of all its words; an empty field is told as a dash. */
const lengthOf = (item: Item): number =>
  Object.values(item)
    .filter(value => value !== '-')
    .join('').length;
