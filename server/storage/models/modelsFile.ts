import { join } from 'node:path';
import { CONFIG_DIR } from '../../config.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { LlmEntry, ModelsConfig } from '../../shared/records/models.ts';
import { MASK } from '../../shared/rules/mask.ts';
import { readJsonFile, writeJsonFile } from '../jsonFile.ts';

/** The model gateway restarts when this file changes: it is written only when the model list changes. */
export const MODELS_FILE = join(CONFIG_DIR, 'models.json');

/** The meaning that `provider` has had since this version of the file. */
export const FORMAT_VERSION = 2;

/** The model list as it is stored now; a missing or damaged file reads as empty. */
export function loadModels(): ModelsConfig {
  const config = readJsonFile<ModelsConfig>(MODELS_FILE, () => ({}));
  // The file may have been edited by hand.
  if (config.llms) config.llms = Array.isArray(config.llms) ? config.llms.filter(isRecord) : [];
  return config;
}

export function saveModels(config: ModelsConfig): void {
  writeJsonFile(MODELS_FILE, mapEntries(config, withoutTestState), { ownerOnly: true });
}

/** A copy without keys, for the API. */
export function maskModels(config: ModelsConfig): ModelsConfig {
  return mapEntries(config, entry => (entry.apiKey ? { ...entry, apiKey: MASK } : { ...entry }));
}

/** A copy in which every entry, and the mirror of the active one, is what `change` makes of it. */
export function mapEntries(
  config: ModelsConfig,
  change: <T extends Partial<LlmEntry>>(entry: T) => T,
): ModelsConfig {
  return {
    ...config,
    ...(config.llms && { llms: config.llms.map(entry => change(entry)) }),
    ...(config.llm && { llm: change(config.llm) }),
  };
}

function withoutTestState<T extends Partial<LlmEntry>>(entry: T): T {
  const { lastTestFailed: _, ...stored } = entry;
  return stored as T;
}
