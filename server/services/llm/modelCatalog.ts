/*
 * Keeps the model catalogue up to date from a remote registry, on demand and not by a timer. A
 * call that finds a fetch due starts it, and calls made meanwhile wait for the same promise. What
 * arrives is stored only after it has been parsed and validated; then as after a failure the
 * answer is the catalogue that storage holds.
 */
import { MODEL_REGISTRY_URL } from '../../config.ts';
import { fetchOutside, readBytes, retell } from '../../shared/outside/index.ts';
import type { ModelCatalog } from '../../shared/records/models.ts';
import { currentCatalog, keepRegistry, validateRegistry } from '../../storage/models/index.ts';

const FRESH_FOR_MS = 6 * 60 * 60 * 1000;
const RETRY_AFTER_MS = 5 * 60 * 1000;
const FETCH_TIMEOUT_MS = 5000;
const MAX_REGISTRY_BYTES = 8 * 1024 * 1024;

let refreshing: Promise<ModelCatalog> | null = null;
/**
 * Minus infinity makes the first call of a process due at once.
 */
let lastAttempt = Number.NEGATIVE_INFINITY;
let lastSuccess = Number.NEGATIVE_INFINITY;

/** The catalogue, fetched anew when that is due; a failure leaves the one there was. */
export async function getModelCatalog(): Promise<ModelCatalog> {
  const now = performance.now();
  // After a success the next fetch is due in six hours. A failure leaves lastSuccess as it was, so
  // then the five minutes since the last attempt decide.
  const isDue = now - lastSuccess >= FRESH_FOR_MS && now - lastAttempt >= RETRY_AFTER_MS;
  if (!refreshing && isDue && MODEL_REGISTRY_URL) {
    lastAttempt = now;
    refreshing = refresh().finally(() => {
      refreshing = null;
    });
  }
  return refreshing ?? currentCatalog();
}

async function refresh(): Promise<ModelCatalog> {
  try {
    // A throw at any of these steps skips both the storing and the time of success.
    keepRegistry(validateRegistry(JSON.parse(await download(MODEL_REGISTRY_URL))));
    lastSuccess = performance.now();
  } catch (error) {
    console.warn(`[ModelCatalog] 远程目录不可用，保留现有目录：${(error as Error).message}`);
  }
  return currentCatalog();
}

async function download(url: string): Promise<string> {
  const response = await fetchOutside(url, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.timeout(FETCH_TIMEOUT_MS),
  });
  if (!response.ok) {
    // An unread body would hold on to its connection.
    await response.body?.cancel();
    throw new Error(`model catalog HTTP ${response.status}`);
  }
  const bytes = await readBytes(response, MAX_REGISTRY_BYTES).catch(error =>
    retell(error, { TOO_LARGE: 'model catalog too large' }),
  );
  if (bytes.length === 0) throw new Error('empty model catalog');
  return bytes.toString();
}
