/** The cards of the outermost column, from the top. */
export const rootComponents = (root: HTMLElement): HTMLElement[] => [
  ...root.querySelectorAll<HTMLElement>(':scope > .vnx-layout > .vnx-cell > .vnx-comp:first-child'),
];

/** Before which component something is dropped at this height; their number means behind the last. */
export function positionAt(root: HTMLElement, y: number): number {
  const cards = rootComponents(root);
  const index = cards.findIndex(card => {
    const { top, height } = card.getBoundingClientRect();
    return top + height / 2 > y;
  });
  return index < 0 ? cards.length : index;
}

/** Where the line is drawn that shows it. */
export function indicatorTop(root: HTMLElement, y: number): number {
  const cards = rootComponents(root);
  const next = cards[positionAt(root, y)];
  const last = cards.at(-1);
  if (next) return Math.round(next.getBoundingClientRect().top - 7);
  if (last) return Math.round(last.getBoundingClientRect().bottom + 7);
  return Math.round(root.getBoundingClientRect().top + 80);
}
