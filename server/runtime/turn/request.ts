import { fitReasoning, needsReasoning } from '../llm/index.ts';
import type { ToolSchema, WireMessage } from '../llm/types.ts';
import {
  contextLimitError,
  fitsWhole,
  guardLlmRequest,
  guardPromptedRequest,
} from '../requestGuard/index.ts';
import { projectSessionEvents } from '../session/log.ts';
import type { SessionEvent } from '../session/types.ts';
import { requestTokens } from '../window/tokens.ts';
import { withOverlay } from './intraCompaction.ts';
import { isPlainChat } from './readiness.ts';
import type { Turn } from './state.ts';

/** The session as the model sees it, rebuilt from the log for every request. */
export function readHistory(turn: Turn): WireMessage[] {
  const { contextScope: scope, contextProtocol: protocol } = turn.options;
  const events = withoutSpentInstructions(turn.ctx.sessions.events(turn.sessionId));
  return projectSessionEvents(
    scope && protocol ? protocol.projectEvents(scope, events, turn.contextLimit) : events,
  );
}

/** An earlier turn was told to call no more tools: this one may. */
function withoutSpentInstructions(events: SessionEvent[]): SessionEvent[] {
  const turnStart = events.findLastIndex(event => event.type === 'user/message');
  return events.filter((event, i) => i > turnStart || event.type !== 'system/message' || !event.forTurnOnly);
}

/** The messages as they may be sent. Throws when they cannot be made to fit, or lost what they must hold. */
export function guardRequest(turn: Turn, messages: WireMessage[], tools: ToolSchema[]): WireMessage[] {
  const { llm, contextScope: scope, contextProtocol: protocol } = turn.options;
  const reasoning = needsReasoning(llm);
  const fitting = fitReasoning(messages, reasoning);
  const guarded = turn.options.keepsPrompt
    ? guardPromptedRequest(fitting, tools, turn.contextLimit)
    : guardLlmRequest(fitting, tools, turn.contextLimit, { keepsAll: isPlainChat(turn) });
  // The guard may have built new messages.
  const ready = fitReasoning(guarded, reasoning);
  if (scope && protocol) {
    try {
      protocol.validateProjectedMessages(scope, turn.ctx.sessions.events(turn.sessionId), ready);
    } catch (lost) {
      throw contextLimitError(turn.contextLimit, lost as Error);
    }
  }
  return ready;
}

/** Whether a conversation can be sent as it is. What doesn't fit belongs into a summary before it goes. */
export function fitsUncut(turn: Turn, messages: WireMessage[]): boolean {
  return fitsWhole(fitReasoning(messages, needsReasoning(turn.options.llm)), turn.tools, turn.contextLimit);
}

/** Whether the next request could hold a message that has just come in. */
export function hasRoomFor(turn: Turn, content: string): boolean {
  const history = withOverlay(turn, readHistory(turn));
  try {
    // The newest turns are sent even when they are too large together.
    const request = guardRequest(turn, [...history, { role: 'system', content }], turn.tools);
    return requestTokens(request, turn.tools) <= turn.contextLimit;
  } catch {
    return false;
  }
}
