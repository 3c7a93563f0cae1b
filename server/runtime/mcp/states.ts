import { broadcast } from '../../events/sse.ts';
import type { McpServerState } from '../../shared/records/runtime.ts';

/** How the servers are doing that the backend has had to do with, by id. */
const states = new Map<string, McpServerState>();

export const mcpServerStates = (): Record<string, McpServerState> => Object.fromEntries(states);

export function noteState(serverId: string, state: McpServerState | null): void {
  if (JSON.stringify(states.get(serverId) ?? null) === JSON.stringify(state)) return;
  if (state) states.set(serverId, state);
  else states.delete(serverId);
  broadcast('mcp_state', { serverId, state });
}

/** Notes whether an agent's model has room for the tools of a server. */
export function noteRoom(serverId: string, agentId: string, hasRoom: boolean): void {
  const state = states.get(serverId);
  if (state?.status !== 'ready') return;
  const { leftOutFor = [], ...ready } = state;
  const others = leftOutFor.filter(id => id !== agentId);
  const leftOut = hasRoom ? others : [...others, agentId];
  noteState(serverId, { ...ready, ...(leftOut.length > 0 && { leftOutFor: leftOut }) });
}
