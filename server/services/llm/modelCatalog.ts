import { MODEL_REGISTRY_URL } from '../../config.ts';
import type { ModelCatalog } from '../../shared/records/models.ts';
import { currentCatalog, keepRegistry, validateRegistry } from '../../storage/models/index.ts';

const FRESH_FOR_MS = 6 * 60 * 60 * 1000;
const RETRY_AFTER_MS = 5 * 60 * 1000;
const FETCH_TIMEOUT_MS = 5000;
const MAX_REGISTRY_BYTES = 8 * 1024 * 1024;
const TOO_LARGE = 'model catalog too large';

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

async function refresh(): Promise<ModelCatalog> {
  try {
    keepRegistry(validateRegistry(JSON.parse(await download(MODEL_REGISTRY_URL))));
    lastSuccess = performance.now();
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
