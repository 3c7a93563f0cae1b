const GAP = 7;
const EMPTY_TOP = 80;

/** Before which block something is dropped at this height of the page, and where the line is drawn that shows it. */
export function dropPlaceAt(
  blocks: { top: number; bottom: number }[],
  y: number,
): { index: number; top: number } {
  const found = blocks.findIndex(({ top, bottom }) => (top + bottom) / 2 > y);
  const index = found < 0 ? blocks.length : found;
  const [next, last] = [blocks[index], blocks.at(-1)];
  const top = next ? next.top - GAP : last ? last.bottom + GAP : EMPTY_TOP;
  return { index, top: Math.round(top) };
}
