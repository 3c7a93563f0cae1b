/** One page of a text, which may come in pieces. */
export interface TextPage {
  text: string;
  totalLines: number;
  /** The first line of the page, and the one behind its last, counted from 0. */
  start: number;
  end: number;
  /** Whether something is left to read, */
  truncated: boolean;
  /** as its only line was too long. */
  lineTruncated: boolean;
}

export const MAX_PAGE_BYTES = 64 * 1024;
const MAX_LINES = 200;

/** Reads from a line on as many whole lines as a page takes. Of a long text no more than that is kept. */
export async function readPage(
  pieces: AsyncIterable<string> | Iterable<string>,
  offset: unknown = 0,
  limit: unknown = MAX_LINES,
): Promise<TextPage> {
  const start = Math.max(0, Math.floor(Number(offset)) || 0);
  const count = Math.min(MAX_LINES, Math.max(1, Math.floor(Number(limit)) || MAX_LINES));
  const lines: string[] = [];
  let [number, bytes, isFull] = [0, 0, false];
  let line = '';
  const endLine = () => {
    if (number >= start && lines.length < count && !isFull) {
      bytes += Buffer.byteLength(line) + (lines.length > 0 ? 1 : 0);
      isFull = bytes > MAX_PAGE_BYTES;
      if (!isFull || lines.length === 0) lines.push(line);
    }
    number++;
    line = '';
  };
  for await (const piece of pieces) {
    for (const [index, part] of piece.split('\n').entries()) {
      if (index > 0) endLine();
      if (number >= start && line.length <= MAX_PAGE_BYTES) line += part;
    }
  }
  endLine();

  if (start > number) throw new Error(`Read offset ${start} exceeds document line count ${number}`);
  const end = start + lines.length;
  const lineTruncated =
    bytes > MAX_PAGE_BYTES && lines.length === 1 && Buffer.byteLength(lines[0]!) > MAX_PAGE_BYTES;
  return {
    text: lineTruncated ? cutBytes(lines[0]!) : lines.join('\n'),
    totalLines: number,
    start,
    end,
    truncated: lineTruncated || end < number,
    lineTruncated,
  };
}

/** No character is cut in two. */
const cutBytes = (text: string): string =>
  new TextDecoder().decode(Buffer.from(text).subarray(0, MAX_PAGE_BYTES), { stream: true });
