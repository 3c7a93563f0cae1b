/*
 * Writes the gateway's configuration as text: a block for each model that has a key, followed by
 * the master key and the settings for all. The lines of a block are put together from the entry,
 * its resolved key and the way in which its vendor takes thinking settings. Free text goes through
 * one quoting function, since a stray quote mark or line break could damage the models beside it.
 */
import type { LlmEntry } from '../../shared/records/models.ts';
import { _deepSeekNativeThinking, _deepSeekOpenAIThinking } from './deepSeekThinking.ts';
import { entryBaseUrl, modelString } from './modelString.ts';
import { vendorKey } from './officialModels.ts';

/** The gateway's configuration file: YAML in which every value is also valid JSON. */
export function gatewayConfig(entries: LlmEntry[], masterKey: string): string {
  return [
    'model_list:',
    ...entries.flatMap(entry => {
      // Null leaves the model out; an empty key is still written.
      const key = vendorKey(entry);
      return key === null ? [] : entryLines(entry, key);
    }),
    'general_settings:',
    `  master_key: ${quote(masterKey)}`,
    'litellm_settings:',
    '  drop_params: true',
    '',
  ].join('\n');
}

function entryLines(entry: LlmEntry, key: string): string[] {
  const baseUrl = entryBaseUrl(entry);
  const headers = Object.entries(entry.defaultHeaders ?? {});
  return [
    `  - model_name: ${quote(entry.id)}`,
    '    litellm_params:',
    `      model: ${quote(modelString(entry))}`,
    `      api_key: ${quote(key)}`,
    ...(baseUrl ? [`      api_base: ${quote(baseUrl)}`] : []),
    ...reasoningLines(entry),
    ...(headers.length > 0 ? ['      extra_headers:'] : []),
    ...headers.map(([name, value]) => `        ${quote(name)}: ${quote(value)}`),
  ];
}

function reasoningLines(entry: LlmEntry): string[] {
  // The first form that applies is the only one written. For example, deepseek/chat with the
  // effort "none" gets a thinking switch of type "disabled" and no reasoning_effort line.
  const model = modelString(entry);
  const nativeSwitch = _deepSeekNativeThinking(entry, model);
  if (nativeSwitch) return [`      thinking: ${JSON.stringify(nativeSwitch)}`];
  const compatibleSwitch = _deepSeekOpenAIThinking(entry, model);
  if (compatibleSwitch) {
    return ['      extra_body:', `        thinking: ${JSON.stringify(compatibleSwitch)}`];
  }
  if (!entry.reasoningEffort) return [];
  return [
    `      reasoning_effort: ${quote(entry.reasoningEffort)}`,
    // The generic road drops the parameter otherwise.
    ...(model.startsWith('openai/') ? ['      allowed_openai_params: ["reasoning_effort"]'] : []),
  ];
}

/** Characters that YAML takes for line breaks or refuses, beyond those that JSON escapes. */
const YAML_SPECIAL = /[\u007f-\u009f\u2028\u2029\ufeff\ufffe\uffff]/g;

function quote(value: unknown): string {
  const escaped = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;
  // Escaping comes after JSON.stringify, which would otherwise double the new backslashes. Null
  // and undefined become an empty string.
  return JSON.stringify(String(value ?? '')).replace(YAML_SPECIAL, escaped);
}
