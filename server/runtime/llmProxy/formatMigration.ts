import type { LlmEntry } from '../../shared/records/models.ts';
import { isDamagedJsonFile } from '../../storage/jsonFile.ts';
import { FORMAT_VERSION, loadModels, MODELS_FILE, saveModels } from '../../storage/models/index.ts';
import { _registryProvider } from './registry.ts';

const GOOGLE_HOST = /^https?:\/\/generativelanguage\.googleapis\.com(\/|$)/i;
const GOOGLE_BASE_URL = 'https://generativelanguage.googleapis.com/v1beta';

/**
 * Brings the model list to the format in which `provider` is the gateway's provider prefix, once; answers
 * whether it did. Each model keeps the road on which it has run so far.
 */
export function migrateLlmFormats(): boolean {
  // What can't be read now may be mended by hand; written, it would end as an empty list.
  if (isDamagedJsonFile(MODELS_FILE)) return false;
  const config = loadModels();
  if ((config.formatVersion ?? 0) >= FORMAT_VERSION) return false;

  const llms = config.llms?.map(migrateEntry);
  const active = llms?.find(entry => entry.id === config.activeLlmId);
  saveModels({
    ...config,
    ...(llms && { llms }),
    ...(active && { llm: { ...active } }),
    formatVersion: FORMAT_VERSION,
  });
  console.log(
    `[litellm-proxy] 模型配置格式迁移完成（${llms?.length ?? 0} 条，formatVersion=${FORMAT_VERSION}）`,
  );
  return true;
}

export function migrateEntry(entry: LlmEntry): LlmEntry {
  const { model, baseUrl, provider } = entry;
  if (typeof model !== 'string' || !model.trim()) return entry;
  if (GOOGLE_HOST.test(baseUrl ?? '')) {
    // The vendor's thinking models fail on its OpenAI-compatible road when tools are called over several turns.
    // A prefix for that road would go on choosing it.
    return { ...entry, model: model.replace(/^openai\//, ''), provider: 'gemini', baseUrl: GOOGLE_BASE_URL };
  }
  if (model.includes('/')) return entry;
  // Behind an address of their own, all but these two were spoken to as `openai`, whatever was chosen.
  if (baseUrl && provider && !['openai', 'anthropic'].includes(provider)) {
    return { ...entry, provider: 'openai' };
  }
  return provider ? entry : { ...entry, provider: _registryProvider(model) ?? 'openai' };
}
