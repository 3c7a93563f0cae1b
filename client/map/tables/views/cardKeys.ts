/** The arrows lead from card to card: up and down in a column, left and right to the next one that has any. */
export function focusNextCard(event: KeyboardEvent): void {
  const card = (event.target as HTMLElement).closest<HTMLElement>('[data-row]');
  const next = card && findNext(card, event.key);
  if (!next) return;
  event.preventDefault();
  next.querySelector('button')?.focus();
}

const cardsIn = (column: Element) => [...column.querySelectorAll<HTMLElement>('[data-row]')];

function findNext(card: HTMLElement, key: string): HTMLElement | undefined {
  const column = card.closest('section')!;
  const cards = cardsIn(column);
  const at = cards.indexOf(card);
  const by = { ArrowLeft: -1, ArrowRight: 1 }[key];
  if (!by) return cards[{ ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: cards.length - 1 }[key] ?? -1];
  const columns = [...column.parentElement!.children];
  const from = columns.indexOf(column);
  const others = by > 0 ? columns.slice(from + 1) : columns.slice(0, from).reverse();
  const target = others.map(cardsIn).find(found => found.length > 0);
  return target?.[Math.min(at, target.length - 1)];
}
