import { setTimeout as sleep } from 'node:timers/promises';
import { atMost } from '../../shared/atMost.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { listMcpServers } from '../../storage/settings/index.ts';
import { ToolFailure } from '../session/toolRegistry.ts';
import { CANCELLED_RESULT } from '../toolWire/index.ts';
import { ServerFault, safeWords, within } from './faults.ts';
import { createLink, type Link } from './link.ts';
import { readResult } from './results.ts';
import type { McpTool } from './toolList.ts';

/** A turn waits no longer than this for a server; the start itself goes on. */
const PATIENCE_MS = 10_000;
const TOOL_TIMEOUT_MS = 300_000;
/** A call waits for a server that is left alone no longer than this. */
const SHORT_REST_MS = 3000;

/** Many tools say that they have failed in a plain answer. */
const TELLS_FAILURE = /^\W*(?:\w*error|fail|fatal|exception|traceback)/i;

/** A tool with the server that offers it, as the settings describe it now. */
export interface DiscoveredTool {
  server: McpServerEntry;
  tool: McpTool;
}

/** The links by the servers' ids, each with the settings that it was made for. */
const links = new Map<string, { settings: string; link: Link }>();

/** The tools of all servers that the agent may use, as far as they are there in time. */
export async function discoverMcpTools(agentId?: string): Promise<DiscoveredTool[]> {
  const servers = offeredServers(agentId);
  const lists = await Promise.all(servers.map(server => toolsOf(linkTo(server))));
  return servers.flatMap((server, index) => lists[index]!.map(tool => ({ server, tool })));
}

export function offeredServers(agentId?: string): McpServerEntry[] {
  return listMcpServers().filter(server => isUsable(server) && isAllowed(server, agentId));
}

function isUsable({ enabled, transport, command, url }: McpServerEntry): boolean {
  return enabled !== false && Boolean(transport === 'stdio' ? command : url);
}

export function isAllowed({ allowedAgents }: McpServerEntry, agentId?: string): boolean {
  return !agentId || !allowedAgents?.length || allowedAgents.map(bare).includes(bare(agentId));
}

/** A server that has failed keeps the tools it had: calling one tells the agent what is wrong. */
async function toolsOf(link: Link): Promise<McpTool[]> {
  if (!link.tools() && link.resting().forMs === 0) {
    const patience = Math.max(PATIENCE_MS - link.startingFor(), 0);
    await atMost(
      patience,
      link.connect().catch(() => {}),
    );
  }
  return link.tools() ?? [];
}

/** Connects to a server whose settings were just saved, so that the user sees whether it works. */
export function tryMcpServer(server: McpServerEntry): void {
  if (isUsable(server))
    linkTo(server)
      .connect()
      .catch(() => {});
}

/** Calls a tool and answers with its text. */
export async function callMcpTool(
  { id, name }: McpServerEntry,
  toolName: string,
  args: Record<string, unknown> = {},
  signal?: AbortSignal,
): Promise<string> {
  // The settings may have changed since the turn began.
  const server = listMcpServers().find(entry => entry.id === id);
  if (!server || !isUsable(server)) throw new Error(`MCP server "${name}" has been removed or disabled`);
  const link = linkTo(server);
  const { forMs, reason } = link.resting();
  if (forMs > SHORT_REST_MS) {
    throw new Error(`MCP 服务器「${name}」暂不可用（${Math.ceil(forMs / 1000)}s 冷却中）：${reason}`);
  }
  try {
    if (forMs > 0) await sleep(forMs, undefined, { signal });
    const params = { name: toolName, arguments: args };
    const call = link.ask('tools/call', params, { signal, timeoutMs: TOOL_TIMEOUT_MS });
    const result = await within(call, TOOL_TIMEOUT_MS, `MCP 工具 ${toolName} 调用超时`, signal);
    const text = readResult(result);
    return TELLS_FAILURE.test(text) ? safeWords(text, server) : text;
  } catch (error) {
    if (signal?.aborted) throw new ToolFailure(CANCELLED_RESULT);
    if (error instanceof ServerFault) link.rest(error);
    const words = safeWords((error as Error).message, server);
    throw error instanceof ToolFailure ? new ToolFailure(words) : new Error(words, { cause: error });
  }
}

/** Ends the links whose servers were changed, disabled or deleted, and forgets the failure of the named one. */
export function invalidateCache(serverId?: string): void {
  const servers = new Map(listMcpServers().map(server => [server.id, server]));
  for (const [id, { settings, link }] of links) {
    const server = servers.get(id);
    const isCurrent = server && isUsable(server) && settingsOf(server) === settings;
    if (isCurrent && !(id === serverId && link.resting().forMs > 0)) continue;
    links.delete(id);
    void link.close();
  }
}

/** Part of the backend's end. */
export async function closeMcpServers(): Promise<void> {
  const open = [...links.values()];
  links.clear();
  await Promise.all(open.map(({ link }) => link.close()));
}

function linkTo(server: McpServerEntry): Link {
  const settings = settingsOf(server);
  const known = links.get(server.id);
  if (known?.settings === settings) return known.link;
  void known?.link.close();
  const link = createLink(server);
  links.set(server.id, { settings, link });
  return link;
}

/** What a link depends on; agents may come and go without an end of it. */
function settingsOf({ enabled: _, allowedAgents: __, ...settings }: McpServerEntry): string {
  return JSON.stringify(settings);
}
