import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { listMcpServers } from '../../storage/settings/index.ts';
import { CANCELLED_RESULT } from '../toolWire/index.ts';
import { within } from './within.ts';

const LIST_TIMEOUT_MS = 10_000;
const TOOL_TIMEOUT_MS = 300_000;
/** How long a server that has failed is left alone. */
const FAILURE_COOLDOWN_SEC = 300;

export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: object;
}

interface ToolAnswer {
  content?: { type: string; text?: string }[];
}

/** A tool with the server that offers it, as the settings describe it now. */
export interface DiscoveredTool {
  server: McpServerEntry;
  tool: McpTool;
}

/** What each server last offered. */
const toolLists = new Map<string, McpTool[]>();
/** When a server last failed, in seconds. */
const failures = new Map<string, number>();
/** Grows whenever lists are forgotten, so that one asked for earlier is not kept. */
let generation = 0;

/** Forgets what a server offers, or what all offer; the next turn asks anew. */
export function invalidateCache(serverId?: string): void {
  generation++;
  if (serverId === undefined) toolLists.clear();
  else toolLists.delete(serverId);
}

/** The tools of all servers that the agent may use. A server that fails is left alone for a while. */
export async function discoverMcpTools(agentId?: string): Promise<DiscoveredTool[]> {
  const discovered: DiscoveredTool[] = [];
  for (const server of listMcpServers()) {
    if (!isOffered(server, agentId)) continue;
    const known = toolLists.get(server.id);
    const tools = known && !failures.has(server.id) ? known : await listTools(server);
    discovered.push(...tools.map(tool => ({ server, tool })));
  }
  return discovered;
}

function isOffered(server: McpServerEntry, agentId?: string): boolean {
  if (server.enabled === false) return false;
  if (!(server.transport === 'stdio' ? server.command : server.url)) return false;
  const allowedAgents = server.allowedAgents ?? [];
  return !agentId || allowedAgents.length === 0 || allowedAgents.map(bare).includes(bare(agentId));
}

/** A server that has failed keeps the tools it had: calling one tells the agent what is wrong. */
async function listTools(server: McpServerEntry): Promise<McpTool[]> {
  if (isCoolingDown(server)) return toolLists.get(server.id) ?? [];
  const askedIn = generation;
  try {
    const { withServer } = await import('./connection.ts');
    const answer = await withServer(server, ask =>
      within(ask('tools/list'), LIST_TIMEOUT_MS, 'listTools timeout'),
    );
    const tools = answer.tools as McpTool[];
    if (askedIn === generation) toolLists.set(server.id, tools);
    failures.delete(server.id);
    console.log(`[MCP] '${server.name}' 发现 ${tools.length} 个工具`);
    return tools;
  } catch (error) {
    noteFailure(server);
    console.warn(`[MCP] '${server.name}' 发现失败: ${(error as Error).message}`);
    return toolLists.get(server.id) ?? [];
  }
}

/** Calls a tool over a connection of its own and answers with its text. */
export async function callMcpTool(
  server: McpServerEntry,
  toolName: string,
  args: Record<string, unknown> = {},
  signal?: AbortSignal,
): Promise<string> {
  if (isCoolingDown(server)) {
    throw new Error(`MCP 服务器「${server.name}」暂不可用（${FAILURE_COOLDOWN_SEC}s 冷却中）`);
  }
  try {
    const { withServer } = await import('./connection.ts');
    const result = await withServer(
      server,
      ask => {
        // The protocol's own limit comes later, so that the sentence about the tool is the one that is read.
        const options = { signal, timeout: TOOL_TIMEOUT_MS + 1000 };
        const call = ask('tools/call', { name: toolName, arguments: args }, options);
        return within(call, TOOL_TIMEOUT_MS, `MCP 工具 ${toolName} 调用超时`, signal);
      },
      signal,
    );
    return textOf(result as ToolAnswer);
  } catch (error) {
    if (signal?.aborted) return CANCELLED_RESULT;
    noteFailure(server);
    throw error;
  }
}

function textOf({ content = [] }: ToolAnswer): string {
  const parts = content.map(part => (part.type === 'text' ? part.text : `[${part.type}]`));
  return parts.join('\n') || '(no output)';
}

const seconds = (): number => performance.now() / 1000;

const isCoolingDown = ({ id }: McpServerEntry): boolean =>
  seconds() - (failures.get(id) ?? Number.NEGATIVE_INFINITY) < FAILURE_COOLDOWN_SEC;

const noteFailure = ({ id }: McpServerEntry): void => void failures.set(id, seconds());
