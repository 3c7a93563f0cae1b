/** An agent's id without the name of its adapter: `CrewAI:agent-001` and `agent-001` are the same agent. */
export function bare(agentId: unknown): string {
  return (
    String(agentId ?? '')
      .split(':')
      .at(-1) ?? ''
  );
}

export function isSameAgent(one: unknown, other: unknown): boolean {
  return bare(one) !== '' && bare(one) === bare(other);
}
