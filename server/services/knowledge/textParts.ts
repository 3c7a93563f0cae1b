/** Handed from one process to another as a whole, a long text would keep everything else waiting. */
const PART_LENGTH = 100_000;

/** Cuts a text between lines, as far as there are any; one part at least. */
export function* textParts(text: string): Generator<string> {
  let start = 0;
  while (text.length - start > PART_LENGTH) {
    const lineEnd = text.lastIndexOf('\n', start + PART_LENGTH);
    const end = lineEnd > start ? lineEnd : start + PART_LENGTH;
    yield text.slice(start, end);
    start = end;
  }
  yield text.slice(start);
}
