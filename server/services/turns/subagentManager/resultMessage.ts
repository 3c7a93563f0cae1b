/*
 * Turns the record of a finished sub-agent into one delivery for its parent: the same text goes to
 * the chat, to the model and into the card, while the display part has it without the heading.
 */
import type { ChatCard } from '../../../shared/records/chat.ts';
import { NO_OUTPUT } from './child.ts';
import type { SubagentRecord } from './records.ts';

const MAX_RESULT_CHARS = 12_000;

/** What the parent gets to read of a finished sub-agent. */
export function buildResultMessage({ id, spec, status, output, parentAgentId }: SubagentRecord) {
  const state = status === 'completed' ? '已完成' : '失败';
  const text = shorten(output || NO_OUTPUT);
  const content = `[后台子 Agent ${state} — 「${spec.name}」(subagentId: ${id})]\n\n${text}`;
  const timestamp = new Date().toISOString();
  // Derived from the record's id alone, so two messages built for one sub-agent carry the same
  // delivery id.
  const deliveryId = `subagent-${id}`;
  const type = 'subagent_result';
  const inter: ChatCard = {
    id: deliveryId,
    type,
    from: parentAgentId,
    to: parentAgentId,
    content,
    timestamp,
  };
  return {
    deliveryId,
    type,
    content,
    modelContent: content,
    display: { kind: 'subagent' as const, fromName: spec.name, text, timestamp },
    inter,
  };
}

function shorten(text: string): string {
  if (text.length <= MAX_RESULT_CHARS) return text;
  // The notice comes on top of the limit and names the full length.
  return `${text.slice(0, MAX_RESULT_CHARS)}\n…（结果已截断，共 ${text.length} 字符）`;
}
