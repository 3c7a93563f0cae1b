import { createToolSet } from '../session/toolSet.ts';
import type { RuntimeContext, ToolDefinition } from '../session/types.ts';
import { usableName } from './parameters/index.ts';
import { callMcpTool, type DiscoveredTool } from './servers.ts';
import type { McpTool } from './toolList.ts';

const mcpTools = createToolSet();

/** One name that a model's provider doesn't accept would make it refuse every request of the agent. */
const USABLE_NAME = /^[\w-]{1,64}$/;

/**
 * Offers the discovered tools to the agent, and no others of MCP servers. A built-in tool of the same name stays in
 * place of theirs. Of two servers, the earlier one's tool keeps the name, and the other's begins with its server's.
 */
export function registerMcpTools(ctx: RuntimeContext, discovered: DiscoveredTool[]): void {
  const offered = new Map<string, ToolDefinition>();
  const isBuiltIn = (name: string) => ctx.tools.has(name) && !mcpTools.owns(ctx, name);
  const isTaken = (name: string) => offered.has(name) || isBuiltIn(name);

  for (const [name, namesakes] of Map.groupBy(discovered, ({ tool }) => tool.name)) {
    const servers = new Set(namesakes.map(({ server }) => server));
    if (isBuiltIn(name)) {
      for (const server of servers)
        console.log(`[MCP] 工具 "${name}" 与本地工具冲突，跳过（${server.name}）`);
      continue;
    }
    for (const [index, server] of [...servers].entries()) {
      const { tool } = namesakes.find(namesake => namesake.server === server)!;
      const wanted = index === 0 ? name : behindServer(server.name, name);
      const isKept = USABLE_NAME.test(wanted) && !isTaken(wanted);
      offered.set(isKept ? wanted : usableName(wanted, isTaken), {
        description: describe(server.name, tool, servers.size > 1),
        // Models' providers refuse a schema without these.
        parameters: tool.parameters?.schema ?? { type: 'object', properties: {} },
        ...(tool.onlyReads && { onlyReads: true }),
        execute: (args, { signal }) => callMcpTool(server, name, withOwnNames(args, tool), signal),
      });
    }
  }
  mcpTools.update(ctx, offered);
}

/** When there isn't room for both names, the tool's is the one that says more. */
const behindServer = (server: string, tool: string) =>
  `${server.slice(0, Math.max(59 - tool.length, 0))}_${tool}`;

/** Names the server when the agent has to choose between several. */
function describe(server: string, { name, description }: McpTool, hasNamesakes: boolean): string {
  const text = description || `Tool ${name} from ${server}`;
  return `${hasNamesakes ? `[${server}] ` : ''}${USABLE_NAME.test(name) ? '' : `${name}: `}${text}`;
}

function withOwnNames(args: Record<string, unknown>, { parameters }: McpTool): Record<string, unknown> {
  const { ownNames = {} } = parameters ?? {};
  return Object.fromEntries(Object.entries(args).map(([name, value]) => [ownNames[name] ?? name, value]));
}
