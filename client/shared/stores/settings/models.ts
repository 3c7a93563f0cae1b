import { ref } from 'vue';
import type { AdapterEntry } from '../../../../server/shared/records/config.ts';
import type { ModelsConfig } from '../../../../server/shared/records/models.ts';
import type { RuntimeConfig } from '../../../../server/shared/records/runtime.ts';
import { api } from '../../api/index.ts';
import { sharedRead } from '../../live/sharedRead.ts';
import { change, type SettingsReads } from './reads.ts';

/** Runtime settings and model list in one, as the backend answers them; keys are masked. */
export type WorkbenchConfig = RuntimeConfig & ModelsConfig;

/** The models, and the runtimes that work with them. */
export function modelSettings({ canRead }: SettingsReads) {
  const adapters = ref<AdapterEntry[]>([]);
  const crewaiConfig = ref<WorkbenchConfig | null>(null);
  const readAdapters = sharedRead(api.getAdapters, answer => {
    adapters.value = answer.adapters ?? [];
  });
  const readConfig = sharedRead(api.getCrewaiConfig, answer => {
    crewaiConfig.value = answer;
  });

  async function fetchAdapters() {
    if (!(await canRead('fetchAdapters', readAdapters))) adapters.value = [];
    return adapters.value;
  }

  async function fetchCrewaiConfig() {
    if (!(await canRead('fetchCrewaiConfig', readConfig))) crewaiConfig.value = null;
    return crewaiConfig.value;
  }

  async function updateCrewaiConfig(config: object) {
    try {
      return await change(api.updateCrewaiConfig(config), fetchCrewaiConfig);
    } catch (error) {
      console.error('[SettingsStore] updateCrewaiConfig error:', error);
      throw error;
    }
  }

  const live = {
    official_models_updated: fetchCrewaiConfig,
    adapter_updated: fetchAdapters,
    adapter_connected: fetchAdapters,
    adapter_disconnected: fetchAdapters,
  };

  return {
    members: { adapters, crewaiConfig, fetchAdapters, fetchCrewaiConfig, updateCrewaiConfig },
    live,
  };
}
