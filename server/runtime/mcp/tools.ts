import { createToolSet } from '../session/toolSet.ts';
import type { RuntimeContext, ToolDefinition } from '../session/types.ts';
import { callMcpTool, type DiscoveredTool } from './servers.ts';

const mcpTools = createToolSet();

/**
 * Offers the discovered tools to the agent, and no others of MCP servers. Where a name is taken already, the
 * other tool stays, be it a built-in one or that of an earlier server.
 */
export function registerMcpTools(ctx: RuntimeContext, discovered: DiscoveredTool[]): void {
  const offered = new Map<string, ToolDefinition>();
  const ownNames = new Set<string>();
  const isTaken = (name: string) => offered.has(name) || (ctx.tools.has(name) && !mcpTools.owns(ctx, name));

  for (const { server, tool } of discovered) {
    const isRenamed = !USABLE_NAME.test(tool.name);
    if (ownNames.has(tool.name) || (!isRenamed && isTaken(tool.name))) {
      console.log(`[MCP] 工具 "${tool.name}" 与本地工具冲突，跳过（${server.name}）`);
      continue;
    }
    ownNames.add(tool.name);
    const description = tool.description || `Tool ${tool.name} from ${server.name}`;
    offered.set(isRenamed ? usableName(tool.name, isTaken) : tool.name, {
      description: isRenamed ? `${tool.name}: ${description}` : description,
      // Models' providers refuse a schema without these.
      parameters: { type: 'object', properties: {}, ...tool.inputSchema },
      execute: (args, { signal }) => callMcpTool(server, tool.name, args, signal),
    });
  }
  mcpTools.update(ctx, offered);
}

/** One name that a model's provider doesn't accept would make it refuse every request of the agent. */
const USABLE_NAME = /^[\w-]{1,64}$/;

/** Names in other scripts come out alike: they are told apart by a number. */
function usableName(ownName: string, isTaken: (name: string) => boolean): string {
  const base = ownName.replace(/[^\w-]/g, '_').slice(0, 60) || 'tool';
  let name = base;
  for (let n = 2; isTaken(name); n++) name = `${base}_${n}`;
  return name;
}
