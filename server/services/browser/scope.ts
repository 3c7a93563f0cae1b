/*
 * Decides which chat may be used: assertChatId for the form of an id, assertToolScope also for
 * whose it is.
 */
import type { TurnMeta } from '../../runtime/session/types.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { canHaveBrowser } from '../../shared/rules/browser.ts';
import { failure } from './failures.ts';

export function assertChatId(chatSessionId: unknown): asserts chatSessionId is string {
  if (!canHaveBrowser(chatSessionId)) throw failure('INVALID_CHAT_SESSION', '需要有效的受控聊天浏览器会话');
}

/** Agents use the browser of their own chat alone, and crews that of theirs. */
export function assertToolScope(chatSessionId: unknown, { agentId, crewId }: TurnMeta = {}): string {
  assertChatId(chatSessionId);
  const agent = bare(agentId);
  // The crew wins if both are given. Agent ann may use p2p-ann and p2p-CrewAI:ann; with neither
  // agent nor crew the list is empty, and every chat is refused.
  const own = crewId ? [`crew-${crewId}`] : agent ? [`p2p-${agent}`, `p2p-CrewAI:${agent}`] : [];
  if (own.includes(chatSessionId)) return chatSessionId;
  throw failure('INVALID_CHAT_SESSION', '浏览器会话与当前 Agent/Crew 聊天作用域不匹配');
}
