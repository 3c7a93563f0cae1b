import type { ToolCall, WireMessage, WireToolCall } from '../llm/types.ts';
import { normalizeToolCalls, toWireCall } from './calls.ts';
import { pairResults } from './pairing.ts';

/** Some compatible endpoints refuse more in one message; larger groups are split for sending only. */
const MAX_TOOL_CALLS_PER_MESSAGE = 64;
export const MISSING_TOOL_RESULT = '[历史工具结果缺失：此占位不代表工具执行成功。]';
const UNSERIALIZABLE_RESULT = '[历史工具结果无法序列化：此占位不代表工具执行成功。]';

/**
 * Makes the tool calls of a request and their results pair up one to one, as endpoints demand: drops results
 * without a call, fills in missing ones, mends ids and splits groups that are too large. A list that needs no
 * repair is answered itself.
 */
export function sanitizeToolCallMessages(messages: WireMessage[]): WireMessage[] {
  if (!Array.isArray(messages)) return messages;
  const usedIds = new Set<string>();
  const repaired: WireMessage[] = [];

  let groupEnd = 0;
  for (const [i, message] of messages.entries()) {
    if (i < groupEnd || message.role === 'tool') continue;
    if (opensToolGroup(message)) {
      groupEnd = i + 1;
      while (/^(tool|system)$/.test(messages[groupEnd]?.role ?? '')) groupEnd++;
      repaired.push(...repairGroup(message, messages.slice(i + 1, groupEnd), `repair-${i}`, usedIds));
    } else repaired.push(withoutUnusableCalls(message));
  }

  const unchanged =
    repaired.length === messages.length && repaired.every((message, i) => message === messages[i]);
  return unchanged ? messages : repaired;
}

function opensToolGroup(message: WireMessage): boolean {
  return message.role === 'assistant' && Array.isArray(message.tool_calls) && message.tool_calls.length > 0;
}

function withoutUnusableCalls(message: WireMessage): WireMessage {
  if (message.role !== 'assistant' || !('tool_calls' in message) || Array.isArray(message.tool_calls))
    return message;
  const { tool_calls: _, ...rest } = message;
  return rest;
}

/** One assistant message with its calls, and the run of results and system messages behind it. */
function repairGroup(
  assistant: WireMessage,
  run: WireMessage[],
  prefix: string,
  usedIds: Set<string>,
): WireMessage[] {
  const rawCalls = assistant.tool_calls ?? [];
  const rawResults = run.filter(message => message.role === 'tool');
  const notices = run.filter(message => message.role === 'system');
  const calls = normalizeToolCalls(rawCalls, { prefix, usedIds });
  const positions = pairResults(rawCalls, rawResults);
  const results = calls.map((call, i) => pairedResult(rawResults[positions[i] ?? -1], call.id));
  const isSound = calls.map((call, i) => isWireForm(rawCalls[i], call));

  const sliceCount = Math.ceil(calls.length / MAX_TOOL_CALLS_PER_MESSAGE);
  const group: WireMessage[] = [];
  for (let slice = 0; slice < sliceCount; slice++) {
    const start = slice * MAX_TOOL_CALLS_PER_MESSAGE;
    const end = start + MAX_TOOL_CALLS_PER_MESSAGE;
    if (sliceCount === 1 && isSound.every(Boolean)) group.push(assistant);
    else {
      group.push({
        ...assistant,
        content: slice === 0 ? assistant.content : null,
        tool_calls: calls.slice(start, end).map(toWireCall),
      });
    }
    group.push(...results.slice(start, end));
  }
  return [...group, ...notices];
}

function pairedResult(raw: WireMessage | undefined, id: string): WireMessage {
  if (!raw) return { role: 'tool', tool_call_id: id, content: MISSING_TOOL_RESULT };
  const content = sendableContent(raw.content);
  return raw.tool_call_id === id && raw.content === content ? raw : { ...raw, tool_call_id: id, content };
}

/** Stored results are no longer typed: whatever they hold is sent as text. */
function sendableContent(content: unknown): string | Exclude<WireMessage['content'], string | null> {
  if (typeof content === 'string' || Array.isArray(content)) return content;
  try {
    return JSON.stringify(content ?? '') ?? String(content);
  } catch {
    return UNSERIALIZABLE_RESULT;
  }
}

function isWireForm(raw: WireToolCall | undefined, call: ToolCall): boolean {
  return (
    raw?.id === call.id &&
    raw.type === 'function' &&
    raw.function?.name === call.name &&
    raw.function.arguments === call.arguments
  );
}
