/** The id of the next card: one above the largest number in use. */
export function nextPlandeckId(takenIds: string[]): string {
  const numbers = takenIds.map(id => Number(/^PD-(\d+)/.exec(id)?.[1] ?? 0));
  return `PD-${String(Math.max(0, ...numbers) + 1).padStart(3, '0')}`;
}
