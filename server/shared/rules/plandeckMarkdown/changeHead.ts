/*
 * Makes line edits for the top of a card: the members in its front matter, its title and its
 * description. Both functions leave the lines alone and return edits that count in the unchanged
 * text, so these have to be applied from below. Members are found by their key at the beginning of
 * a line, while the description is compared line by line from both ends.
 */
import type { Plandeck } from '../../records/plandecks.ts';
import { asWritten } from './description.ts';
import type { Edit } from './edits.ts';
import { inOneLine, type Line } from './lines.ts';
import type { Layout } from './read.ts';

export type HeadMember = 'id' | 'name' | 'category' | 'agent' | 'version' | 'tags';

export const HEAD: HeadMember[] = ['id', 'name', 'category', 'agent', 'version', 'tags'];

/** Changes the lines at the head of a card, and its title when that says the same. */
export function changeHead(
  lines: Line[],
  { frontMatter, title }: Layout,
  before: Partial<Plandeck>,
  changes: Partial<Pick<Plandeck, HeadMember>>,
): Edit[] {
  const isTitle = title !== undefined && lines[title]!.text.slice(2).trim() === before.name;
  const edits: Edit[] = [];
  if (changes.name !== undefined && isTitle) {
    edits.push({ from: title, to: title + 1, lines: [`# ${inOneLine(changes.name)}`] });
  }
  // Here to is the closing rule, so lines put there become the last ones of the head. Without a
  // head both are 0, and a new one with its own rules goes to the very top.
  const { from, to } = frontMatter ?? { from: 0, to: 0 };
  const added: string[] = [];
  for (const member of HEAD) {
    const value = changes[member];
    if (value === undefined) continue;
    const told = inOneLine([value].flat().join(', '));
    // If a key stands there twice, the last line is the one that changes.
    const at = lines.slice(from, to).findLastIndex(({ text }) => text.startsWith(`${member}:`));
    if (at >= 0) edits.push({ from: from + at, to: from + at + 1, lines: [`${member}: ${told}`] });
    // A card without a head has its name from the title.
    else if (member !== 'name' || !isTitle) added.push(`${member}: ${told}`);
  }
  if (added.length === 0) return edits;
  return [...edits, { from: to, to, lines: frontMatter ? added : ['---', ...added, '---', ''] }];
}

/** The description has its place below the title; paragraphs that stay keep their lines. */
export function changeDescription(lines: Line[], layout: Layout, description: string): Edit[] {
  const text = description.trim() ? asWritten(description.trim()).split(/\r?\n/) : [];
  const { description: places, title, frontMatter } = layout;
  if (places.length === 0) {
    const at = title === undefined ? (frontMatter ? frontMatter.to + 1 : 0) : title + 1;
    return text.length > 0 ? [{ from: at, to: at, lines: ['', ...text] }] : [];
  }
  // Whoever has read the card may not know of the blank lines between.
  const hasBlankLines = text.some(line => !line.trim());
  const told = new Set(places);
  // Lines in between that are neither description nor blank are left out here, so no edit touches
  // them. Blank ones count only if the new text has some too; otherwise they would all look
  // removed.
  const old = lines.slice(places[0], places.at(-1)! + 1).filter(line => {
    return told.has(line.at) || (hasBlankLines && !line.text);
  });
  const isSame = (line: Line | undefined, now: string | undefined) => line?.text === now?.trim();
  let start = 0;
  while (start < Math.min(old.length, text.length) && isSame(old[start], text[start])) start++;
  let end = 0;
  // Keeps both ends from claiming the same line. From A, A to A the start takes one, most is 0,
  // and the second A is removed.
  const most = Math.min(old.length, text.length) - start;
  while (end < most && isSame(old.at(-end - 1), text.at(-end - 1))) end++;

  const added = text.slice(start, text.length - end);
  const removed = old.slice(start, old.length - end);
  if (removed.length === 0) {
    const at = start > 0 ? old[start - 1]!.at + 1 : old[0]!.at;
    return added.length > 0 ? [{ from: at, to: at, lines: added }] : [];
  }
  // Removed lines needn't be neighbours, so each gets its own edit, and the first one brings all
  // the new lines.
  return removed.map(({ at }, place) => ({ from: at, to: at + 1, lines: place === 0 ? added : [] }));
}
