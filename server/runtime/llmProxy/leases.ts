import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { LITELLM_PROXY_KEY, LITELLM_PROXY_URL } from '../../config.ts';
import type { GatewayStatus } from '../../shared/records/health.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import { CHANNEL_FILE, loadModels, MODELS_FILE } from '../../storage/models/index.ts';
import { removeConfigFile, startGatewayProcess } from './gatewayProcess.ts';
import { type OfficialContexts, officialContexts } from './officialModels.ts';

/** One that dies as soon as it runs must not be started without end at full speed. */
const RESTART_PAUSE_MS = 500;

/** One running gateway; callers hold the same record as their lease on it. */
export interface GatewayLease {
  baseUrl: string;
  apiKey: string;
  /** Absent when the gateway runs outside the backend. */
  modelCount?: number;
  /** The official models with their prices as they were when the gateway started. */
  officialContexts: OfficialContexts;
  /** The number of holds. */
  inflight: number;
  /** Replaced by a newer gateway, it serves those who still hold it. */
  retired: boolean;
  stop: () => void;
}

let current: GatewayLease | null = null;
/** The state of the files that the current gateway was started from. */
let servedFiles = '';
let starting: Promise<void> | null = null;
const retiring = new Set<GatewayLease>();

/** A hold on a gateway that knows the models as they are stored now; give it back with `releaseProxy`. */
export async function ensureProxy(): Promise<GatewayLease> {
  while (true) {
    if (current && servedFiles === stateOfFiles()) {
      current.inflight++;
      return current;
    }
    if (current) {
      console.log('[litellm-proxy] 配置已变更，旧 proxy 将在在途会话结束后退出');
      retireCurrent();
    }
    // The files may change while a gateway starts: then the next round starts another.
    starting ??= startTwice().finally(() => {
      starting = null;
    });
    await starting;
  }
}

/** One more hold for somebody who works on after the holder has let go. */
export function retainProxy<T extends GatewayLease | null>(lease: T): T {
  if (lease) lease.inflight++;
  return lease;
}

export function releaseProxy(lease: GatewayLease | null | undefined): void {
  if (!lease || lease.inflight === 0) return;
  lease.inflight--;
  if (lease.retired && lease.inflight === 0) {
    retiring.delete(lease);
    lease.stop();
  }
}

/** What was written for the last gateway holds the keys of all its models, also of those deleted since. */
export function forgetWrittenKeys(): void {
  // One that is starting may still have to read them; its successor's replace them.
  if (!starting) removeConfigFile();
}

export function getProxyStatus(): GatewayStatus {
  return {
    status: current ? 'up' : 'standby',
    port: current
      ? Number.parseInt(current.baseUrl.slice(current.baseUrl.lastIndexOf(':') + 1), 10) || null
      : null,
    modelCount: current?.modelCount ?? null,
    inflight: current?.inflight ?? 0,
    retiring: retiring.size,
  };
}

/** A slow cold start, or a port taken in the meantime, is as a rule over at the second try. */
async function startTwice(): Promise<void> {
  try {
    await start();
  } catch (error) {
    const [reason] = (error as Error).message.split('\n');
    console.warn(`[litellm-proxy] 启动失败（${reason}），重试一次`);
    await start();
  }
}

async function start(): Promise<void> {
  const files = stateOfFiles();
  const entries = loadModels().llms ?? [];
  const served = { officialContexts: officialContexts(entries), inflight: 0, retired: false };
  current = LITELLM_PROXY_URL
    ? { ...served, baseUrl: LITELLM_PROXY_URL.replace(/\/$/, ''), apiKey: LITELLM_PROXY_KEY, stop: () => {} }
    : await startOwnGateway(entries, served);
  servedFiles = files;
}

async function startOwnGateway(
  entries: LlmEntry[],
  served: Pick<GatewayLease, 'officialContexts' | 'inflight' | 'retired'>,
): Promise<GatewayLease> {
  const { ended, ...gateway } = await startGatewayProcess(entries);
  console.log(`[litellm-proxy] 就绪: ${gateway.baseUrl}（${entries.length} 个模型映射）`);
  const lease = { ...served, ...gateway, modelCount: entries.length };
  ended.then(() => noteEnd(lease, entries));
  return lease;
}

/** A gateway has died. Who still holds it goes on calling its address, where a successor soon answers. */
function noteEnd(lease: GatewayLease, entries: LlmEntry[]): void {
  retiring.delete(lease);
  // The end of an older gateway says nothing about a newer one.
  if (current !== lease) return;
  current = null;
  if (lease.inflight === 0) return;
  starting ??= restart(lease, entries)
    .catch(error =>
      console.warn('[litellm-proxy] The restart failed:', (error as Error).message.split('\n')[0]),
    )
    .finally(() => {
      starting = null;
    });
}

async function restart(lease: GatewayLease, entries: LlmEntry[]): Promise<void> {
  await sleep(RESTART_PAUSE_MS);
  const { ended, stop } = await startGatewayProcess(entries, lease);
  lease.stop = stop;
  current = lease;
  ended.then(() => noteEnd(lease, entries));
}

function retireCurrent(): void {
  const lease = current;
  current = null;
  if (!lease) return;
  lease.retired = true;
  if (lease.inflight > 0) retiring.add(lease);
  else lease.stop();
}

/**
 * Tells apart the states of the model list and of the official keys. Two saves may share one tick of the file
 * system's clock, but not the file's number.
 */
function stateOfFiles(): string {
  return [MODELS_FILE, CHANNEL_FILE]
    .map(file => {
      const stats = statSync(file, { throwIfNoEntry: false });
      return stats ? `${stats.mtimeMs}:${stats.ino}:${stats.size}` : '0';
    })
    .join();
}
