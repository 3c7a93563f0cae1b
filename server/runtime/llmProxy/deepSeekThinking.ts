import type { LlmEntry } from '../../shared/records/models.ts';
import type { ThinkingSwitch } from '../llm/types.ts';

export const DEEPSEEK_BASE_URL = 'https://api.deepseek.com/beta';
const DEEPSEEK_HOST = /^https?:\/\/api\.deepseek\.com(\/|$)/i;

/** This vendor turns thinking on and off, where others take an effort level. */
export function _deepSeekNativeThinking(entry: LlmEntry, model: string): ThinkingSwitch | null {
  if (!model.startsWith('deepseek/')) return null;
  if (typeof entry.thinkingEnabled === 'boolean') {
    return { type: entry.thinkingEnabled ? 'enabled' : 'disabled' };
  }
  return fromEffort(entry);
}

/** The same for the vendor's OpenAI-compatible address. */
export function _deepSeekOpenAIThinking(entry: LlmEntry, model: string): ThinkingSwitch | null {
  return model.startsWith('openai/') && DEEPSEEK_HOST.test(entry.baseUrl ?? '') ? fromEffort(entry) : null;
}

function fromEffort({ reasoningEffort }: LlmEntry): ThinkingSwitch | null {
  return reasoningEffort ? { type: reasoningEffort === 'none' ? 'disabled' : 'enabled' } : null;
}
