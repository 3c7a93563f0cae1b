import { broadcast } from '../../events/sse.ts';
import { logComponent, systemState } from '../../lifecycle/systemState.ts';
import type { AdapterEntry } from '../../shared/records/config.ts';
import { loadConfig } from '../../storage/settings/index.ts';
import { activeAdapters } from './activeAdapters.ts';
import { type AgentAdapter, createAdapter, isAdapterEnabled } from './frameworks/index.ts';
import { relayPushedMessage } from './pushedMessages.ts';

/** The adapter entries of the settings file, by name. */
export const adapterConfigs = new Map<string, AdapterEntry>();

const initialising = new Map<string, Promise<void>>();
/** The adapter of each name, also one that has not connected yet: it may still be trying. */
const adapters = new Map<string, AgentAdapter>();

export function updateAdapterConfigs(): void {
  setAdapterConfigs(loadConfig().adapters);
  console.log(`[Config] Updated adapterConfigs, loaded ${adapterConfigs.size} config(s)`);
}

export function setAdapterConfigs(entries: AdapterEntry[]): void {
  adapterConfigs.clear();
  for (const entry of entries) adapterConfigs.set(entry.name, entry);
}

/** Connects the enabled adapters one after another; one that fails doesn't keep the others away. */
export async function initAdapters(): Promise<void> {
  updateAdapterConfigs();
  for (const config of [...adapterConfigs.values()]) {
    if (config.enabled !== true || !isAdapterEnabled(config.type)) continue;
    try {
      await initSingleAdapter(config);
    } catch (error) {
      console.error(`[Adapter] Failed to initialize ${config.name}:`, (error as Error).message);
    }
  }
}

/** Connects one adapter; calls for a name that is already being connected share one outcome. */
function initSingleAdapter(config: AdapterEntry): Promise<void> {
  const { name } = config;
  const pending = initialising.get(name);
  if (pending) {
    console.log(`[Adapter] ${name} is already being initialized, waiting for it`);
    return pending;
  }
  const attempt = createOrReconnect(config).finally(() => initialising.delete(name));
  initialising.set(name, attempt);
  return attempt;
}

async function createOrReconnect(config: AdapterEntry): Promise<void> {
  const { name, type, token, port } = config;
  try {
    const existing = adapters.get(name);
    if (await existing?.healthCheck().catch(() => false)) return;
    // The settings may have changed since it was created.
    if (existing) await disconnect(name, existing);
    const adapter = await createAdapter(type, { name, url: socketUrl(config), token, port });
    adapters.set(name, adapter);
    follow(name, adapter);
    await adapter.connect();
  } catch (error) {
    console.error(`[Adapter] ${name}: ${(error as Error).message}`);
    throw error;
  }
}

/** Outside frameworks are reached over a WebSocket, while users often enter the address of its page. */
function socketUrl({ name, url }: AdapterEntry): string | undefined {
  const rewritten = url?.replace(/^http(s?):\/\//, 'ws$1://');
  if (rewritten !== url) console.log(`[Adapter] ${name}: using ${rewritten} for ${url}`);
  return rewritten;
}

function follow(name: string, adapter: AgentAdapter): void {
  // The built-in runtime reports its turns through the progress intake instead.
  if (adapter.type !== 'crewai') adapter.on('message', relayPushedMessage);
  adapter.on('connected', () => {
    console.log(`[Adapter] Connected: ${name}`);
    activeAdapters.set(name, adapter);
    announceConnection(name, true);
    if (isBuiltInRuntime(name)) {
      Object.assign(systemState.crewai, { status: 'up', since: new Date().toISOString() });
      logComponent('crewai', 'info', 'CrewAI connected on port none');
    }
  });
  adapter.on('disconnected', () => {
    announceConnection(name, false);
    if (isBuiltInRuntime(name)) {
      systemState.crewai.status = 'down';
      logComponent('crewai', 'warn', 'CrewAI disconnected');
    }
  });
  adapter.on('pairing_required', report => {
    console.log(`[Adapter] ${name} asks to approve the device ${report.deviceId}`);
    broadcast('adapter_pairing_required', { ...report, name });
  });
  adapter.on('pairing_complete', ({ deviceId }) => {
    // The report also carries the token that was issued for the device: it goes nowhere.
    console.log(`[Adapter] ${name} approved the device ${deviceId}`);
    broadcast('adapter_pairing_complete', { name, deviceId });
  });
  adapter.on('error', error => console.error(`[Adapter] ${name} error:`, error));
}

export async function connectAdapterManual(name: string) {
  if (!adapterConfigs.has(name)) updateAdapterConfigs();
  const config = adapterConfigs.get(name);
  if (!config) throw new Error(`Adapter config not found: ${name}`);
  console.log(`[Adapter] Connecting ${name} on request`);
  await initSingleAdapter(config);
  return { success: true, message: 'Connected' };
}

export async function disconnectAdapterManual(name: string) {
  const adapter = adapters.get(name);
  if (!adapter) return { success: true, message: 'Not connected' };
  const config = adapterConfigs.get(name);
  if (config) config.enabled = false;
  await adapter.disconnect();
  announceConnection(name, false);
  return { success: true, message: 'Disconnected' };
}

/** Ends the adapter of a name; the next connect creates another. */
export async function dropAdapter(name: string): Promise<void> {
  const adapter = adapters.get(name);
  if (adapter) await disconnect(name, adapter);
  adapters.delete(name);
  activeAdapters.delete(name);
}

async function disconnect(name: string, adapter: AgentAdapter): Promise<void> {
  await adapter
    .disconnect()
    .catch(error => console.warn(`[Adapter] ${name} did not disconnect:`, error.message));
}

/** Part of the backend's end. */
export async function disconnectBuiltInRuntime(): Promise<void> {
  const adapter = [...activeAdapters.values()].find(({ name }) => isBuiltInRuntime(name));
  await adapter?.disconnect();
  console.log('[Shutdown] CrewAI service stopped');
}

function announceConnection(name: string, connected: boolean): void {
  broadcast(connected ? 'adapter_connected' : 'adapter_disconnected', { name });
  broadcast('adapter_updated', { name, connected });
}

function isBuiltInRuntime(name: string): boolean {
  return name === 'crewai' || name === 'CrewAI';
}
