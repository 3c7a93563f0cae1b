import type { ToolSchema, WireMessage } from '../llm/types.ts';
import { sanitizeToolCallMessages } from '../toolWire/index.ts';
import { estimateToolsTokens, totalMessageTokens } from '../window/tokens.ts';
import { guardLlmRequestBytes } from './byteLimit.ts';
import { contextLimitError, fitMessages } from './messageWindow.ts';
import { truncateContent } from './shorten.ts';

const BYTES_PER_TOKEN = 3;
/** A tool result cut any shorter would tell nothing. */
const MIN_RESULT_TOKENS = 256;

/**
 * The messages as they may be sent: within the model's window, within the size of a request body, and with
 * every tool call paired to its result. Throws when the system messages and the last turn cannot fit.
 */
export function guardLlmRequest(
  messages: WireMessage[],
  tools: ToolSchema[],
  contextLimit: number,
): WireMessage[] {
  const fitted = fitMessages(messages, contextLimit) ?? fitWithShorterResults(messages, contextLimit);
  if (!fitted) throw contextLimitError(contextLimit);
  const small = guardLlmRequestBytes(
    leaveRoom(fitted, tools, contextLimit),
    tools,
    contextLimit * BYTES_PER_TOKEN,
  );
  const repaired = sanitizeToolCallMessages(small);
  if (repaired !== small) {
    console.warn(
      `[agentLoop] The tool calls of a request were repaired: ${small.length} -> ${repaired.length} messages`,
    );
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
  if (fitted && totalMessageTokens(fitted) + toolTokens <= contextLimit) return fitted;
  if (total <= contextLimit) {
    console.warn(
      `[agentLoop] The request can't be made shorter and is sent as it is: about ${total}/${contextLimit} tokens`,
    );
    return messages;
  }
  const shorter = fitWithShorterResults(messages, contextLimit - toolTokens) ?? fitted;
  if (!shorter) throw contextLimitError(contextLimit);
  return shorter;
}

/**
 * Tool results that fit one by one may fill the window together, and the newest turns are never dropped. All are
 * then cut to the same size, so that the model sees the beginning of each and can ask for the rest.
 */
function fitWithShorterResults(messages: WireMessage[], limit: number): WireMessage[] | null {
  let fitted: WireMessage[] | null = null;
  let cap = Math.floor(limit / 8);
  for (; cap >= MIN_RESULT_TOKENS; cap = Math.floor(cap / 2)) {
    const shorter = messages.map(message =>
      message.role === 'tool' ? truncateContent(message, cap) : message,
    );
    fitted = fitMessages(shorter, limit);
    if (fitted && totalMessageTokens(fitted) <= limit) break;
  }
  if (fitted)
    console.warn(
      `[agentLoop] The tool results were too large together: each cut to about ${Math.max(cap, MIN_RESULT_TOKENS)} tokens`,
    );
  return fitted;
}
