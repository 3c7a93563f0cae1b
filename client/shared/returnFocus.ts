/** Gives the keyboard back to where it came from, if that is still there; it may be a node of a drawing. */
export function returnFocus(before: Element | null): void {
  if (before?.isConnected) (before as HTMLElement | SVGElement).focus();
}
