/*
 * Gives each operation of the agent runtime one call of `request`, whose promise goes back to the
 * caller as it is. The type arguments only describe the expected answer: `request` checks no
 * shape, so optional members have to be handled where they are used, and calls without a type
 * argument resolve to `any`. Ids in a path pass through `url`. Only `testLLM` sets its own time
 * limit, 180 seconds in place of the usual 60.
 */
import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import type { ModelTestResult } from '../../../server/shared/records/models.ts';
import type {
  AgentRecord,
  CrewDefinition,
  CrewRecord,
  McpServerEntry,
  McpServerState,
  SearchTemplate,
} from '../../../server/shared/records/runtime.ts';
import { request, url } from './request.ts';

/** The built-in agent runtime: its agents, crews, models, MCP servers and web search. */
export const runtimeApi = {
  // Another route and another record type than `getCrewaiAgents`, so the two lists are not
  // interchangeable.
  getAgents: () => request<{ agents?: ChatAgent[]; former?: Record<string, string> }>('GET', '/api/agents'),
  getCrewaiAgents: () => request<{ agents?: AgentRecord[] }>('GET', '/api/crewai/agents'),
  createCrewaiAgent: (agent: object) => request('POST', '/api/crewai/agents', agent),
  updateCrewaiAgent: (id: string, fields: object) => request('PATCH', url`/api/crewai/agents/${id}`, fields),
  deleteCrewaiAgent: (id: string) => request('DELETE', url`/api/crewai/agents/${id}`),

  getCrewaiConfig: () => request('GET', '/api/crewai/config'),
  updateCrewaiConfig: (config: object) => request('POST', '/api/crewai/config', config),
  /** A model on the user's own machine may first have to be loaded. */
  testLLM: (model: { id: string }) =>
    request<ModelTestResult>('POST', '/api/crewai/test-llm', model, { timeoutMs: 180_000 }),
  getSearchTemplates: () => request<{ templates?: SearchTemplate[] }>('GET', '/api/crewai/search/templates'),

  // The states come beside the servers in a record of their own, so a server may have no entry
  // there.
  getMcpServers: () =>
    request<{ servers?: McpServerEntry[]; states?: Record<string, McpServerState> }>(
      'GET',
      '/api/crewai/mcp/servers',
    ),
  addMcpServer: (server: Partial<McpServerEntry>) => request('POST', '/api/crewai/mcp/servers', server),
  updateMcpServer: (id: string, fields: Partial<McpServerEntry>) =>
    request('PATCH', url`/api/crewai/mcp/servers/${id}`, fields),
  removeMcpServer: (id: string) => request('DELETE', url`/api/crewai/mcp/servers/${id}`),

  getCrews: () => request<{ crews?: CrewRecord[] }>('GET', '/api/crewai/crews'),
  createCrew: (crew: Partial<CrewDefinition>) => request('POST', '/api/crewai/crews', crew),
  updateCrew: (id: string, fields: Partial<CrewDefinition>) =>
    request('PATCH', url`/api/crewai/crews/${id}`, fields),
  deleteCrew: (id: string) => request('DELETE', url`/api/crewai/crews/${id}`),
};
