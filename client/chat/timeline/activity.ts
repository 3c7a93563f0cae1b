/*
 * Picks one translated line for a message; the first case that holds wins: context activity, a
 * subagent, awaited subagents, then the newest segment.
 */
import { translate as t } from '../../shared/i18n.ts';
import type { ChatMessage } from '../store/records.ts';
import { toolHeading, toolTitle } from './toolTexts.ts';

/** What the agent is doing right now; empty when the timeline already says it. */
export function describeActivity(message: ChatMessage, name: string): string {
  const { contextActivity, subagents, awaitedSubagents, segments } = message;
  if (contextActivity) return t(`chat.typing.${contextActivity}`, { name: name || 'Agent' });
  // With several subagents, just the first is described.
  const [subagent] = subagents?.values() ?? [];
  if (subagent) {
    const { name: own = '', step, tool } = subagent;
    // A step of 0 also counts as starting.
    if (!step) return t('chat.typing.subagentStarting', { name: own });
    if (!tool) return t('chat.typing.subagentRunning', { name: own, step });
    return t('chat.typing.subagentTool', { name: own, step, action: toolTitle(tool) });
  }
  // Compared with undefined, so that a count of 0 still says waiting.
  if (awaitedSubagents !== undefined)
    return t('chat.typing.subagentWaiting', { name, count: awaitedSubagents });

  const last = segments?.at(-1);
  if (!last) return t(message.text ? 'chat.segments.replying' : 'chat.segments.thinking');
  if (last.type === 'reasoning') return t('chat.segments.thinking');
  // A status no longer pending falls through to replying.
  if (last.type === 'status' && last.pending) return '';
  if (last.type === 'tool') {
    const tool = toolTitle(last.name);
    // A title equal to the raw name gets the calling text instead of a heading.
    if (tool === last.name) return t('chat.segments.callingTool', { tool });
    return t('chat.segments.usingTool', { tool: toolHeading(last.name) });
  }
  return t('chat.segments.replying');
}
