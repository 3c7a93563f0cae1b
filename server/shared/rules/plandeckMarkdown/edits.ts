import { isContinuation, type Line, linesOf, readKeyLine } from './lines.ts';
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
  const isSame = (line: Line | undefined, text: string | undefined) =>
    line?.raw.trimEnd() === text?.trimEnd();
  let start = 0;
  while (from + start < to && start < added.length && isSame(lines[from + start], added[start])) start++;
  let end = 0;
  while (
    to - end > from + start &&
    added.length - end > start &&
    isSame(lines[to - end - 1], added.at(-end - 1))
  ) {
    end++;
  }
  const edit = { from: from + start, to: to - end, lines: added.slice(start, added.length - end) };
  return edit.from === edit.to && edit.lines.length === 0 ? [] : [edit];
}

/** The place without the blank lines around it, and without the rules at its end. */
export function trimPlace(lines: Line[], { from, to }: Place): Place {
  let [start, end] = [from, to];
  while (end > from && ['', '---'].includes(lines[end - 1]!.text)) end--;
  while (start < end && !lines[start]!.text) start++;
  return { from: start, to: end };
}

/** Adds lines below everything. */
export function append(lines: Line[], added: string[]): Edit {
  const { to } = trimPlace(lines, { from: 0, to: lines.length });
  return { from: to, to, lines: ['', ...added] };
}

/** The lines like `- **Key**: value` in a text, each with the value that it begins. */
export function keyLinesIn(text: string[]): (Place & { key: string })[] {
  const lines = linesOf(text.join('\n'));
  return lines.flatMap((line, from) => {
    const key = readKeyLine(line)?.[0];
    if (key === undefined) return [];
    let to = from + 1;
    for (let at = to; at < lines.length && (!lines[at]!.text || isContinuation(lines[at]!)); at++) {
      if (lines[at]!.text) to = at + 1;
    }
    return [{ key, from, to }];
  });
}

/** The same line with another value. */
export function withValue(line: string, value: unknown): string[] {
  const [head = ''] = /^\s*[-*]\s+\*\*.+?\*\*[:：]/.exec(line) ?? [];
  return `${head} ${_mdVal(value)}`.split('\n');
}

export const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
