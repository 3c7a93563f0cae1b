const MAX_LINE_CHARS = 2000;
/** Keeps a page below the size from which a result is moved to a file of its own. */
const MAX_PAGE_BYTES = 64 * 1024;

export interface Page {
  lines: string[];
  /** The number of the last line, counted from 1. */
  end: number;
  /** Whether there was no room for all the lines that were asked for. */
  isCapped: boolean;
}

/** The lines from number `start` on, at most `count` and as many as a page takes, but at least one. */
export function takeLines(all: string[], start: number, count: number): Page {
  const lines: string[] = [];
  let bytes = 0;
  for (const line of all.slice(start - 1, start - 1 + count)) {
    const shown = line.length > MAX_LINE_CHARS ? `${line.slice(0, MAX_LINE_CHARS)}…[line truncated]` : line;
    bytes += Buffer.byteLength(shown) + 1;
    if (bytes > MAX_PAGE_BYTES && lines.length > 0) break;
    lines.push(shown);
  }
  const end = start + lines.length - 1;
  return { lines, end, isCapped: lines.length < count && end < all.length };
}
