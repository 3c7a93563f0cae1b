import { focusableElements } from './focusable.ts';

/** Where the elements that have had the keyboard stood: their surroundings, the nearest first. */
const places = new WeakMap<Element, { parent: HTMLElement; index: number }[]>();

/** Remembers where an element stands, so that the keyboard finds what is nearest when it is gone. */
export function notePlace(element: Element): void {
  const place = [];
  for (let part = element; part.parentElement; part = part.parentElement) {
    place.push({ parent: part.parentElement, index: [...part.parentElement.children].indexOf(part) });
  }
  places.set(element, place);
}

/**
 * Gives the keyboard back to where it came from; it may be a node of a drawing. Buttons that a row shows only while it has
 * the keyboard give way to the one that opens it, and what is gone to what stands in its place.
 */
export function returnFocus(before: Element | null): void {
  if (!before) return;
  const isHidden = before.isConnected && !before.checkVisibility();
  const row = isHidden && before.closest('.item')?.querySelector<HTMLElement>('.item__open');
  const target =
    row || (before.isConnected && !isHidden ? before : (textAround(before) ?? nearestTo(before)));
  (target as HTMLElement | SVGElement | undefined)?.focus();
}

const TEXT = '[contenteditable="true"]';

/** The text in which one stood that is gone, such as the code in a document. */
export function textAround(gone: Element): HTMLElement | null {
  const place = gone.matches(TEXT) && places.get(gone)?.find(({ parent }) => parent.isConnected);
  return place ? place.parent.closest<HTMLElement>(TEXT) : null;
}

/** The next thing at that place, or the one before it; where the whole screen or dialog is another, its first. */
function nearestTo(gone: Element): HTMLElement | undefined {
  for (const { parent, index } of places.get(gone) ?? []) {
    if (!parent.isConnected) continue;
    if (parent.matches('main, [role="dialog"]')) return focusableElements(parent)[0] ?? parent;
    const children = [...parent.children] as HTMLElement[];
    const nearest = [...children.slice(index), ...children.slice(0, index).reverse()];
    const [target] = nearest.flatMap(child => focusableElements(child).slice(0, 1));
    if (target) return target;
  }
}
