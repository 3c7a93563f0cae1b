import { defineStore } from 'pinia';
import { ref, toRaw, watch } from 'vue';
import { MASK } from '../../server/shared/rules/mask.ts';
import { translate as t } from '../shared/i18n.ts';
import { useSettingsStore, type WorkbenchConfig } from '../shared/stores/settings/index.ts';
import { useToast } from '../shared/toast.ts';
import {
  type Configuration,
  keepActive,
  modelsToSave,
  type StoredLists,
  searchToSave,
  takeNews,
  toConfiguration,
} from './configuration.ts';
import type { ModelDraft } from './models/draft.ts';

/** What is saved on its own, and how. */
const PARTS = { models: modelsToSave, search: searchToSave };
type Part = keyof typeof PARTS;

/** The configuration that several tabs edit, and the ways to save it. */
export const useConfiguration = defineStore('configuration', () => {
  const settings = useSettingsStore();
  const { toast } = useToast();
  const config = ref<Configuration>();
  const isLoading = ref(false);
  /** False while `config` only stands in for what couldn't be read. */
  const isRead = ref(false);
  /** Parts whose last save failed, so that the backend doesn't have what the screen shows. */
  const unsaved = ref(new Set<Part>());
  /** Ids of the models whose key the backend has. */
  const storedKeys = ref(new Set<string>());
  /** What the backend has, as far as this page knows. */
  let stored: StoredLists = {};

  async function load(): Promise<void> {
    isLoading.value = true;
    isRead.value = false;
    unsaved.value.clear();
    const [servers] = await Promise.all([settings.fetchMcpServers(), read()]);
    isLoading.value = false;

    const failed = [isRead.value || t('settings.load.crewaiConfig'), servers || 'MCP Servers'];
    const items = failed.filter(item => typeof item === 'string');
    if (items.length > 0) {
      const text = items.join(t('settings.common.listSeparator'));
      toast.error(t('settings.load.partialFailed', { items: text }));
    }
  }

  /** A copy that is there keeps its changes and takes in those of others. */
  async function read(): Promise<void> {
    takeIn(await settings.fetchCrewaiConfig());
  }

  function takeIn(read: WorkbenchConfig | null): void {
    const answer = structuredClone(toRaw(read)) ?? {};
    if (config.value && isRead.value) takeNews(config.value, answer, stored);
    else config.value = toConfiguration(answer);
    isRead.value ||= read !== null;
    if (read) stored = structuredClone(toRaw(read));
    for (const entry of config.value.llms) if (entry.apiKey === MASK) forgetKey(entry);
  }

  // The company server, or the user in another window, may change something at any moment.
  watch(
    () => settings.crewaiConfig,
    read => {
      if (isRead.value) takeIn(read);
    },
  );

  /** Without having read the configuration nothing is saved over it; answers false then. */
  async function ensureRead(): Promise<boolean> {
    if (!isRead.value) await read();
    if (!isRead.value) toast.error(t('settings.load.notSaved'));
    return isRead.value;
  }

  /** Shows a change at once and completes the copy, because a save replaces whole lists; answers whether it may. */
  async function apply(change: (config: Configuration) => void): Promise<boolean> {
    if (!config.value) return false;
    change(config.value);
    if (isRead.value) await read();
    else if (await ensureRead()) change(config.value);
    return isRead.value;
  }

  /** Changes the model list and saves it; the list keeps the change even when the backend refuses it. */
  async function changeModels(
    change: (config: Configuration) => void,
    message = t('settings.llm.saved'),
  ): Promise<boolean> {
    const isReady = await apply(changed => {
      change(changed);
      keepActive(changed);
    });
    if (!isReady || !config.value) return false;
    // Another key may be typed while this one is on its way.
    const sent = config.value.llms.filter(({ apiKey }) => apiKey);
    if (!(await save('models'))) return false;
    sent.forEach(forgetKey);
    toast.success(message);
    return true;
  }

  /** Changes the web-search section and saves it. */
  async function changeSearch(change: (section: Configuration['webSearch']) => void): Promise<void> {
    const isReady = await apply(({ webSearch }) => change(webSearch));
    if (isReady) await save('search');
  }

  async function saveAgain(): Promise<void> {
    if (unsaved.value.has('models')) await changeModels(() => {});
    if (unsaved.value.has('search')) await changeSearch(() => {});
  }

  async function save(part: Part): Promise<boolean> {
    if (!config.value) return false;
    const { webSearch, ...models } = JSON.parse(JSON.stringify(config.value)) as Configuration;
    try {
      await settings.updateCrewaiConfig(PARTS[part](config.value));
      stored = { ...stored, ...(part === 'models' ? models : { webSearch }) };
      unsaved.value.delete(part);
      return true;
    } catch (error) {
      unsaved.value.add(part);
      toast.error(t('settings.common.saveFailed', { error: (error as Error).message }));
      return false;
    }
  }

  /** A key that the backend has is of no use to the page. */
  function forgetKey(entry: ModelDraft): void {
    if (entry.apiKey?.trim()) storedKeys.value.add(entry.id);
    else storedKeys.value.delete(entry.id);
    entry.apiKey = '';
  }

  return {
    config,
    isLoading,
    isRead,
    unsaved,
    storedKeys,
    load,
    ensureRead,
    changeModels,
    changeSearch,
    saveAgain,
  };
});
