import {
  registerConversationTools,
  unregisterConversationTools,
} from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import { discoverMcpTools, registerMcpTools } from '../../../runtime/mcp/index.ts';
import type { RuntimeContext } from '../../../runtime/session/types.ts';
import { registerBuiltinTools } from '../../../runtime/tools/index.ts';
import type { AgentPersona } from '../../../shared/records/runtime.ts';

interface TurnToolOptions {
  agentId: string;
  agent: AgentPersona | null;
  /** The stored conversation that the agent may search; null for turns that belong to none. */
  scope: ConversationScope | null;
  /** Tokens that one answer from the conversation may take. */
  tokenBudget: number;
}

/**
 * Brings the tools of an agent's context up to date before a turn; every family of tools has its line here.
 * The context outlives its turns, so each family also takes away what this turn must not have.
 */
export async function registerTurnTools(
  ctx: RuntimeContext,
  { agentId, agent, scope, tokenBudget }: TurnToolOptions,
): Promise<void> {
  registerBuiltinTools(ctx, { agentId, agent });
  await offerMcpTools(ctx, agentId);
  if (scope) registerConversationTools(ctx, scope, { tokenBudget });
  else unregisterConversationTools(ctx);
}

async function offerMcpTools(ctx: RuntimeContext, agentId: string): Promise<void> {
  try {
    registerMcpTools(ctx, await discoverMcpTools(agentId));
  } catch (error) {
    console.warn('[NodeRuntimeChat] MCP 工具不可用:', (error as Error).message);
  }
}
