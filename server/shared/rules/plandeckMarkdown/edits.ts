import { createFields } from './fields.ts';
import { type Line, linesOf, withoutIndents } from './lines.ts';
import type { Place } from './read.ts';
import { _mdVal } from './write.ts';

/** Lines that come into the place of others. */
export interface Edit extends Place {
  lines: string[];
}

/** The new lines get the same ends as those around them. */
export function applyEdits(text: string, edits: Edit[]): string {
  const ending = text.includes('\r\n') ? '\r' : '';
  const lines = text.split('\n');
  // What stands below goes first, so that the places above stay true.
  const fromBelow = edits.toReversed().toSorted((a, b) => b.from - a.from);
  for (const { from, to, lines: added } of fromBelow) {
    lines.splice(from, to - from, ...added.map(line => line + ending));
  }
  return lines.join('\n').replace(/\r$/, '');
}

/** Leaves those lines alone that are the same at the beginning and the end. */
export function replaceLines(lines: Line[], { from, to }: Place, added: string[]): Edit[] {
  let start = 0;
  while (from + start < to && start < added.length && lines[from + start]!.raw === added[start]) start++;
  let end = 0;
  while (
    to - end > from + start &&
    added.length - end > start &&
    lines[to - end - 1]!.raw === added.at(-end - 1)
  ) {
    end++;
  }
  const edit = { from: from + start, to: to - end, lines: added.slice(start, added.length - end) };
  return edit.from === edit.to && edit.lines.length === 0 ? [] : [edit];
}

/** The place without the blank lines around it, and without the rules at its end; an indented one is some field's text. */
export function trimPlace(lines: Line[], { from, to }: Place): Place {
  let [start, end] = [from, to];
  while (end > from && ['', '---'].includes(lines[end - 1]!.raw.trimEnd())) end--;
  while (start < end && !lines[start]!.text) start++;
  return { from: start, to: end };
}

/** Adds lines below everything. */
export function append(lines: Line[], added: string[]): Edit {
  const { to } = trimPlace(lines, { from: 0, to: lines.length });
  return { from: to, to, lines: ['', ...added] };
}

/** The lines like `- **Key**: value` in a text, each with the value that it begins. */
export function keyLinesIn(text: string[], hasText?: (key: string) => boolean): (Place & { key: string })[] {
  const fields = createFields(hasText);
  const found: (Place & { key: string })[] = [];
  let isValue = false;
  for (const line of linesOf(text.join('\n'))) {
    if (!line.text) continue;
    const entry = fields.read(line);
    if (entry) found.push({ key: entry[0], from: line.at, to: line.at + 1 });
    isValue = entry !== null || (isValue && line.isIndented);
    if (isValue) found.at(-1)!.to = line.at + 1;
  }
  return found;
}

/** The same line with another value, whose further lines stand below the key. */
export function withValue(line: string, value: unknown): string[] {
  const [head = '', indent = '', gap = ''] = /^(\s*)[-*]\s(\s*)\*\*.+?\*\*[:：]/.exec(line) ?? [];
  return `${head} ${_mdVal(value).replaceAll('\n', `\n${indent}${gap}`)}`.split('\n');
}

export const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

/**
 * Whether two cards, or parts of them, say the same. Empty fields are told in several ways, prose may end with a blank
 * line, and earlier versions have kept texts without their indentation.
 */
export function isAlike(a: unknown, b: unknown): boolean {
  const plain = (value: unknown) =>
    JSON.stringify(value, (_key, member) => {
      if (typeof member !== 'string') return member;
      const text = withoutIndents(member).trim();
      return ['', '-'].includes(text) ? undefined : text;
    });
  return plain(a) === plain(b);
}
