import type { LlmEntry } from '../../shared/records/models.ts';
import { DEEPSEEK_BASE_URL } from './deepSeekThinking.ts';

/** Provider prefix, slash and name: by it alone the gateway chooses the vendor and its protocol. */
export function modelString({ model = '', provider }: LlmEntry): string {
  return model.includes('/') ? model : `${provider || 'openai'}/${model}`;
}

/** The address of an entry; empty stands for the provider's usual one, which the gateway knows. */
export function entryBaseUrl(entry: LlmEntry): string {
  return entry.baseUrl || (modelString(entry).startsWith('deepseek/') ? DEEPSEEK_BASE_URL : '');
}
