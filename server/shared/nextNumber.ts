/** The next id of a numbered series, such as `agent-008`; names that carry no number count for nothing. */
export function nextNumberedId(prefix: string, takenIds: string[]): string {
  const numbers = takenIds
    .map(id => Number.parseInt(id.replace(prefix, ''), 10))
    .filter(number => Number.isSafeInteger(number));
  return prefix + String(Math.max(0, ...numbers) + 1).padStart(3, '0');
}
