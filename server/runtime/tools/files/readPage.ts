import { readFileSync } from 'node:fs';
import { ToolRefusal } from '../definition.ts';
import { takeLines } from '../takeLines.ts';
import { checkReadable } from './regularFile.ts';

const DEFAULT_LINES = 2000;
const MAX_LINES = 5000;

/** The lines of a file from `offset` on, as many as a page takes, below a line that tells where they are. */
export function readPage(path: string, offset: unknown, limit: unknown): string {
  checkReadable(path);
  const lines = readFileSync(path, 'utf8').split('\n');
  const total = lines.length;
  const start = Math.max(1, wholeNumber(offset) || 1);
  if (start > total) throw new ToolRefusal(`offset ${start} beyond file length (${total} lines)`);
  const budget = Math.min(MAX_LINES, Math.max(1, wholeNumber(limit) || DEFAULT_LINES));

  const { lines: page, end, isCapped } = takeLines(lines, start, budget);
  const next = end < total ? `continue with offset=${end + 1}` : 'end of file';
  const header = `[lines ${start}-${end} of ${total}${isCapped ? '; page capped at 64KB' : ''}; ${next}]`;
  return [header, ...page].join('\n');
}

const wholeNumber = (value: unknown): number => Math.floor(Number(value));
