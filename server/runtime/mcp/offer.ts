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

/**
 * Offers an agent the tools of the user's MCP servers, as far as its model has room for them. Answers what the agent
 * should know about the others.
 */
export async function offerMcpTools(
  ctx: RuntimeContext,
  agentId: string,
  contextLimit: number,
): Promise<string | null> {
  const discovered = await discoverMcpTools(agentId);
  registerMcpTools(ctx, []);
  const taken = estimateToolsTokens(ctx.tools.schemas());
  const room = Math.max(contextLimit * TOOLS_SHARE - taken, contextLimit * OWN_SHARE);
  const offered = leaveOutLargest(discovered, room);
  registerMcpTools(ctx, offered);

  const present = new Set(offered.map(({ server }) => server.id));
  for (const { id } of new Set(discovered.map(({ server }) => server)))
    noteRoom(id, agentId, present.has(id));
  const missing = offeredServers(agentId).filter(({ id }) => !present.has(id));
  return describeMissing(missing);
}

/** Without the largest servers there may be room for all the others. */
export function leaveOutLargest(discovered: DiscoveredTool[], room: number): DiscoveredTool[] {
  const servers = Map.groupBy(discovered, ({ server }) => server.id);
  const sizes = [...servers.values()]
    .map(tools => ({ tools, tokens: sizeOf(tools) }))
    .sort((a, b) => a.tokens - b.tokens);
  let left = room;
  const fitting = sizes.filter(({ tokens }) => {
    left -= tokens;
    return left >= 0;
  });
  const kept = new Set(fitting.flatMap(({ tools }) => tools));
  return discovered.filter(tool => kept.has(tool));
}

function sizeOf(tools: DiscoveredTool[]): number {
  return estimateToolsTokens(
    tools.map(({ tool: { name, description = '', inputSchema = {} } }) => ({
      type: 'function',
      function: { name, description, parameters: inputSchema },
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
          ? `- "${name}" was left out: its ${state.tools} tools don't fit into your model's window.`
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
