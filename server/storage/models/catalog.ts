import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DATA_DIR, SERVER_DIR } from '../../config.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { ModelCatalog, ModelRegistry, VendorPreset } from '../../shared/records/models.ts';
import { replaceFile } from '../jsonFile.ts';
import { loadBundledRegistry } from './bundledRegistry.ts';

const CACHE_FILE = join(DATA_DIR, 'cache', 'model-catalog.json');
const PRESETS_FILE = join(SERVER_DIR, 'data', 'model-presets.json');
const MIN_MODELS = 50;

let current: ModelCatalog | null = null;

/** What is known about models now: fetched, kept from the last time, or as it came with the gateway. */
export function currentCatalog(): ModelCatalog {
  current ??= readCache() ?? makeCatalog(loadBundledRegistry() ?? {}, 'bundled', null);
  return current;
}

export function getCurrentRegistry(): ModelRegistry {
  return currentCatalog().registry;
}

/** Replaces the registry by one that was just fetched, here and for the next start. */
export function keepRegistry(registry: ModelRegistry): void {
  current = makeCatalog(registry, 'remote', new Date().toISOString());
  writeCache(current);
}

/** A short answer or one of another shape is no registry, whatever its status said. */
export function validateRegistry(value: unknown): ModelRegistry {
  if (!isRecord(value) || Object.keys(value).length < MIN_MODELS) throw new Error('invalid model registry');
  if (!Object.values(value).every(isRecord)) throw new Error('invalid model registry entry');
  return value as ModelRegistry;
}

function makeCatalog(
  registry: ModelRegistry,
  source: ModelCatalog['sources']['registry'],
  updatedAt: string | null,
): ModelCatalog {
  const presets: VendorPreset[] = JSON.parse(readFileSync(PRESETS_FILE, 'utf8'));
  return { registry, presets, sources: { registry: source, presets: 'bundled' }, updatedAt };
}

function readCache(): ModelCatalog | null {
  try {
    const { registry, updatedAt } = JSON.parse(readFileSync(CACHE_FILE, 'utf8'));
    return makeCatalog(validateRegistry(registry), 'cache', updatedAt ?? null);
  } catch {
    return null;
  }
}

function writeCache({ registry, updatedAt }: ModelCatalog): void {
  try {
    mkdirSync(dirname(CACHE_FILE), { recursive: true });
    replaceFile(CACHE_FILE, JSON.stringify({ updatedAt, registry }));
  } catch (error) {
    console.warn('[ModelCatalog] 缓存写入失败:', (error as Error).message);
  }
}
