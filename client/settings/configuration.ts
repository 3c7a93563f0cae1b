import { defineStore } from 'pinia';
import { ref, toRaw } from 'vue';
import type { LlmEntry } from '../../server/shared/records/models.ts';
import type { SearchSource, WebSearchSettings } from '../../server/shared/records/runtime.ts';
import { translate as t } from '../shared/i18n.ts';
import { useSettingsStore, type WorkbenchConfig } from '../shared/stores/settings.ts';
import { useToast } from '../shared/toast.ts';
import type { ModelDraft } from './models/draft.ts';

/** What the screen edits: a copy of the backend's configuration. */
export interface Configuration {
  llms: ModelDraft[];
  activeLlmId: string | null;
  webSearch: Required<Omit<WebSearchSettings, 'url' | 'apiKey'>>;
}

/** How the API shows a stored key. */
const MASK = '***';
export const DEFAULT_RESULTS = 5;

/** The configuration that several tabs edit, and the ways to save it. */
export const useConfiguration = defineStore('configuration', () => {
  const settings = useSettingsStore();
  const { toast } = useToast();
  const config = ref<Configuration>();
  const isLoading = ref(false);
  /** False while `config` is only a stand-in for what couldn't be read. */
  const isRead = ref(false);
  /** Ids of the models whose key the backend has. */
  const storedKeys = ref(new Set<string>());

  async function load(): Promise<void> {
    isLoading.value = true;
    const hasRead = await read();
    const servers = await settings.fetchMcpServers();
    isLoading.value = false;

    const failed = [
      ...(hasRead ? [] : [t('settings.load.crewaiConfig')]),
      ...(servers ? [] : ['MCP Servers']),
    ];
    if (failed.length > 0) {
      toast.error(
        t('settings.load.partialFailed', { items: failed.join(t('settings.common.listSeparator')) }),
      );
    }
  }

  async function read(): Promise<boolean> {
    const answer = await settings.fetchCrewaiConfig();
    config.value = toConfiguration(structuredClone(toRaw(answer)) ?? {});
    for (const entry of config.value.llms) {
      if (entry.apiKey === MASK) forgetKey(entry);
    }
    isRead.value = answer !== null;
    return isRead.value;
  }

  /** A save replaces whole lists, so what hasn't been seen is read first; answers false if that fails. */
  async function ensureRead(): Promise<boolean> {
    if (isRead.value || (await read())) return true;
    toast.error(t('settings.load.notSaved'));
    return false;
  }

  /** Changes the model list and saves it; the list keeps the change even when the backend refuses it. */
  async function changeModels(
    change: (config: Configuration) => void,
    message = t('settings.llm.saved'),
  ): Promise<boolean> {
    if (!config.value || !(await ensureRead())) return false;
    change(config.value);
    keepActive(config.value);
    const { llms, activeLlmId } = config.value;
    try {
      await settings.updateCrewaiConfig({ llms: llms.map(toPosted), activeLlmId });
    } catch (error) {
      toast.error(t('settings.common.saveFailed', { error: (error as Error).message }));
      return false;
    }
    for (const entry of llms) if (entry.apiKey) forgetKey(entry);
    toast.success(message);
    return true;
  }

  /** The page needs no key that the backend has. */
  function forgetKey(entry: ModelDraft): void {
    if (entry.apiKey?.trim()) storedKeys.value.add(entry.id);
    else storedKeys.value.delete(entry.id);
    entry.apiKey = '';
  }

  /** Changes the web-search section, shows it at once and saves it. */
  async function changeSearch(change: (section: Configuration['webSearch']) => void): Promise<void> {
    if (!config.value) return;
    change(config.value.webSearch);
    if (!isRead.value) {
      if (!(await ensureRead())) return;
      change(config.value.webSearch);
    }
    const { maxResults, sources, ...section } = config.value.webSearch;
    try {
      await settings.updateCrewaiConfig({
        webSearch: {
          ...section,
          maxResults: maxResults || DEFAULT_RESULTS,
          sources: sources.map(withoutEmptyKey),
        },
      });
    } catch (error) {
      console.error('[WebSearch] auto-save failed:', error);
    }
  }

  return { config, isLoading, isRead, storedKeys, load, ensureRead, changeModels, changeSearch };
});

export function toConfiguration({ llms, llm, activeLlmId, webSearch }: WorkbenchConfig): Configuration {
  // Older data directories know a single model.
  const legacy = llm ? [{ ...(llm as LlmEntry), id: llm.id || `llm-${Date.now()}` }] : [];
  const config = {
    llms: llms?.length ? llms : legacy,
    activeLlmId: activeLlmId ?? null,
    webSearch: {
      enabled: Boolean(webSearch?.enabled),
      fallbackEnabled: webSearch?.fallbackEnabled ?? true,
      maxResults: webSearch?.maxResults || DEFAULT_RESULTS,
      sources: webSearch?.sources ?? [],
    },
  };
  keepActive(config);
  return config;
}

/** One model of the list is always the active one. */
function keepActive(config: Configuration): void {
  const isListed = config.llms.some(({ id }) => id === config.activeLlmId);
  if (!isListed) config.activeLlmId = config.llms[0]?.id ?? null;
}

/** A model as it is posted: without a key the stored one stays, and the result of tests is the backend's own. */
function toPosted({ lastTestFailed, apiKey, ...entry }: ModelDraft): ModelDraft {
  return apiKey ? { ...entry, apiKey } : entry;
}

function withoutEmptyKey({ apiKey, ...source }: SearchSource): SearchSource {
  return apiKey ? { ...source, apiKey } : source;
}
