import { t } from '../../i18n/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import type { ToolSchema, WireMessage } from '../llm/types.ts';
import { sanitizeToolCallMessages } from '../toolWire/index.ts';
import { estimateToolsTokens, requestTokens, totalMessageTokens } from '../window/tokens.ts';
import { estimateRequestBytes, guardLlmRequestBytes } from './byteLimit.ts';
import { contextLimitError, fitMessages, unansweredMessages } from './messageWindow.ts';
import { shortenCalls, truncateContent } from './shorten.ts';

const BYTES_PER_TOKEN = 3;
/** In bytes; every endpoint takes it. */
const SMALL_BODY = 50_000;
/** Instructions and tools are counted high enough to leave more than the rest of the window to the answer. */
const FULL = 0.95;
/** The share of the window that leaves no conversation. */
const MOST_INSTRUCTIONS = 0.75;
/** What is left to the answer before texts are cut that the model needs. */
const LEAST_RESERVE = 0.1;
/** A text cut any shorter would tell nothing. */
const MIN_TEXT_TOKENS = 256;

/** Whether a request can be sent as it is. */
export function fitsWhole(messages: WireMessage[], tools: ToolSchema[], contextLimit: number): boolean {
  return (
    requestTokens(messages, tools) <= contextLimit * FULL &&
    estimateRequestBytes(messages, tools) <= Math.max(contextLimit * BYTES_PER_TOKEN, SMALL_BODY)
  );
}

/**
 * The messages as they may be sent: within the model's window, within the size of a request body, and with
 * every tool call paired to its result. Throws when the system messages and the last turn cannot fit.
 *
 * With `keepsAll` nothing is cut that fits. A conversation is then sent as the model has read it before, and what it
 * loses is in a summary.
 */
export function guardLlmRequest(
  messages: WireMessage[],
  tools: ToolSchema[],
  contextLimit: number,
  { keepsAll = false } = {},
): WireMessage[] {
  const isWhole = keepsAll && fitsWhole(messages, tools, contextLimit);
  const small = isWhole ? messages : cutToWindow(messages, tools, contextLimit);
  const repaired = sanitizeToolCallMessages(small);
  if (repaired !== small) {
    console.warn(
      `[agentLoop] The tool calls of a request were repaired: ${small.length} -> ${repaired.length} messages`,
    );
  }
  return repaired;
}

function cutToWindow(messages: WireMessage[], tools: ToolSchema[], contextLimit: number): WireMessage[] {
  const fitted = fitMessages(messages, contextLimit) ?? fitWithShorterTexts(messages, contextLimit);
  if (!fitted) throw contextLimitError(contextLimit);
  const roomy = leaveRoom(fitted, tools, contextLimit);
  return guardLlmRequestBytes(roomy, tools, contextLimit * BYTES_PER_TOKEN);
}

/**
 * The same for a turn whose prompt is all that the agent knows of its work: the prompt stays whole, and everything else
 * is cut to the room that it leaves.
 */
export function guardPromptedRequest(
  messages: WireMessage[],
  tools: ToolSchema[],
  contextLimit: number,
): WireMessage[] {
  const prompt = messages.findLast(isPrompt);
  if (!prompt) return guardLlmRequest(messages, tools, contextLimit);
  const place: WireMessage = { role: 'user', content: '' };
  const others = messages.map(message => (message === prompt ? place : message));
  try {
    const guarded = guardLlmRequest(others, tools, roomBeside(messages, contextLimit));
    return guarded.map(message => (message === place ? prompt : message));
  } catch {
    if (fitsWhole(messages, tools, contextLimit))
      return guardLlmRequest(messages, tools, contextLimit, { keepsAll: true });
    throw new Refusal(500, t('chat.promptTooLarge', { limit: contextLimit }), { code: 'PROMPT_TOO_LARGE' });
  }
}

/** What the prompt of a turn leaves of the window. */
export function roomBeside(messages: WireMessage[], contextLimit: number): number {
  const prompt = messages.findLast(isPrompt);
  return contextLimit - (prompt ? requestTokens([prompt]) : 0);
}

const isPrompt = ({ role }: WireMessage) => role === 'user';

/** The budget of messages in a request that has grown past 60 % of the window. */
export function comfortableLimit(contextLimit: number, toolTokens: number): number {
  return Math.floor(Math.max(4096, Math.floor(contextLimit * 0.6) - toolTokens) * 0.9);
}

/** Cuts a second, tighter time once messages and tools fill most of the window. */
function leaveRoom(messages: WireMessage[], tools: ToolSchema[], contextLimit: number): WireMessage[] {
  const toolTokens = estimateToolsTokens(tools);
  const total = totalMessageTokens(messages) + toolTokens;
  if (total <= Math.floor(contextLimit * 0.6)) return messages;
  const fitted = fitMessages(messages, comfortableLimit(contextLimit, toolTokens), { contextLimit });
  if (fitted && totalMessageTokens(fitted) + toolTokens <= contextLimit) return fitted;
  if (total <= contextLimit) {
    console.warn(
      `[agentLoop] The request can't be made shorter and is sent as it is: about ${total}/${contextLimit} tokens`,
    );
    return messages;
  }
  const shorter = fitWithShorterTexts(messages, contextLimit - toolTokens) ?? fitted;
  if (!shorter) throw contextLimitError(contextLimit);
  return shorter;
}

/**
 * Messages that fit one by one may fill the window together, and the newest turns are never dropped. What the model
 * has seen or written before is then cut to the same size. Only if that isn't enough, the newest tool results are too:
 * the model sees the beginning of each and can ask for the rest.
 */
function fitWithShorterTexts(messages: WireMessage[], limit: number): WireMessage[] | null {
  const unanswered = unansweredMessages(messages);
  const question = messages.findLast(({ role }) => role === 'user');
  const isSeen = (message: WireMessage) => !unanswered.has(message) && message !== question;
  const isOpen = (message: WireMessage) => isSeen(message) || message.role === 'tool';
  const cut = (cap: number, mayCut: typeof isSeen) =>
    messages.map(message =>
      message.role !== 'system' && mayCut(message)
        ? shortenCalls(truncateContent(message, cap), cap)
        : message,
    );

  const instructions = messages.filter(({ role }) => role === 'system');
  if (totalMessageTokens(instructions) >= limit * MOST_INSTRUCTIONS) return null;
  const shortest = fitMessages(cut(MIN_TEXT_TOKENS, isOpen), limit, { reserve: LEAST_RESERVE });
  if (!shortest) return null;
  for (const mayCut of [isSeen, isOpen]) {
    for (let cap = Math.floor(limit / 2); cap > MIN_TEXT_TOKENS; cap = Math.floor(cap / 2)) {
      const fitted = fitMessages(cut(cap, mayCut), limit, { reserve: LEAST_RESERVE });
      if (!fitted || totalMessageTokens(fitted) > limit) continue;
      console.warn(`[agentLoop] The request was too large: texts of more than ${cap} tokens were cut`);
      return fitted;
    }
  }
  return shortest;
}
