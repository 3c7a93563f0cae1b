import type { SessionEvent } from '../session/types.ts';
import { eventTokens } from '../window/tokens.ts';

/** The newest events that fit the budget, from a user's message on; the last event always stays. */
export function trimEventsByTokenBudget(events: SessionEvent[], budget: number): SessionEvent[] {
  if (events.length < 2) return events;
  let tokens = 0;
  const tooMuch = events.findLastIndex(event => {
    tokens += eventTokens(event);
    return tokens > budget;
  });
  if (tooMuch === -1) return events;
  const start = events.findIndex((event, i) => i > tooMuch && event.type === 'user/message');
  return events.slice(start === -1 ? -1 : start);
}
