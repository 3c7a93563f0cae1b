import type { LlmEntry } from '../../server/shared/records/models.ts';
import type { SearchSource, WebSearchSettings } from '../../server/shared/records/runtime.ts';
import { DEFAULT_SEARCH_RESULTS } from '../../server/shared/rules/limits.ts';
import type { WorkbenchConfig } from '../shared/stores/settings.ts';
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

/**
 * Takes in what others have added since the copy was made, and official models as they are now; `seen` holds the ids
 * that the copy has had.
 */
export function takeNews(
  config: Configuration,
  { llms = [], webSearch }: WorkbenchConfig,
  seen: Set<string>,
): void {
  const isNew = ({ id }: { id: string }) => !seen.has(id);
  const current = (entry: ModelDraft) => llms.find(({ id }) => id === entry.id) ?? entry;
  config.llms = config.llms.map(entry => (entry.officialChannel ? current(entry) : entry));
  config.llms.push(...llms.filter(isNew));
  config.webSearch.sources.push(...(webSearch?.sources ?? []).filter(isNew));
  keepActive(config);
}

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
