import { Refusal } from '../../shared/refusal.ts';
import type { WireMessage } from '../llm/types.ts';
import { messageTokens, totalMessageTokens } from '../window/tokens.ts';
import { toolResultPlaceholder, truncateContent } from './shorten.ts';

/** An older tool result above this size becomes a placeholder. */
const OLD_RESULT_CAP = 4096;
/** The newest tool results that never do. */
const KEEP_TOOL_RESULTS = 4;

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

export function contextLimitError(limit: number): Error {
  const text = `当前对话上下文超出模型限制（约 ${limit} tokens）。请开启新对话或缩短输入内容。`;
  return new Refusal(500, text, { code: 'WINDOW_FULL', details: { limit } });
}

/**
 * Shortens single messages, then drops the oldest turns until the request leaves room for the tools and the
 * answer. Answers nothing when the system messages and the last turn alone are too large.
 */
export function fitMessages(messages: WireMessage[], limit: number): WireMessage[] | null {
  if (messages.length < 2) return messages;
  const turns = groupMessagesIntoTurns(shortenMessages(messages, limit));
  const systemTurns = turns.filter(isSystemTurn);
  const otherTurns = turns.filter(turn => !isSystemTurn(turn));
  const lastTurn = otherTurns.pop() ?? [];

  const reserve = Math.floor(limit * 0.25);
  let remaining = limit - reserve - totalMessageTokens([...systemTurns.flat(), ...lastTurn]);
  if (remaining <= 0) return null;

  // The turn before the last one always stays: without it the model loses the thread.
  const kept: WireMessage[][] = [];
  for (const turn of otherTurns.reverse()) {
    const tokens = totalMessageTokens(turn);
    if (tokens > remaining && kept.length > 0) break;
    kept.unshift(turn);
    remaining -= tokens;
  }
  return [...systemTurns, ...kept, lastTurn].flat();
}

function shortenMessages(messages: WireMessage[], limit: number): WireMessage[] {
  const hardCap = Math.min(32768, Math.max(4096, Math.floor(limit * 0.5)));
  const recentResults = new Set(messages.filter(({ role }) => role === 'tool').slice(-KEEP_TOOL_RESULTS));
  return messages.map(message => {
    if (message.role === 'system') return message;
    if (message.role === 'tool' && !recentResults.has(message)) {
      const tokens = messageTokens(message);
      if (tokens > OLD_RESULT_CAP) {
        console.log(`[agentLoop] An old tool result gave way to a placeholder: about ${tokens} tokens`);
        return { ...message, content: toolResultPlaceholder(message.content) };
      }
    }
    const shortened = truncateContent(message, hardCap);
    if (typeof message.content === 'string' && shortened !== message) {
      const lengths = `${message.content.length} -> ${shortened.content?.length}`;
      console.log(
        `[agentLoop] A message was too long and was cut: ${lengths} characters (role=${message.role}, cap=${hardCap})`,
      );
    }
    return shortened;
  });
}
