/** A whole number above zero from a query parameter, else the default. */
export function countOf(value: unknown, fallback: number): number {
  const count = Number.parseInt(String(value), 10);
  return count > 0 ? count : fallback;
}

export function asList<Item>(value: Item[] | undefined): Item[] {
  return Array.isArray(value) ? value : [];
}

/** The agent browser acts in the chat that a turn came from, so a message can't claim another one. */
export function isSessionOf({ chatSessionId, agentId }: Record<string, unknown>): boolean {
  return !chatSessionId || chatSessionId === `p2p-${agentId}`;
}
