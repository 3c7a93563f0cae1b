import type { Plandeck } from '../../records/plandecks.ts';
import { changeAppInputs, changeConventions } from './changeBlocks.ts';
import { changeDescription, changeHead, HEAD } from './changeHead.ts';
import { changeItems } from './changeItems.ts';
import { applyEdits, type Edit, isSame } from './edits.ts';
import { linesOf } from './lines.ts';
import { type Layout, readPlandeckMd } from './read.ts';
import { toPlandeckMd } from './write.ts';

const MEMBERS = [...HEAD, 'description', 'appInputs', 'resources', 'workflow', 'conventions'] as const;

/**
 * The text of a card with what is new in `after`. All else stays as somebody has written it: people and agents also
 * work from what no field of a card holds.
 */
export function changePlandeckMd(
  markdown: string,
  before: Partial<Plandeck>,
  after: Partial<Plandeck>,
): string {
  const changed = MEMBERS.filter(member => !isSame(before[member] || '', after[member] || ''));
  if (changed.length === 0) return markdown;
  const { card: read, layout } = readPlandeckMd(markdown);
  const text = applyEdits(markdown, findEdits(markdown, layout, { before, after, changed }));

  // Some texts are laid out so that a change doesn't come out right.
  const now = readPlandeckMd(text).card;
  const wanted = readPlandeckMd(toPlandeckMd(after)).card;
  const isRight = MEMBERS.every(member => {
    return isAlike(now[member], changed.includes(member) ? wanted[member] : read[member]);
  });
  return isRight ? text : writeAnew(markdown, layout, after);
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

/** Empty fields are told in several ways, and prose may end with a blank line. */
function isAlike(a: unknown, b: unknown): boolean {
  const plain = (value: unknown) =>
    JSON.stringify(value, (_key, member) => {
      if (typeof member !== 'string') return member;
      return ['', '-'].includes(member.trim()) ? undefined : member.trim();
    });
  return plain(a) === plain(b);
}

/** What no field holds stands below then. */
function writeAnew(markdown: string, { sections }: Layout, card: Partial<Plandeck>): string {
  const lines = markdown.split(/\r?\n/);
  const others = sections.filter(({ section }) => section === 'other');
  const texts = others.map(({ from, to }) => `\n${lines.slice(from, to).join('\n').trimEnd()}\n`);
  return toPlandeckMd(card) + texts.join('');
}
