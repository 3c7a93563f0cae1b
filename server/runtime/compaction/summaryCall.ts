import { askModel } from '../llm/index.ts';
import type { LlmCall, LlmUsage, ModelStream, WireMessage } from '../llm/types.ts';
import { keepEnds } from '../window/cut.ts';

const TIME_LIMIT_MS = 300_000;
/** Reasoning models may spend most of their answer on thinking. */
const DEFAULT_ANSWER_TOKENS = 64_000;

export interface SummaryCall {
  llm: LlmCall;
  llmStream?: ModelStream;
  signal?: AbortSignal;
  timeoutMs?: number;
}

export interface SummaryAnswer {
  text: string;
  /** Why the text must not be used: a cut summary would pass for a whole one. */
  failure: 'EMPTY_SUMMARY' | 'SUMMARY_LENGTH_LIMIT' | null;
  finishReason: string | null;
}

/** How many tokens a summary may be asked to read: half of the window. */
export function summaryInputCap(contextLimit: number): number {
  return Math.floor(contextLimit * 0.5);
}

/** The question for a summary that carries an earlier one on; it always fits the model's window. */
export function summaryInput(
  heading: string,
  text: string,
  priorSummary: string | null | undefined,
  contextLimit: number,
): string {
  const cap = summaryInputCap(contextLimit);
  const prior = priorSummary ? `已有摘要：\n${keepEnds(priorSummary, Math.floor(cap * 0.4))}\n\n` : '';
  return `${prior}${heading}\n${keepEnds(text, cap)}`;
}

/** Asks the model for one summary, without tools. Throws when the stream fails, is cancelled or takes too long. */
export async function requestSummary(
  system: string,
  input: string,
  { llm, llmStream, signal, timeoutMs = TIME_LIMIT_MS }: SummaryCall,
): Promise<SummaryAnswer> {
  const startedAt = Date.now();
  const maxTokens = llm.maxTokens ?? DEFAULT_ANSWER_TOKENS;
  const messages: WireMessage[] = [
    { role: 'system', content: system },
    { role: 'user', content: input },
  ];
  const asked = await askModel(
    { ...llm, maxTokens, messages, tools: [], signal },
    { llmStream, timeLimitMs: timeoutMs },
  );
  const { text: content, reasoning, finishReason, usage } = asked.answer;
  const figures = {
    finishReason,
    maxTokens,
    contentChars: content.length,
    reasoningChars: reasoning.length,
    ...usageFigures(usage),
    elapsedMs: Date.now() - startedAt,
  };
  const outcome = asked.type === 'answered' ? '摘要请求结束' : `摘要请求失败 (${asked.error.name})`;
  console.log(`[Compaction] ${outcome}: ${JSON.stringify(figures)}`);
  if (asked.type !== 'answered') throw asked.error;

  const text = content.trim();
  const isCut = finishReason === 'length';
  const failure = isCut ? 'SUMMARY_LENGTH_LIMIT' : text ? null : 'EMPTY_SUMMARY';
  return { text, failure, finishReason };
}

function usageFigures(usage: LlmUsage | null) {
  return {
    promptTokens: usage?.prompt_tokens ?? null,
    completionTokens: usage?.completion_tokens ?? null,
    reasoningTokens: usage?.completion_tokens_details?.reasoning_tokens ?? null,
    totalTokens: usage?.total_tokens ?? null,
  };
}
