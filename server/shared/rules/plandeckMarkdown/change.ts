import type { Plandeck } from '../../records/plandecks.ts';
import { changeAppInputs, changeConventions } from './changeBlocks.ts';
import { changeDescription, changeHead, HEAD } from './changeHead.ts';
import { changeItems, type Item, nameOf } from './changeItems.ts';
import { mendDescription } from './description.ts';
import { applyEdits, type Edit, isAlike, isSame } from './edits.ts';
import { linesOf } from './lines.ts';
import { type Layout, readPlandeckMd } from './read.ts';
import { toPlandeckMd } from './write.ts';

const MEMBERS = [...HEAD, 'description', 'appInputs', 'resources', 'workflow', 'conventions'] as const;

/**
 * The text of a card with what is new in `after`. All else stays as somebody has written it: people and agents also
 * work from what no field of a card holds.
 */
export function changePlandeckMd(
  written: string,
  before: Partial<Plandeck>,
  after: Partial<Plandeck>,
): string {
  const changed = MEMBERS.filter(member => !isSame(before[member] || '', after[member] || ''));
  if (changed.length === 0) return written;
  const markdown = mendDescription(written, before);
  const { card: read, layout } = readPlandeckMd(markdown);
  const change = { ...withUnread(before, after, read), changed };
  const text = applyEdits(markdown, findEdits(markdown, layout, change));

  // Some texts are laid out so that a change doesn't come out right.
  const now = readPlandeckMd(text).card;
  const wanted = readPlandeckMd(toPlandeckMd(change.after)).card;
  const isRight = MEMBERS.every(member => {
    return isAlike(now[member], changed.includes(member) ? wanted[member] : read[member]);
  });
  return isRight ? text : writeAnew(markdown, layout, change.after);
}

/**
 * Earlier versions have read only the beginning of some texts, and kept that as the card: the items behind, of which it
 * doesn't know, stay where they are.
 */
function withUnread(before: Partial<Plandeck>, after: Partial<Plandeck>, read: Plandeck) {
  const cards = { before: { ...before }, after: { ...after } };
  for (const list of ['resources', 'workflow'] as const) {
    const known: Item[] = before[list] ?? [];
    const unread: Item[] = read[list].slice(known.length);
    const isBeginning =
      unread.length > 0 && known.every((item, at) => nameOf(item) === nameOf(read[list][at]!));
    if (!isBeginning) continue;
    for (const card of [cards.before, cards.after])
      Object.assign(card, { [list]: [...(card[list] ?? []), ...unread] });
  }
  return cards;
}

interface Change {
  before: Partial<Plandeck>;
  after: Partial<Plandeck>;
  changed: (typeof MEMBERS)[number][];
}

function findEdits(markdown: string, layout: Layout, { before, after, changed }: Change): Edit[] {
  const lines = linesOf(markdown);
  const head = Object.fromEntries(
    HEAD.filter(member => changed.includes(member)).map(member => [member, after[member] ?? '']),
  );
  const list = (section: 'resources' | 'workflow') =>
    changed.includes(section)
      ? changeItems(lines, layout, section, before[section] ?? [], after[section] ?? [])
      : [];
  return [
    ...changeHead(lines, layout, before, head),
    ...(changed.includes('description') ? changeDescription(lines, layout, after.description ?? '') : []),
    ...(changed.includes('appInputs') ? changeAppInputs(lines, layout, after.appInputs ?? []) : []),
    ...list('resources'),
    ...list('workflow'),
    ...(changed.includes('conventions')
      ? changeConventions(lines, layout, before.conventions ?? {}, after.conventions ?? {})
      : []),
  ];
}

/** What no field holds stands below then. */
function writeAnew(markdown: string, { sections }: Layout, card: Partial<Plandeck>): string {
  const lines = markdown.split(/\r?\n/);
  const others = sections.filter(({ section }) => section === 'other');
  const texts = others.map(({ from, to }) => `\n${lines.slice(from, to).join('\n').trimEnd()}\n`);
  return toPlandeckMd(card) + texts.join('');
}
