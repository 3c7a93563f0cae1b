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
  let stored = toConfiguration({});
  /** The last change, with its save: the next one builds on what that has left with the backend. */
  let last: Promise<unknown> = Promise.resolve();
  /** What the backend tells meanwhile may be the user's own change, and not that of others. */
  let isSaving = false;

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
    const isMerged = config.value && isRead.value;
    if (isMerged && !read) return;
    const now = toConfiguration(structuredClone(toRaw(read)) ?? {});
    now.llms.forEach(forgetKey);
    if (isMerged) takeNews(config.value!, now, stored);
    else config.value = structuredClone(now);
    isRead.value ||= read !== null;
    stored = now;
  }

  // The company server, or the user in another window, may change something at any moment.
  watch(
    () => settings.crewaiConfig,
    read => {
      if (isRead.value && !isSaving) takeIn(read);
    },
  );

  /** Without having read the configuration nothing is saved over it; answers false then. */
  async function ensureRead(): Promise<boolean> {
    if (!isRead.value) await read();
    if (!isRead.value) toast.error(t('settings.load.notSaved'));
    return isRead.value;
  }

  /** Shows a change at once, and saves it in a copy that is complete, as whole lists are replaced. False if it isn't saved. */
  async function apply(part: Part, change: (config: Configuration) => void): Promise<boolean> {
    if (!config.value) return false;
    change(config.value);
    const saved = last.then(async () => {
      if (isRead.value) await read();
      else if (await ensureRead()) change(config.value!);
      return isRead.value && (await save(part));
    });
    last = saved.catch(() => {});
    return saved;
  }

  /** Changes the model list, saves it and says so; the list keeps the change even when the backend refuses it. */
  async function changeModels(
    change: (config: Configuration) => void,
    message: string | null = t('settings.llm.saved'),
  ): Promise<boolean> {
    const isSaved = await apply('models', changed => {
      change(changed);
      keepActive(changed);
    });
    if (isSaved && message) toast.success(message);
    return isSaved;
  }

  /** Changes the web-search section and saves it. */
  async function changeSearch(change: (section: Configuration['webSearch']) => void): Promise<void> {
    await apply('search', ({ webSearch }) => change(webSearch));
  }

  async function saveAgain(): Promise<void> {
    if (unsaved.value.has('models')) await changeModels(() => {});
    if (unsaved.value.has('search')) await changeSearch(() => {});
  }

  async function save(part: Part): Promise<boolean> {
    if (!config.value) return false;
    const withKeys = ({ llms, webSearch }: Configuration) => (part === 'models' ? llms : webSearch.sources);
    const sent: Configuration = JSON.parse(JSON.stringify(config.value));
    const sentKeys = new Map(withKeys(sent).map(({ id, apiKey }) => [id, apiKey]));
    isSaving = true;
    try {
      await settings.updateCrewaiConfig(PARTS[part](sent));
      stored =
        part === 'models'
          ? { ...sent, webSearch: stored.webSearch }
          : { ...stored, webSearch: sent.webSearch };
      // Another key may have been typed while this one was on its way.
      const known = withKeys(config.value).filter(({ id, apiKey }) => apiKey && apiKey === sentKeys.get(id));
      if (part === 'models') (known as ModelDraft[]).forEach(forgetKey);
      else for (const source of known) source.apiKey = MASK;
      unsaved.value.delete(part);
      return true;
    } catch (error) {
      unsaved.value.add(part);
      toast.error(t('settings.common.saveFailed', { error: (error as Error).message }));
      return false;
    } finally {
      isSaving = false;
      takeIn(settings.crewaiConfig);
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
