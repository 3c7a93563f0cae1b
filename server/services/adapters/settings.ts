import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import type { AdapterEntry } from '../../shared/records/config.ts';
import { loadConfig, saveConfig } from '../../storage/settings/index.ts';
import { activeAdapters } from './activeAdapters.ts';
import { createAdapter } from './frameworks/index.ts';
import { adapterConfigs, dropAdapter, setAdapterConfigs } from './wiring.ts';

/** Stands for every stored token in what leaves the backend; sent back, it means "as it was". */
const TOKEN_MASK = '********';

export function maskedAdapters(entries: AdapterEntry[]): AdapterEntry[] {
  return entries.map(entry => (entry.token ? { ...entry, token: TOKEN_MASK } : entry));
}

/**
 * Replaces the whole list. New entries are connected by the user; those that are gone are disconnected. An empty list
 * leaves the built-in runtime, without which no agent answers.
 */
export async function saveAdapters(list: AdapterEntry[]): Promise<void> {
  const config = loadConfig();
  const before = config.adapters;
  const entries = list.length > 0 ? list : before.filter(({ type }) => type === 'crewai');
  config.adapters = entries.map(entry => {
    if (entry.token && entry.token !== TOKEN_MASK) return entry;
    const stored = before.find(({ name }) => name === entry.name)?.token;
    if (stored) return { ...entry, token: stored };
    return entry.token ? { ...entry, token: '' } : entry;
  });
  saveConfig(config);
  setAdapterConfigs(config.adapters);
  console.log(`[Config] Saved and updated ${entries.length} adapter(s) in memory`);

  for (const { name } of before) {
    if (entries.some(entry => entry.name === name)) continue;
    console.log(`[Config] Adapter ${name} deleted, disconnecting...`);
    await dropAdapter(name);
  }
  broadcast('adapter_updated', { adapters: maskedAdapters(config.adapters) });
}

/** Asks the running built-in runtime how it is, or tries out a new one. */
export async function testAdapter(type: string): Promise<{ success: boolean; message: string }> {
  const running = [...activeAdapters.values()].find(adapter => adapter.type === 'crewai');
  if (running) {
    const success = await running.healthCheck().catch(() => false);
    console.log(`[Adapter Test] Reusing active CrewAI adapter, healthy=${success}`);
    return { success, message: t(success ? 'api.config.crewaiOk' : 'api.config.crewaiHealthFailed') };
  }
  const adapter = await createAdapter(type, { name: 'test' });
  await adapter.connect();
  const success = await adapter.healthCheck();
  await adapter.disconnect();
  return { success, message: t(success ? 'api.config.connectOk' : 'api.config.connectHealthFailed') };
}

/** Forgets what the other side issued for this device, so that the next connect pairs anew. */
export async function resetCredentials(type: string): Promise<void> {
  console.log(`[Config] Resetting credentials for adapter: ${type}`);
  for (const { name, type: own } of [...adapterConfigs.values()]) {
    if (own !== type && name !== type) continue;
    await dropAdapter(name);
    console.log(`[Config] Removed active adapter: ${name}`);
    if (own !== 'openclaw') continue;
    const { CredentialManager } = await import('./frameworks/openclaw/credentials.ts');
    new CredentialManager(name).clearAllCredentials();
  }
}
