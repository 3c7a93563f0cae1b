/*
 * Keeps the list of MCP servers in the runtime settings. A change is saved first; then the cache
 * is invalidated, the clients get an event, and a created or updated server is tried. The events
 * carry what withoutValues leaves of an entry, while the caller gets the entry in full.
 */
import { broadcast } from '../../events/sse.ts';
import { invalidateCache, TRANSPORTS, tryMcpServer, withoutValues } from '../../runtime/mcp/index.ts';
import { nextNumberedId } from '../../shared/nextNumber.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { Refusal } from '../../shared/refusal.ts';
import { listOf, loadRuntime, saveRuntime } from '../../storage/settings/index.ts';

export function createMcpServer(input: Partial<McpServerEntry>): McpServerEntry {
  if (!input.name) throw new Refusal(422, 'Field required: name');
  const config = loadRuntime();
  const servers = listOf(config.mcpServers);
  // The id is numbered on from those in the list. A new server is enabled unless the input says
  // exactly false.
  const server: McpServerEntry = {
    id: nextNumberedId(
      'mcp-',
      servers.map(({ id }) => String(id)),
    ),
    name: input.name,
    transport: input.transport || 'sse',
    url: input.url ?? '',
    command: input.command ?? '',
    args: input.args ?? [],
    cwd: input.cwd ?? '',
    env: input.env ?? {},
    headers: input.headers ?? {},
    enabled: input.enabled !== false,
    allowedAgents: input.allowedAgents ?? [],
  };
  console.log(`[Config] 创建 MCP: ${server.id}（${server.name}）`);
  saveRuntime({ ...config, mcpServers: [...servers, server] });
  invalidateCache();
  broadcast('mcp_updated', { action: 'created', server: withoutValues(server) });
  tryMcpServer(server);
  return server;
}

export function updateMcpServer(id: string, patch: Partial<McpServerEntry>): McpServerEntry {
  const config = loadRuntime();
  const servers = listOf(config.mcpServers);
  const stored = servers.find(server => server.id === id);
  if (!stored) throw new Refusal(404, 'MCP server not found', { form: 'detail' });

  // The patch may bring any field but the id, which is set last.
  const server: McpServerEntry = { ...stored, ...patch, id };
  if (server.transport) {
    // Lower case comes before the comparison, so SSE is accepted and stored as sse. An empty
    // transport skips the check.
    server.transport = String(server.transport).toLowerCase();
    if (!TRANSPORTS.includes(server.transport)) {
      throw new Refusal(400, `unsupported transport '${server.transport}'`, { form: 'detail' });
    }
  }
  console.log(`[Config] 更新 MCP: ${id}`);
  saveRuntime({ ...config, mcpServers: servers.map(other => (other === stored ? server : other)) });
  invalidateCache(id);
  broadcast('mcp_updated', { action: 'updated', serverId: id, server: withoutValues(server) });
  tryMcpServer(server);
  return server;
}

/**
 * An unknown id raises no error; the remaining list is saved and announced as usual.
 */
export function deleteMcpServer(id: string): void {
  const config = loadRuntime();
  console.log(`[Config] 删除 MCP: ${id}`);
  saveRuntime({ ...config, mcpServers: listOf(config.mcpServers).filter(server => server.id !== id) });
  invalidateCache(id);
  broadcast('mcp_updated', { action: 'deleted', serverId: id });
}
