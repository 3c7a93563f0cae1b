/*
 * Turns changed conventions and app inputs into line edits against the Markdown that a card
 * already has. The exported functions get the parsed lines and the layout that says where things
 * stand, and they only return edits, which count in the lines as they were before any change.
 * Conventions are compared part by part and then label by label; app inputs are rendered as a
 * whole, and replaceLines narrows that down to the lines that differ.
 */
import type { ConventionBlock, Plandeck } from '../../records/plandecks.ts';
import { append, type Edit, isSame, keyLinesIn, replaceLines, trimPlace, withValue } from './edits.ts';
import type { Line } from './lines.ts';
import type { Layout } from './read.ts';
import { _renderConventions, renderAppInput } from './write.ts';

const PARTS = {
  input: '### Input Conventions',
  output: '### Output Conventions',
  errorHandling: '### Error Handling',
} as const;

/** Changes the conventions that are different, each label where it stands. */
export function changeConventions(
  lines: Line[],
  { conventions: places, sections }: Layout,
  before: Partial<Plandeck['conventions']>,
  after: Partial<Plandeck['conventions']>,
): Edit[] {
  // A part that is absent counts as an empty list, so undefined against [] yields no edit.
  const changed = (Object.keys(PARTS) as (keyof typeof PARTS)[]).filter(
    part => !isSame(before[part] ?? [], after[part] ?? []),
  );
  const edits = changed.flatMap(part => {
    const place = places[part] && trimPlace(lines, places[part]);
    if (!place) return [];
    const text = lines.slice(place.from, place.to).map(({ raw }) => raw);
    return replaceLines(lines, place, changeBlock(text, before[part], after[part]));
  });

  // Changed parts without a place have got no edit above, so they are added here together with
  // their headings.
  const missing = changed.filter(part => !places[part]);
  if (missing.length === 0) return edits;
  const added = missing.flatMap(part => ['', PARTS[part], ...blockLines(after[part])]);
  const section = sections.find(place => place.section === 'conventions');
  if (!section) return [...edits, append(lines, ['## Execution Conventions', ...added])];
  const { to } = trimPlace(lines, section);
  return [...edits, { from: to, to, lines: added }];
}

/** Only the labels whose content is new, as long as they are the same ones. */
function changeBlock(text: string[], before?: ConventionBlock, after?: ConventionBlock): string[] {
  const [was, now] = [entriesOf(before), entriesOf(after)];
  const keyLines = keyLinesIn(text);
  const isKept = (key: string, at: number) => key === was[at]?.[0] && key === now[at]?.[0];
  const hasSameLabels = keyLines.length === was.length && was.length === now.length;
  // Entries and key lines are matched by position, so number, order and names must agree in all
  // three. If the text and the old block have the labels A, B and the new block has A, C, the
  // whole block is rendered anew.
  if (was.length === 0 || !hasSameLabels || !keyLines.every(({ key }, at) => isKept(key, at))) {
    return blockLines(after);
  }
  // Goes from the last label to the first: a value that gets longer or shorter moves only what
  // stands below it, so from and to stay true for the labels above.
  return keyLines.reduceRight((changed, { from, to }, at) => {
    if (isSame(was[at], now[at])) return changed;
    return changed.toSpliced(from, to - from, ...withValue(text[from]!, now[at]![1]));
  }, text);
}

const entriesOf = (block: ConventionBlock | undefined): [string, string][] =>
  Array.isArray(block) ? block.flatMap(group => Object.entries(group)) : [];

const blockLines = (block: ConventionBlock | undefined): string[] =>
  _renderConventions(block).trimEnd().split('\n');

/** What a mini app asks for; a card without it has no such section. */
export function changeAppInputs(
  lines: Line[],
  { appInputs: place, sections }: Layout,
  appInputs: Plandeck['appInputs'],
): Edit[] {
  const section = sections.find(found => found.section === 'appInputs');
  const text = appInputs.flatMap(renderAppInput);
  if (section && text.length === 0) return [{ ...section, lines: [] }];
  if (place) return replaceLines(lines, trimPlace(lines, place), text.slice(0, -1));
  // The heading stands at section.from, so the inputs go right below it.
  if (section) return [{ from: section.from + 1, to: section.from + 1, lines: ['', ...text] }];
  const [first] = sections;
  const added = ['## App Inputs', '', ...text];
  return [first ? { from: first.from, to: first.from, lines: added } : append(lines, added)];
}
