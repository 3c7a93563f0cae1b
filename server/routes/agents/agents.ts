/*
 * Answers with the agents of the active adapters as one list. The adapters are asked at the same
 * time, and one that fails is logged and adds no agents, so the others still appear.
 */
import type { Express } from 'express';
import { activeAdapters } from '../../services/adapters/activeAdapters.ts';
import type { AgentAdapter } from '../../services/adapters/frameworks/index.ts';
import type { ChatAgent } from '../../shared/records/chat.ts';
import { formerAgentNames } from '../../storage/personas/index.ts';

/** Whom the user can talk to. */
export function setupAgentsRoutes(app: Express): void {
  app.get('/api/agents', async (_req, res) => {
    const lists = await Promise.all([...activeAdapters].map(([name, adapter]) => agentsOf(name, adapter)));
    const former = formerAgentNames();
    // Spreading false adds nothing, so the field is absent when there are no former names.
    res.json({ agents: lists.flat(), ...(Object.keys(former).length > 0 && { former }) });
  });
}

async function agentsOf(adapterName: string, adapter: AgentAdapter): Promise<ChatAgent[]> {
  try {
    const agents = await adapter.listAgents();
    // The adapter's name goes before the id, which keeps equal ids of two adapters apart.
    return agents.map(({ id, name, role, status, connected, department }) => ({
      id: `${adapterName}:${id}`,
      name: String(name ?? id),
      role: String(role ?? ''),
      status,
      connected,
      adapter: adapterName,
      department: String(department ?? ''),
    }));
  } catch (error) {
    console.error(`[Server] listAgents failed for adapter ${adapterName}:`, (error as Error).message);
    return [];
  }
}
