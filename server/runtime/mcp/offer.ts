import type { McpServerEntry } from '../../shared/records/runtime.ts';
import type { RuntimeContext } from '../session/types.ts';
import { estimateToolsTokens } from '../window/tokens.ts';
import { type DiscoveredTool, discoverMcpTools, offeredServers } from './servers.ts';
import { mcpServerStates, noteRoom } from './states.ts';
import { registerMcpTools } from './tools.ts';

/** The share of the window that an agent's tools may take together, */
const TOOLS_SHARE = 0.4;
/** and what those of MCP servers may take in any case. */
const OWN_SHARE = 0.1;

/** Up to this share of the window, and of the number of tools, the agent's own tools give way to them. */
const RESERVED_SHARE = 0.15;
const RESERVED_COUNT_SHARE = 0.75;

/** What an agent's model takes. */
export interface ModelRoom {
  /** The size of its window in tokens. */
  contextLimit: number;
  /** Most tools in one request. */
  maxTools: number;
}

/** What other tools have to leave to those of the user's MCP servers, as far as these are no larger than they may be. */
export async function roomForMcpTools(
  agentId: string,
  { contextLimit, maxTools }: ModelRoom,
): Promise<{ tools: number; tokens: number }> {
  const most = { tokens: contextLimit * RESERVED_SHARE, tools: maxTools * RESERVED_COUNT_SHARE };
  const fitting = leaveOutLargest(await discoverMcpTools(agentId), most);
  return { tools: fitting.length, tokens: sizeOf(fitting) };
}

/**
 * Offers an agent the tools of the user's MCP servers, as far as its model has room for them. Answers what the agent
 * should know about the others.
 */
export async function offerMcpTools(
  ctx: RuntimeContext,
  agentId: string,
  { contextLimit, maxTools }: ModelRoom,
): Promise<string | null> {
  const discovered = await discoverMcpTools(agentId);
  registerMcpTools(ctx, []);
  const others = ctx.tools.schemas();
  const offered = leaveOutLargest(discovered, {
    tokens: Math.max(contextLimit * TOOLS_SHARE - estimateToolsTokens(others), contextLimit * OWN_SHARE),
    tools: maxTools - others.length,
  });
  registerMcpTools(ctx, offered);

  const present = new Set(offered.map(({ server }) => server.id));
  for (const { id } of new Set(discovered.map(({ server }) => server)))
    noteRoom(id, agentId, present.has(id));
  const missing = offeredServers(agentId).filter(({ id }) => !present.has(id));
  return describeMissing(missing);
}

/** Without the largest servers there may be room for all the others. */
function leaveOutLargest(
  discovered: DiscoveredTool[],
  room: { tokens: number; tools: number },
): DiscoveredTool[] {
  const servers = [...Map.groupBy(discovered, ({ server }) => server.id).values()]
    .map(tools => ({ tools, tokens: sizeOf(tools) }))
    .sort((a, b) => a.tokens - b.tokens);
  const left = { ...room };
  const fitting = servers.filter(({ tools, tokens }) => {
    if (tokens > left.tokens || tools.length > left.tools) return false;
    left.tokens -= tokens;
    left.tools -= tools.length;
    return true;
  });
  const kept = new Set(fitting.flatMap(({ tools }) => tools));
  return discovered.filter(tool => kept.has(tool));
}

function sizeOf(tools: DiscoveredTool[]): number {
  return estimateToolsTokens(
    tools.map(({ tool: { name, description = '', parameters } }) => ({
      type: 'function',
      function: { name, description, parameters: parameters?.schema ?? {} },
    })),
  );
}

function describeMissing(servers: McpServerEntry[]): string | null {
  const states = mcpServerStates();
  const lines = servers.flatMap(({ id, name }) => {
    const state = states[id];
    switch (state?.status) {
      case 'starting':
        return `- "${name}" is still starting. Its tools are there from the next message on.`;
      case 'failed':
        return `- "${name}" can't be reached: ${state.reason}`;
      case 'ready':
        return state.tools > 0
          ? `- "${name}" was left out: its ${state.tools} tools are more than your model has room for.`
          : [];
      default:
        return [];
    }
  });
  if (lines.length === 0) return null;
  return `[MCP Servers]
You don't have the tools of these servers in this turn. If you need them for what the user wants, say so.
${lines.join('\n')}`;
}
