/*
 * Joins the model list and the runtime settings, which are stored apart, into one object for
 * clients, and takes changes to it apart again. Keys go out masked, so a mask that comes back
 * stands for the stored key and must not be saved in its place.
 */
import { broadcast } from '../../events/sse.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { ModelsConfig } from '../../shared/records/models.ts';
import type { RuntimeConfig, SearchSource, WebSearchSettings } from '../../shared/records/runtime.ts';
import { MASK } from '../../shared/rules/mask.ts';
import { applyTestState, loadModels, maskModels } from '../../storage/models/index.ts';
import { listOf, loadRuntime, maskRuntime, saveRuntime } from '../../storage/settings/index.ts';
import { applyModelsUpdate } from '../llm/index.ts';

const SECTIONS = ['resources', 'scriptExecution', 'webSearch'] as const;

/** The model list and the runtime settings as one object, without keys. */
export function getConfig(): RuntimeConfig & ModelsConfig {
  return { ...maskRuntime(loadRuntime()), ...applyTestState(maskModels(loadModels())) };
}

/** Stores the given parts and leaves the others, and the files they lie in, as they are. */
export function updateConfig(update: Record<string, unknown>): RuntimeConfig & ModelsConfig {
  // Runs first: if it throws, the runtime settings haven't been touched yet.
  applyModelsUpdate(update);
  // Other names in the update don't reach the runtime settings, and null leaves a section as it
  // is.
  const sections = SECTIONS.filter(name => typeof update[name] === 'object' && update[name] !== null);
  if (sections.length > 0) {
    const config = loadRuntime();
    const merged = sections.map(name => [name, mergeSection(config[name] ?? {}, update[name] as object)]);
    saveRuntime({ ...config, ...Object.fromEntries(merged) });
  }
  const given = Object.keys(update).filter(name => update[name] !== undefined && update[name] !== null);
  console.log(`[Config] 更新全局配置: ${given.join(', ') || '（空）'}`);
  broadcast('config_updated', {});
  return getConfig();
}

function mergeSection(stored: WebSearchSettings, update: WebSearchSettings): WebSearchSettings {
  const merged = { ...stored, ...update };
  if (update.apiKey === MASK) merged.apiKey = stored.apiKey;
  // The given list replaces the stored one, so a source that it leaves out is gone; entries that
  // are no records are dropped.
  if (Array.isArray(update.sources)) {
    merged.sources = update.sources.filter(isRecord).map(source => withStoredKeys(source, stored.sources));
  }
  return merged;
}

/** A source that comes back with a mask keeps the key stored for its id. */
function withStoredKeys(source: SearchSource, stored: SearchSource[] | undefined): SearchSource {
  const twin = listOf(stored).find(({ id }) => id === source.id);
  const merged = { ...source };
  // A mask without a stored source of that id becomes an empty key, so the mask itself is never
  // stored.
  if (source.apiKey === MASK) merged.apiKey = twin?.apiKey ?? '';
  if (source.authValue === MASK) merged.authValue = twin?.authValue ?? '';
  return merged;
}
