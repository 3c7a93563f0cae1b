import { bare, isSameAgent } from '../../shared/rules/agentId.ts';
import { activeAdapters } from './activeAdapters.ts';

/** The bare id of an agent that one of the connected runtimes lists; null for any other. */
export async function _resolveValidAgent(agent: unknown): Promise<string | null> {
  for (const adapter of activeAdapters.values()) {
    const agents = await adapter.listAgents().catch(() => []);
    const known = agents.find(({ id }) => isSameAgent(id, agent));
    if (known) return bare(known.id);
  }
  return null;
}
