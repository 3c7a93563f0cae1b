import { readFileSync } from 'node:fs';
import { Refusal } from '../definition.ts';
import { checkReadable } from './regularFile.ts';

const DEFAULT_LINES = 2000;
const MAX_LINES = 5000;
const MAX_LINE_CHARS = 2000;
/** Keeps a page below the size from which a result is moved to a file of its own. */
const MAX_PAGE_BYTES = 64 * 1024;

/** The lines of a file from `offset` on, as many as a page takes, below a line that tells where they are. */
export function readPage(path: string, offset: unknown, limit: unknown): string {
  checkReadable(path);
  const lines = readFileSync(path, 'utf8').split('\n');
  const total = lines.length;
  const start = Math.max(1, wholeNumber(offset) || 1);
  if (start > total) throw new Refusal(`offset ${start} beyond file length (${total} lines)`);
  const budget = Math.min(MAX_LINES, Math.max(1, wholeNumber(limit) || DEFAULT_LINES));

  const page: string[] = [];
  let bytes = 0;
  for (const line of lines.slice(start - 1, start - 1 + budget)) {
    const shown = line.length > MAX_LINE_CHARS ? `${line.slice(0, MAX_LINE_CHARS)}…[line truncated]` : line;
    bytes += Buffer.byteLength(shown) + 1;
    if (bytes > MAX_PAGE_BYTES && page.length > 0) break;
    page.push(shown);
  }
  const end = start + page.length - 1;
  const isCapped = page.length < budget && end < total;
  const next = end < total ? `continue with offset=${end + 1}` : 'end of file';
  const header = `[lines ${start}-${end} of ${total}${isCapped ? '; page capped at 64KB' : ''}; ${next}]`;
  return [header, ...page].join('\n');
}

const wholeNumber = (value: unknown): number => Math.floor(Number(value));
