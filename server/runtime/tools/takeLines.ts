import { estimateTokens } from '../window/tokens.ts';

const MAX_LINE_CHARS = 2000;
/** Stands where the rest of a long line would. */
export const CUT_MARK = '…[line truncated]';
const MAX_PAGE_BYTES = 64 * 1024;
/** What the line above a page takes. */
const HEADER_TOKENS = 60;

export interface Page {
  lines: string[];
  /** The number of the last line, counted from 1. */
  end: number;
  /** How much a page takes, if there was no room for all the lines that were asked for. */
  cap: string | null;
}

/**
 * The lines from number `start` on, at most `count` and as many as a page takes, but at least one. `maxTokens` is what
 * the model can be given at once.
 */
export function takeLines(all: string[], start: number, count: number, maxTokens: number): Page {
  const lines: string[] = [];
  let bytes = 0;
  let tokens = HEADER_TOKENS;
  for (const line of all.slice(start - 1, start - 1 + count)) {
    const shown = line.length > MAX_LINE_CHARS ? line.slice(0, MAX_LINE_CHARS) + CUT_MARK : line;
    bytes += Buffer.byteLength(shown) + 1;
    tokens += estimateTokens(shown) + 1;
    if ((bytes > MAX_PAGE_BYTES || tokens > maxTokens) && lines.length > 0) break;
    lines.push(shown);
  }
  const end = start + lines.length - 1;
  const isCapped = lines.length < count && end < all.length;
  return { lines, end, cap: isCapped ? (bytes > MAX_PAGE_BYTES ? '64KB' : `${maxTokens} tokens`) : null };
}
