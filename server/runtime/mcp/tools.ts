import { createToolSet } from '../toolSet.ts';
import type { RuntimeContext, ToolDefinition } from '../types.ts';
import { callMcpTool, type DiscoveredTool } from './servers.ts';

const mcpTools = createToolSet();

/**
 * Offers the discovered tools to the agent, and no others of MCP servers. Where a name is taken already, the
 * other tool stays, be it a built-in one or that of an earlier server.
 */
export function registerMcpTools(ctx: RuntimeContext, discovered: DiscoveredTool[]): void {
  const offered = new Map<string, ToolDefinition>();
  for (const { server, tool } of discovered) {
    const name = usableName(tool.name);
    if (offered.has(name) || (ctx.tools.has(name) && !mcpTools.owns(ctx, name))) {
      console.log(`[MCP] 工具 "${tool.name}" 与本地工具冲突，跳过（${server.name}）`);
      continue;
    }
    offered.set(name, {
      description: tool.description || `Tool ${tool.name} from ${server.name}`,
      parameters: tool.inputSchema ?? { type: 'object', properties: {} },
      execute: (args, { signal }) => callMcpTool(server, tool.name, args, signal),
    });
  }
  mcpTools.update(ctx, offered);
}

/** One name that a model's provider doesn't accept would make it refuse every request of the agent. */
const usableName = (name: string): string => name.replace(/[^\w-]/g, '_').slice(0, 64);
