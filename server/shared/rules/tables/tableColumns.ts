import { alignTexts, type Diff } from '../text/alignTexts.ts';

/** Between the heads of a table and its rows. */
const RULE = /^(?=.*\|)[ \t]*(?:\|[ \t]*)?:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*(?:\|[ \t]*)?\r?$/;

export const isTable = (block: string): boolean => RULE.test(block.split('\n')[1] ?? '');

/** With the bars between them. A bar with a backslash before it is text. */
export const cellsOf = (row: string): string[] => row.split(/((?<!\\)\|)/);

const headsOf = (table: string): string[] => columnsOf(table.split('\n')[0]!);
const columnsOf = (row: string): string[] => cellsOf(row).filter((_, at) => at % 2 === 0);

/** A table with the columns that somebody else has added to it, or undefined where they have done more than that. */
export function withColumnsOf(diff: Diff, changed: string, table: string): string | undefined {
  const [heads, newHeads] = [headsOf(table), headsOf(changed)].map(heads => heads.map(head => head.trim()));
  const places = alignTexts(diff, heads!, newHeads!);
  if (places.includes(undefined)) return undefined;
  const start = changed.split('\n').slice(0, 2).map(columnsOf);
  const rows = table.split('\n').map((row, line) => {
    const cells = (start[line] ?? newHeads!.map(() => ' ')).slice();
    for (const [at, cell] of columnsOf(row).entries()) cells[places[at] ?? cells.length] = cell;
    return cells.join('|');
  });
  return rows.join('\n');
}
