/** Arguments of a model are whatever it wrote; a number outside the bounds is moved to them. */
export function wholeNumber(value: unknown, fallback: number, min: number, max: number): number {
  const number = Math.trunc(Number(value)) || fallback;
  return Math.min(Math.max(number, min), max);
}

export function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
