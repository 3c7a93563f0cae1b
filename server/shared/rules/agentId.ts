/** The agent id without an adapter prefix: `crewai:agent-001` and `agent-001` are the same agent. */
export function bare(agentId: unknown): string {
  return String(agentId || '')
    .split(':')
    .at(-1)!;
}

/** Whether an id may become the name of a file or folder; any other names no agent. */
export function canNameAgent(agentId: unknown): agentId is string {
  return (
    typeof agentId === 'string' &&
    agentId !== '' &&
    agentId !== '.' &&
    agentId !== '..' &&
    !/[/\\\0]/.test(agentId)
  );
}

export function isSameAgent(one: unknown, other: unknown): boolean {
  return bare(one) !== '' && bare(one) === bare(other);
}
