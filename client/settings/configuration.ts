import type { LlmEntry } from '../../server/shared/records/models.ts';
import type { SearchSource, WebSearchSettings } from '../../server/shared/records/runtime.ts';
import { DEFAULT_SEARCH_RESULTS } from '../../server/shared/rules/limits.ts';
import type { WorkbenchConfig } from '../shared/stores/settings/index.ts';
import type { ModelDraft } from './models/draft.ts';

/** What the settings screen edits: a copy of the backend's configuration. */
export interface Configuration {
  llms: ModelDraft[];
  activeLlmId: string | null;
  webSearch: Required<Omit<WebSearchSettings, 'url' | 'apiKey'>>;
}

export function toConfiguration({ llms, llm, activeLlmId, webSearch }: WorkbenchConfig): Configuration {
  // Older data directories know a single model.
  const legacy = llm ? [{ ...(llm as LlmEntry), id: llm.id || `llm-${Date.now()}` }] : [];
  const config = {
    llms: llms?.length ? llms : legacy,
    activeLlmId: activeLlmId ?? null,
    webSearch: {
      enabled: Boolean(webSearch?.enabled),
      fallbackEnabled: webSearch?.fallbackEnabled ?? true,
      maxResults: webSearch?.maxResults || DEFAULT_SEARCH_RESULTS,
      sources: webSearch?.sources ?? [],
    },
  };
  keepActive(config);
  return config;
}

/** As long as there are models, one of them is the active one. */
export function keepActive(config: Configuration): void {
  const isListed = config.llms.some(({ id }) => id === config.activeLlmId);
  if (!isListed) config.activeLlmId = config.llms[0]?.id ?? null;
}

/** What of a configuration is compared with the copy. */
export interface StoredLists {
  llms?: ModelDraft[];
  activeLlmId?: string | null;
  webSearch?: { sources?: SearchSource[] };
}

/** Takes in what others have changed since the backend had `before`; what was changed here stays. */
export function takeNews(config: Configuration, answer: StoredLists, before: StoredLists): void {
  config.llms = mergeEntries(config.llms, answer.llms, before.llms);
  const { sources } = config.webSearch;
  config.webSearch.sources = mergeEntries(sources, answer.webSearch?.sources, before.webSearch?.sources);
  if (config.activeLlmId === before.activeLlmId) config.activeLlmId = answer.activeLlmId ?? null;
  keepActive(config);
}

interface Entry {
  id: string;
  apiKey?: string;
}

function mergeEntries<Kind extends Entry>(own: Kind[], now: Kind[] | undefined, before: Kind[] = []): Kind[] {
  if (!now) return own;
  const kept = own.flatMap(entry => {
    const was = before.find(({ id }) => id === entry.id);
    if (!was || !isSame(entry, was)) return entry;
    return now.find(({ id }) => id === entry.id) ?? [];
  });
  const isNew = ({ id }: Kind) => ![...own, ...before].some(entry => entry.id === id);
  return [...kept, ...now.filter(isNew)];
}

/** But for keys and the results of tests, which are the backend's own. */
const isSame = (one: Entry, other: Entry): boolean => textOf(one) === textOf(other);

const textOf = (entry: Entry): string =>
  JSON.stringify({ ...entry, apiKey: undefined, lastTestFailed: undefined });

/** The list as it is saved: without a key the stored one stays, and the results of tests are the backend's own. */
export function modelsToSave({ llms, activeLlmId }: Configuration): object {
  return {
    llms: llms.map(({ lastTestFailed, apiKey, ...entry }) => (apiKey ? { ...entry, apiKey } : entry)),
    activeLlmId,
  };
}

export function searchToSave({ webSearch }: Configuration): object {
  const withoutEmptyKey = ({ apiKey, ...source }: SearchSource) => (apiKey ? { ...source, apiKey } : source);
  return { webSearch: { ...webSearch, sources: webSearch.sources.map(withoutEmptyKey) } };
}
