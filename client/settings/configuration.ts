import type { LlmEntry } from '../../server/shared/records/models.ts';
import type { SearchSource, WebSearchSettings } from '../../server/shared/records/runtime.ts';
import { legacyModelId } from '../../server/shared/rules/legacyModel.ts';
import { DEFAULT_SEARCH_RESULTS } from '../../server/shared/rules/limits.ts';
import { mergeFields } from '../shared/editing/changes.ts';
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
  const legacy = llm ? [{ ...(llm as LlmEntry), id: legacyModelId(llm) }] : [];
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

/** Takes in what others have changed since the backend had `before`; what was changed here stays. */
export function takeNews(config: Configuration, now: Configuration, before: Configuration): void {
  config.llms = mergeEntries(config.llms, now.llms, before.llms);
  if (config.activeLlmId === before.activeLlmId) config.activeLlmId = now.activeLlmId;
  keepActive(config);
  const sources = mergeEntries(config.webSearch.sources, now.webSearch.sources, before.webSearch.sources);
  config.webSearch = { ...mergeFields(config.webSearch, now.webSearch, before.webSearch), sources };
}

interface Entry {
  id: string;
}

const find = <Kind extends Entry>(entries: Kind[], id: string) => entries.find(entry => entry.id === id);

function mergeEntries<Kind extends Entry>(own: Kind[], now: Kind[], before: Kind[]): Kind[] {
  const kept = own.flatMap(entry => {
    const [theirs, was] = [find(now, entry.id), find(before, entry.id)];
    if (was && theirs) return mergeFields(entry, theirs, was);
    // What others have deleted stays away, unless the user has just changed it.
    return was && JSON.stringify(entry) === JSON.stringify(was) ? [] : entry;
  });
  const isNew = ({ id }: Kind) => !find(own, id) && !find(before, id);
  const merged = [...kept, ...now.filter(isNew)];
  const idsOf = (entries: Kind[]) => entries.map(({ id }) => id).join();
  if (idsOf(own) !== idsOf(before)) return merged;
  const placeOf = (entry: Kind) => now.findIndex(({ id }) => id === entry.id);
  return merged.sort((a, b) => placeOf(a) - placeOf(b));
}

/** Puts what was edited in the place of the entry that it was made from; others may have changed that meanwhile. */
export function putEntry<Kind extends Entry>(entries: Kind[], edited: Kind, opened?: Kind): void {
  const at = entries.findIndex(({ id }) => id === (opened ?? edited).id);
  if (at < 0) entries.push(edited);
  else entries[at] = opened ? mergeFields(edited, entries[at]!, opened) : edited;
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
