import { ref } from 'vue';
import type { McpServerEntry, McpServerState } from '../../../../server/shared/records/runtime.ts';
import { api } from '../../api/index.ts';
import { sharedRead } from '../../live/sharedRead.ts';
import { change, type SettingsReads } from './reads.ts';

export function mcpServerSettings({ canRead }: SettingsReads) {
  const mcpServers = ref<McpServerEntry[]>([]);
  /** How the servers are doing that were needed since the backend started, by id. */
  const mcpStates = ref<Record<string, McpServerState>>({});
  const readMcpServers = sharedRead(api.getMcpServers, answer => {
    mcpServers.value = (answer.servers ?? []).map(server => ({
      ...server,
      enabled: server.enabled !== false,
    }));
    mcpStates.value = answer.states ?? {};
  });

  /** Answers null when the servers couldn't be read, so that callers can tell that from an empty list. */
  async function fetchMcpServers() {
    if (await canRead('fetchMcpServers', readMcpServers)) return mcpServers.value;
    mcpServers.value = [];
    mcpStates.value = {};
    return null;
  }

  const addMcpServer = (server: Omit<McpServerEntry, 'id'>) =>
    change(api.addMcpServer(server), fetchMcpServers);
  const updateMcpServer = (id: string, fields: Partial<McpServerEntry>) =>
    change(api.updateMcpServer(id, fields), fetchMcpServers);
  const removeMcpServer = (id: string) => change(api.removeMcpServer(id), fetchMcpServers);

  const live = {
    mcp_updated: fetchMcpServers,
    mcp_state: async ({ serverId, state }: { serverId: string; state?: McpServerState | null }) => {
      if (!(await readMcpServers.settled())) return;
      if (state) mcpStates.value[serverId] = state;
      else delete mcpStates.value[serverId];
    },
  };

  return {
    members: { mcpServers, mcpStates, fetchMcpServers, addMcpServer, updateMcpServer, removeMcpServer },
    live,
  };
}
