import {
  registerConversationTools,
  unregisterConversationTools,
} from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import { type ModelRoom, offerMcpTools } from '../../../runtime/mcp/index.ts';
import type { RuntimeContext } from '../../../runtime/session/types.ts';
import { registerBuiltinTools } from '../../../runtime/tools/index.ts';
import type { KnowledgeScope } from '../../../runtime/tools/map/types.ts';
import type { AgentPersona } from '../../../shared/records/runtime.ts';

interface TurnToolOptions {
  agentId: string;
  agent: AgentPersona | null;
  /** The stored conversation that the agent may search; null for turns that belong to none. */
  scope: ConversationScope | null;
  /** Tokens that one answer from the conversation may take. */
  tokenBudget: number;
  room: ModelRoom;
  /** The run at a node that the turn works for. */
  run: KnowledgeScope | null;
}

/**
 * Brings the tools of an agent's context up to date before a turn; every family of tools has its line here.
 * The context outlives its turns, so each family also takes away what this turn must not have. Answers what the
 * agent should know of tools that are missing.
 */
export async function registerTurnTools(
  ctx: RuntimeContext,
  { agentId, agent, scope, tokenBudget, room, run }: TurnToolOptions,
): Promise<string | null> {
  registerBuiltinTools(ctx, { agentId, agent, scope: run });
  const missing = await offerUsersTools(ctx, agentId, room);
  if (scope) registerConversationTools(ctx, scope, { tokenBudget });
  else unregisterConversationTools(ctx);
  return missing;
}

async function offerUsersTools(
  ctx: RuntimeContext,
  agentId: string,
  room: ModelRoom,
): Promise<string | null> {
  try {
    return await offerMcpTools(ctx, agentId, room);
  } catch (error) {
    console.warn('[NodeRuntimeChat] MCP 工具发现失败:', (error as Error).message);
    return null;
  }
}
