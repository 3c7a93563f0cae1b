import { fitReasoning, needsReasoning } from '../llm/index.ts';
import type { ToolSchema, WireMessage } from '../llm/types.ts';
import { guardLlmRequest } from '../requestGuard/index.ts';
import { projectSessionEvents } from '../session/log.ts';
import type { SessionEvent } from '../session/types.ts';
import { estimateToolsTokens, totalMessageTokens } from '../window/tokens.ts';
import { withOverlay } from './intraCompaction.ts';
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
  const guarded = guardLlmRequest(fitReasoning(messages, reasoning), tools, turn.contextLimit);
  // The guard may have built new messages.
  const ready = fitReasoning(guarded, reasoning);
  if (scope && protocol) {
    protocol.validateProjectedMessages(scope, turn.ctx.sessions.events(turn.sessionId), ready);
  }
  return ready;
}

/** The newest turns are sent even when they are too large together. */
export function fitsWindow({ tools, contextLimit }: Turn, request: WireMessage[]): boolean {
  return totalMessageTokens(request) + estimateToolsTokens(tools) <= contextLimit;
}

/** Whether the next request could hold a message that has just come in. */
export function hasRoomFor(turn: Turn, content: string): boolean {
  const history = withOverlay(turn, readHistory(turn));
  try {
    return fitsWindow(turn, guardRequest(turn, [...history, { role: 'system', content }], turn.tools));
  } catch {
    return false;
  }
}
