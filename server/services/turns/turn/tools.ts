import {
  registerConversationTools,
  unregisterConversationTools,
} from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import { type ModelRoom, offerMcpTools, roomForMcpTools } from '../../../runtime/mcp/index.ts';
import type { RuntimeContext } from '../../../runtime/session/types.ts';
import {
  registerBuiltinTools,
  type ToolRoom,
  type TurnSubject,
  toolRoom,
} from '../../../runtime/tools/index.ts';
import type { KnowledgeScope } from '../../../runtime/tools/map/types.ts';
import type { AgentPersona } from '../../../shared/records/runtime.ts';

/** Those with which an agent looks through its conversation. */
const CONVERSATION_TOOLS = { tools: 2, tokens: 400 };

/** What the agent is told about itself and its work takes at least so much. */
const INSTRUCTIONS_TOKENS = 4000;

interface TurnToolOptions {
  agentId: string;
  agent: AgentPersona | null;
  /** The stored conversation that the agent may search; null for turns that belong to none. */
  scope: ConversationScope | null;
  room: ModelRoom;
  /** The run at a node that the turn works for. */
  run: KnowledgeScope | null;
  subject: TurnSubject;
  /** In tokens, of all that the model reads as said to the agent. */
  largestMessage: number;
}

/**
 * Brings the tools of an agent's context up to date before a turn; every family of tools has its line here.
 * The context outlives its turns, so each family also takes away what this turn must not have. Answers what the
 * agent should know of tools that are missing.
 */
export async function registerTurnTools(
  ctx: RuntimeContext,
  { agentId, agent, scope, room, run, subject, largestMessage }: TurnToolOptions,
): Promise<string | null> {
  const taken = await withoutFailing(() => roomForMcpTools(agentId, room), { tools: 0, tokens: 0 });
  const left = registerBuiltinTools(
    ctx,
    { agentId, agent, scope: run },
    { subject, room: toolRoom(room, taken, CONVERSATION_TOOLS, beyondShare(largestMessage, room)) },
  );
  if (scope) registerConversationTools(ctx, scope);
  else unregisterConversationTools(ctx);
  const missing = await withoutFailing(() => offerMcpTools(ctx, agentId, room), null);
  return [describeLeftOut(left), missing].filter(Boolean).join('\n\n') || null;
}

/** What a message needs of the tools' share of the window, when it takes more than a third itself. */
function beyondShare(message: number, { contextLimit }: ModelRoom): ToolRoom {
  // In a small window the instructions leave less than that.
  const share = Math.min(contextLimit / 3, contextLimit * 0.6 - INSTRUCTIONS_TOKENS);
  return { tools: 0, tokens: Math.max(0, message - share) };
}

/** An agent that doesn't know of them would say that nothing of the kind can be done here. */
function describeLeftOut(names: string[]): string | null {
  if (names.length === 0) return null;
  return `[Missing Tools]
Your model has no room for these tools in this turn. If you need one for what the user wants, say that a model with a larger context window has it.
${names.join(', ')}`;
}

/** The user's servers are nothing that a turn depends on. */
async function withoutFailing<Result>(work: () => Promise<Result>, otherwise: Result): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    console.warn('[NodeRuntimeChat] MCP 工具发现失败:', (error as Error).message);
    return otherwise;
  }
}
