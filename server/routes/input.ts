/** A whole number above zero from a query parameter, else the default. */
export function countOf(value: unknown, fallback: number): number {
  const count = Number.parseInt(String(value), 10);
  return count > 0 ? Math.min(count, Number.MAX_SAFE_INTEGER) : fallback;
}

export function asList<Item>(value: Item[] | undefined): Item[] {
  return Array.isArray(value) ? value : [];
}

/** What a message says; other things than text are kept as JSON. */
export function contentText(content: unknown): string {
  return typeof content === 'string' ? content : JSON.stringify(content);
}

export function asText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** The agent browser acts in the chat that a turn came from, so a message can't claim another one. */
export function isSessionOf({ chatSessionId, agentId }: Record<string, unknown>): boolean {
  return !chatSessionId || chatSessionId === `p2p-${agentId}`;
}
