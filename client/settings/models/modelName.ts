import type { LlmEntry } from '../../../server/shared/records/models.ts';

/** Formats beside those of OpenAI and Anthropic; they are called the same in each language. */
export const OTHER_FORMATS: Record<string, string> = {
  gemini: 'Gemini',
  ollama: 'Ollama',
  mistral: 'Mistral',
  groq: 'Groq',
  openrouter: 'OpenRouter',
  deepseek: 'DeepSeek',
  moonshot: 'Moonshot',
};

type Entry = Pick<LlmEntry, 'model' | 'provider' | 'baseUrl'>;

const prefixOf = ({ provider = '' }: Entry) =>
  provider === 'anthropic' || Object.hasOwn(OTHER_FORMATS, provider) ? `${provider}/` : 'openai/';

/**
 * Model names are stored behind the prefix that chooses the format, also those which hold a slash of their own. This
 * is the name as the user typed it for an address of their own, and as it is sent there.
 */
export function shownName(entry: Entry): string {
  const { model, baseUrl } = entry;
  const name = model.startsWith(prefixOf(entry)) ? model.slice(prefixOf(entry).length) : model;
  return baseUrl?.trim() && name.includes('/') ? name : model;
}

/** How a name is stored that the user has typed. One from the catalogue has its prefix already. */
export function storedName(entry: Entry): string {
  const name = entry.model.trim();
  return entry.baseUrl?.trim() && name.includes('/') ? prefixOf(entry) + name : name;
}
