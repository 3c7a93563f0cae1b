/** The agent id without an adapter prefix: `crewai:agent-001` and `agent-001` are the same agent. */
export function bare(agentId: unknown): string {
  return String(agentId || '')
    .split(':')
    .at(-1)!;
}
