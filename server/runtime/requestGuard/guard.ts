import type { ToolSchema, WireMessage } from '../llm/types.ts';
import { estimateToolsTokens, totalMessageTokens } from '../tokens.ts';
import { sanitizeToolCallMessages } from '../toolWire/index.ts';
import { guardLlmRequestBytes } from './byteLimit.ts';
import { contextLimitError, fitMessages } from './messageWindow.ts';

const BYTES_PER_TOKEN = 3;

/**
 * The messages as they may be sent: within the model's window, within the size of a request body, and with
 * every tool call paired to its result. Throws when the system messages and the last turn cannot fit.
 */
export function guardLlmRequest(
  messages: WireMessage[],
  tools: ToolSchema[],
  contextLimit: number,
): WireMessage[] {
  const fitted = fitMessages(messages, contextLimit);
  if (!fitted) throw contextLimitError(contextLimit);
  const small = guardLlmRequestBytes(
    leaveRoom(fitted, tools, contextLimit),
    tools,
    contextLimit * BYTES_PER_TOKEN,
  );
  const repaired = sanitizeToolCallMessages(small);
  if (repaired !== small) {
    console.warn(`[agentLoop] 请求中的工具调用已修复: ${small.length} -> ${repaired.length} 条消息`);
  }
  return repaired;
}

/** The budget of messages in a request that has grown past 60 % of the window. */
export function comfortableLimit(contextLimit: number, toolTokens: number): number {
  return Math.floor(Math.max(4096, Math.floor(contextLimit * 0.6) - toolTokens) * 0.9);
}

/** Cuts a second, tighter time once messages and tools fill most of the window. */
function leaveRoom(messages: WireMessage[], tools: ToolSchema[], contextLimit: number): WireMessage[] {
  const toolTokens = estimateToolsTokens(tools);
  const total = totalMessageTokens(messages) + toolTokens;
  if (total <= Math.floor(contextLimit * 0.6)) return messages;
  const fitted = fitMessages(messages, comfortableLimit(contextLimit, toolTokens));
  if (fitted) return fitted;
  if (total > contextLimit) throw contextLimitError(contextLimit);
  console.warn(`[agentLoop] 请求未能再缩短，按原样发送: 约 ${total}/${contextLimit} tokens`);
  return messages;
}
