import { closeAttempt, openAttempt, saveObservedOutput } from '../../../models/officialUsage.ts';
import type { CallMetering } from '../../../runtime/llm/metering.ts';
import { estimateToolsTokens, totalMessageTokens } from '../../../runtime/window/tokens.ts';
import { assertOfficialAllowed } from './gate.ts';

const MAX_ERROR_CHARS = 100;

const listeners = new Set<() => void>();

/** Calls `listener` whenever the company server has something new to hear, until the returned function is called. */
export function onReportable(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Every request to an official model is written down before it is sent: figures alone, never a word of it. */
export const officialBooks: CallMetering = {
  beginAttempt(official, messages, tools) {
    assertOfficialAllowed(official);
    return openAttempt({
      keyHint: official.keyHint!,
      billingModel: official.billingModel,
      inputTokens: totalMessageTokens(messages) + estimateToolsTokens(tools),
      price: { in: official.inputPrice, out: official.outputPrice },
    });
  },
  saveObservedOutput,
  finishAttempt(id, { status, usage, observedOutput, error, accepted }) {
    if (!id) return;
    closeAttempt(id, {
      status,
      observedOutput,
      error: error ? nameOf(error).slice(0, MAX_ERROR_CHARS) : null,
      billed: accepted
        ? {
            tokensIn: usage?.prompt_tokens,
            tokensOut: usage?.completion_tokens ?? observedOutput,
            source: usage ? 'provider' : 'estimated',
          }
        : undefined,
    });
    if (accepted) for (const listener of listeners) listener();
  },
};

function nameOf(error: unknown): string {
  const { code, name } = error as { code?: unknown; name?: unknown };
  return String(code || name || 'error');
}
