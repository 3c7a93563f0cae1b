import type { ToolSchema } from '../llm/types.ts';
import type { ModelRoom } from '../mcp/index.ts';
import { estimateToolsTokens } from '../window/tokens.ts';
import type { BuiltinTool } from './definition.ts';

/** How many tools a model takes, and how many tokens they may cost. */
export interface ToolRoom {
  tools: number;
  tokens: number;
}

/** The share of a model's window that tools may take. */
const TOOLS_SHARE = 1 / 3;

/** What is left for an agent's own tools beside others. */
export function toolRoom({ contextLimit, maxTools }: ModelRoom, ...others: ToolRoom[]): ToolRoom {
  return {
    tools: others.reduce((left, { tools }) => left - tools, maxTools),
    tokens: others.reduce((left, { tokens }) => left - tokens, contextLimit * TOOLS_SHARE),
  };
}

export interface OfferedFamily {
  tools: [name: string, tool: BuiltinTool][];
  /** The agent's work needs it: it never gives way. */
  isNeeded: boolean;
  /** What it is for is switched on and set up. */
  isOfUse: boolean;
  /** The agent has used it, or was to use it, in this conversation. */
  isInUse: boolean;
}

/** Takes away whole families, the last ones first, until there is room for the others. */
export function fitFamilies(families: OfferedFamily[], room: ToolRoom): OfferedFamily[] {
  const rankOf = ({ isOfUse, isInUse }: OfferedFamily) => (isInUse ? 2 : isOfUse ? 1 : 0);
  const leaving = families
    .filter(({ isNeeded, tools }) => !isNeeded && tools.length > 0)
    .reverse()
    .sort((a, b) => rankOf(a) - rankOf(b));
  const kept = new Set(families);
  for (const family of leaving) {
    if (fits(kept, room)) break;
    kept.delete(family);
  }
  return [...kept];
}

function fits(families: Set<OfferedFamily>, room: ToolRoom): boolean {
  const tools = [...families].flatMap(family => family.tools);
  const schemas = tools.map(
    ([name, { description, parameters }]): ToolSchema => ({
      type: 'function',
      function: { name, description, parameters },
    }),
  );
  return tools.length <= room.tools && estimateToolsTokens(schemas) <= room.tokens;
}
