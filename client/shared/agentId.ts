/** An agent's id without the name of its adapter. */
export function bareAgentId(id: unknown): string {
  return String(id).split(':').at(-1) ?? '';
}
