import { t } from '../../i18n/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import type { WireMessage } from '../llm/types.ts';
import { messageTokens, totalMessageTokens } from '../window/tokens.ts';
import { shortenCalls, toolResultPlaceholder, truncateContent } from './shorten.ts';

/** An older tool result above this size becomes a placeholder, and the texts of older calls are cut to it. */
const OLD_CAP = 4096;
/** The newest tool results, and calls, to which that never happens. */
const KEEP_NEWEST = 4;

/**
 * Splits a request where a user speaks. Each system message stands alone; an assistant's tool calls and their
 * results always share a turn, unless a system message stands between them.
 */
export function groupMessagesIntoTurns(messages: WireMessage[]): WireMessage[][] {
  const turns: WireMessage[][] = [];
  let isOpen = false;
  for (const message of messages) {
    if (message.role === 'system') {
      turns.push([message]);
      isOpen = false;
    } else if (message.role === 'user' || !isOpen) {
      turns.push([message]);
      isOpen = true;
    } else turns.at(-1)!.push(message);
  }
  return turns;
}

export function isSystemTurn(turn: WireMessage[]): boolean {
  return turn[0]?.role === 'system';
}

const isAsked = (turn: WireMessage[]): boolean => turn[0]?.role === 'user';

export function contextLimitError(limit: number, cause?: Error): Error {
  const text = [t('chat.windowFull', { limit }), cause && `(${cause.message})`].filter(Boolean).join(' ');
  return new Refusal(500, text, { code: 'WINDOW_FULL', details: { limit }, cause });
}

/** What the model is about to answer: the results of its newest step, or what it was asked. */
export function unansweredMessages(messages: WireMessage[]): Set<WireMessage> {
  return new Set(messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1));
}

/**
 * Shortens single messages, then drops the oldest turns until the request leaves room for the tools and the
 * answer. Answers nothing when the system messages and the last turn alone are too large.
 */
export function fitMessages(
  messages: WireMessage[],
  limit: number,
  { contextLimit = limit, reserve = 0.25 } = {},
): WireMessage[] | null {
  if (messages.length < 2) return messages;
  const turns = groupMessagesIntoTurns(shortenMessages(messages, limit, contextLimit));
  const systemTurns = turns.filter(isSystemTurn);
  const otherTurns = turns.filter(turn => !isSystemTurn(turn));
  const lastTurn = otherTurns.pop() ?? [];

  let remaining =
    limit - Math.floor(limit * reserve) - totalMessageTokens([...systemTurns.flat(), ...lastTurn]);
  if (remaining <= 0) return null;

  // The turn before the last one always stays: without it the model loses the thread.
  const kept: WireMessage[][] = [];
  for (const turn of otherTurns.toReversed()) {
    const tokens = totalMessageTokens(turn);
    if (tokens > remaining && kept.length > 0) break;
    kept.unshift(turn);
    remaining -= tokens;
  }
  // Notices that came in meanwhile may have parted the question from the work on it.
  const question = isAsked(lastTurn) ? undefined : otherTurns.findLast(isAsked);
  if (question && !kept.includes(question)) kept.unshift(question);
  // What has joined the turn meanwhile stays behind the work that it came after, or it would pass for a part of the instructions.
  const sent = new Set([...systemTurns, ...kept, lastTurn]);
  return turns.filter(turn => sent.has(turn)).flat();
}

function shortenMessages(messages: WireMessage[], limit: number, contextLimit: number): WireMessage[] {
  const unanswered = unansweredMessages(messages);
  const results = messages.filter(({ role }) => role === 'tool');
  const calls = messages.filter(({ tool_calls }) => tool_calls?.length);
  const recent = new Set([...unanswered, ...results.slice(-KEEP_NEWEST), ...calls.slice(-KEEP_NEWEST)]);
  return messages.map(message => {
    if (message.role === 'system') return message;
    const cap = capOf(unanswered.has(message) ? contextLimit : limit);
    if (message.tool_calls?.length) {
      return shortenCalls(truncateContent(message, cap), recent.has(message) ? cap : OLD_CAP);
    }
    if (message.role === 'tool' && !recent.has(message) && messageTokens(message) > OLD_CAP) {
      return { ...message, content: toolResultPlaceholder(message.content) };
    }
    return truncateContent(message, cap);
  });
}

/** The most tokens of one message. */
const capOf = (limit: number): number => Math.min(32_768, Math.max(4096, Math.floor(limit * 0.5)));
