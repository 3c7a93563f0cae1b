import { isRecord } from '../../shared/isRecord.ts';
import type { LlmRequest } from './types.ts';

/** The request in the chat-completions protocol; members without a value are left out. */
export function requestBody(request: LlmRequest): string {
  const { model, messages, tools, temperature, maxTokens, reasoningEffort, thinking } = request;
  return JSON.stringify({
    model,
    messages,
    tools: tools?.length ? tools : undefined,
    temperature,
    max_tokens: maxTokens,
    reasoning_effort: (!thinking && reasoningEffort) || undefined,
    thinking: thinking ?? undefined,
    stream: true,
    stream_options: { include_usage: true },
  });
}

/**
 * Replaces unpaired surrogates in all texts of the list, where they are: texts that were cut inside a
 * character hold them, and endpoints refuse the whole request for one.
 */
export function mendTexts(value: unknown): void {
  if (!Array.isArray(value) && !isRecord(value)) return;
  const holder = value as Record<string, unknown>;
  for (const key of Object.keys(holder)) {
    const member = holder[key];
    if (typeof member !== 'string') mendTexts(member);
    else if (!member.isWellFormed()) holder[key] = member.toWellFormed();
  }
}
