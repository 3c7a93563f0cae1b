import { join } from 'node:path';
import { CONFIG_DIR } from '../../config.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { AdapterEntry, AppConfig } from '../../shared/records/config.ts';
import { readJsonFile, writeJsonFile } from '../jsonFile.ts';

const CONFIG_FILE = join(CONFIG_DIR, 'app.json');

const BUILT_IN_ADAPTER: AdapterEntry = {
  id: 'crewai',
  type: 'crewai',
  name: 'CrewAI',
  enabled: true,
  port: 8123,
};

/** The settings as they are stored now, with the defaults filled in. */
export function loadConfig(): AppConfig {
  const stored = readJsonFile<Partial<AppConfig>>(CONFIG_FILE, () => ({ adapters: [], theme: 'light' }));
  const config: AppConfig = {
    ...stored,
    adapters: Array.isArray(stored.adapters) ? stored.adapters.filter(isRecord) : [],
    features: { lightApp: false, businessMap: false, ...(isRecord(stored.features) && stored.features) },
    accentColor: stored.accentColor || 'indigo',
    locale: stored.locale || 'system',
  };
  if (!config.adapters.some(adapter => adapter.type === 'crewai')) {
    config.adapters.push({ ...BUILT_IN_ADAPTER });
    try {
      saveConfig(config);
    } catch (error) {
      // A full disk keeps nobody from reading the settings.
      console.warn('[Config] The settings could not be completed on disk:', (error as Error).message);
    }
  }
  return config;
}

/** Whether the user has switched on an area of the menu, such as the business twin. */
export function isFeatureOn(name: string): boolean {
  return loadConfig().features[name] === true;
}

/** Replaces the whole settings file; callers read, change and write in one go. */
export function saveConfig(config: AppConfig): void {
  writeJsonFile(CONFIG_FILE, config, { ownerOnly: true });
}

/** Changes some settings and keeps all others as they are now, whoever has changed them. */
export function changeConfig(change: Partial<AppConfig>): AppConfig {
  const config = { ...loadConfig(), ...change };
  saveConfig(config);
  return config;
}

export function loadCompanyServerConfig(): AppConfig['companyServer'] | null {
  return loadConfig().companyServer ?? null;
}
