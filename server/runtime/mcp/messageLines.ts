/** The largest message that is taken in; a server may well send a document of many megabytes. */
const MAX_BYTES = 64 * 1024 * 1024;
/** Enough of both ends of a larger one to find whose answer it was. */
const EXCERPT_BYTES = 200;

/**
 * Cuts what a server writes into its lines, one message each. Of a line that is too large only the two ends are kept,
 * and go to `onTooLarge`.
 */
export function readLines(
  onLine: (line: string) => void,
  onTooLarge: (excerpt: string) => void,
): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];
  let size = 0;

  const keep = (piece: Buffer) => {
    pieces.push(piece);
    size += piece.length;
    if (size > MAX_BYTES) pieces = [head(pieces), tail(pieces)];
  };
  const finish = () => {
    const line = Buffer.concat(pieces).toString();
    const isTooLarge = size > MAX_BYTES;
    pieces = [];
    size = 0;
    if (isTooLarge) onTooLarge(line);
    else onLine(line);
  };
  return chunk => {
    let rest = chunk;
    for (let end = rest.indexOf('\n'); end >= 0; end = rest.indexOf('\n')) {
      keep(rest.subarray(0, end));
      finish();
      rest = rest.subarray(end + 1);
    }
    keep(rest);
  };
}

const head = ([first]: Buffer[]) => first!.subarray(0, EXCERPT_BYTES);
// A last piece may be short.
const tail = (pieces: Buffer[]) => Buffer.concat(pieces.slice(-2)).subarray(-EXCERPT_BYTES);

/** The number of the call that a message answers, which stands at one of its ends. */
export function answeredCall(excerpt: string): number | null {
  const id =
    /^\s*\{(?:"jsonrpc":\s*"2\.0",\s*)?"id":\s*(\d+)/.exec(excerpt) ??
    /"id":\s*(\d+)(?:,\s*"jsonrpc":\s*"2\.0")?\s*\}\s*$/.exec(excerpt);
  return id ? Number(id[1]) : null;
}
