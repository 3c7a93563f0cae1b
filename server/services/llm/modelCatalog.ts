import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DATA_DIR, MODEL_REGISTRY_URL, SERVER_DIR } from '../../config.ts';
import { loadBundledRegistry } from '../../runtime/llmProxy/registry.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { ModelCatalog, ModelRegistry, VendorPreset } from '../../shared/records/models.ts';
import { replaceFile } from '../../storage/jsonFile.ts';

const CACHE_FILE = join(DATA_DIR, 'cache', 'model-catalog.json');
const PRESETS_FILE = join(SERVER_DIR, 'data', 'model-presets.json');

const FRESH_FOR_MS = 6 * 60 * 60 * 1000;
const RETRY_AFTER_MS = 5 * 60 * 1000;
const FETCH_TIMEOUT_MS = 5000;
const MAX_REGISTRY_BYTES = 8 * 1024 * 1024;
const TOO_LARGE = 'model catalog too large';
const MIN_MODELS = 50;

let current: ModelCatalog | null = null;
let refreshing: Promise<ModelCatalog> | null = null;
let lastAttempt = Number.NEGATIVE_INFINITY;
let lastSuccess = Number.NEGATIVE_INFINITY;

/** The catalogue, fetched anew when that is due; a failure leaves the one there was. */
export async function getModelCatalog(): Promise<ModelCatalog> {
  const now = performance.now();
  const isDue = now - lastSuccess >= FRESH_FOR_MS && now - lastAttempt >= RETRY_AFTER_MS;
  if (!refreshing && isDue && MODEL_REGISTRY_URL) {
    lastAttempt = now;
    refreshing = refresh().finally(() => {
      refreshing = null;
    });
  }
  return refreshing ?? currentCatalog();
}

/** The catalogue as it is now, without the network. */
export function currentCatalog(): ModelCatalog {
  current ??= readCache() ?? makeCatalog(loadBundledRegistry() ?? {}, 'bundled', null);
  return current;
}

export function getCurrentRegistry(): ModelRegistry {
  return currentCatalog().registry;
}

/** A short answer or one of another shape is no registry, whatever its status said. */
export function validateRegistry(value: unknown): ModelRegistry {
  if (!isRecord(value) || Object.keys(value).length < MIN_MODELS) throw new Error('invalid model registry');
  if (!Object.values(value).every(isRecord)) throw new Error('invalid model registry entry');
  return value as ModelRegistry;
}

async function refresh(): Promise<ModelCatalog> {
  try {
    const registry = validateRegistry(JSON.parse(await download(MODEL_REGISTRY_URL)));
    current = makeCatalog(registry, 'remote', new Date().toISOString());
    lastSuccess = performance.now();
    writeCache(current);
  } catch (error) {
    console.warn(`[ModelCatalog] 远程目录不可用，保留现有目录：${(error as Error).message}`);
  }
  return currentCatalog();
}

async function download(url: string): Promise<string> {
  const response = await fetch(url, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.timeout(FETCH_TIMEOUT_MS),
  });
  const refusal = refuse(response);
  if (refusal) {
    await response.body?.cancel();
    throw new Error(refusal);
  }
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of response.body ?? []) {
    bytes += piece.length;
    if (bytes > MAX_REGISTRY_BYTES) throw new Error(TOO_LARGE);
    pieces.push(piece);
  }
  if (bytes === 0) throw new Error('empty model catalog');
  return Buffer.concat(pieces).toString('utf8');
}

function refuse(response: Response): string | null {
  if (!response.ok) return `model catalog HTTP ${response.status}`;
  return Number(response.headers.get('content-length')) > MAX_REGISTRY_BYTES ? TOO_LARGE : null;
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
