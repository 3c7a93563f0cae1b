/** A whole number above zero from a query parameter, else the default. */
export function countOf(value: unknown, fallback: number): number {
  const count = Number.parseInt(String(value), 10);
  return count > 0 ? count : fallback;
}
