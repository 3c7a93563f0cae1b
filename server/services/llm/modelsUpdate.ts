import { forgetWrittenKeys } from '../../runtime/llmProxy/index.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { LlmEntry, ModelsConfig, OfficialFields } from '../../shared/records/models.ts';
import { Refusal } from '../../shared/refusal.ts';
import { legacyModelId } from '../../shared/rules/legacyModel.ts';
import { MASK } from '../../shared/rules/mask.ts';
import { FORMAT_VERSION, loadModels, recordTestResult, saveModels } from '../../storage/models/index.ts';

/** What a client posts: nothing of it is known to be well formed. */
interface ModelsUpdate {
  /** The complete new list of the user's own entries. */
  llms?: unknown;
  activeLlmId?: unknown;
  /** How older clients change the active entry. */
  llm?: unknown;
}

const SERVER_FIELDS = [
  'officialChannel',
  'billingModel',
  'keyHint',
  'endpointId',
  'inputPrice',
  'outputPrice',
  'officialBlocked',
  'officialMissing',
] satisfies (keyof OfficialFields)[];

/** One entry in which these are something else would keep the gateway from starting for any model. */
const TEXTS = ['name', 'provider', 'model', 'baseUrl'];

/** Without these the catalogue's values hold; an empty text takes them away. */
const OVERRIDES = ['maxTokens', 'contextLength', 'reasoningEffort', 'thinkingEnabled'];

/** Stores what a settings update says about models; answers whether the file has changed. */
export function applyModelsUpdate(update: ModelsUpdate): boolean {
  const stored = loadModels();
  const merged = mergeModelsUpdate(stored, update);
  if (!merged) return false;
  for (const { id, lastTestFailed } of postedEntries(update)) {
    if (typeof lastTestFailed === 'boolean') recordTestResult(id, lastTestFailed);
  }
  if (JSON.stringify(merged) === JSON.stringify(stored)) return false;
  saveModels(merged);
  forgetWrittenKeys();
  return true;
}

/** The model list after an update, or null when the update says nothing about models. */
export function mergeModelsUpdate(stored: ModelsConfig, update: ModelsUpdate): ModelsConfig | null {
  const removesAll = isEmptyList(update.llms) && update.activeLlmId === null;
  const hasList = Array.isArray(update.llms) && update.llms.length > 0;
  if (!hasList && !removesAll && !update.activeLlmId && !isRecord(update.llm)) return null;

  const config: ModelsConfig = { ...stored, version: stored.version ?? 1 };
  // What is entered from now on has the new meaning; a list of an older format is left to the migration.
  if (!stored.llms?.length) config.formatVersion ??= FORMAT_VERSION;

  const own = removesAll ? [] : hasList ? mergeOwnEntries(stored, update) : null;
  if (own) {
    config.llms = [...own, ...(stored.llms ?? []).filter(entry => entry.officialChannel)];
    config.activeLlmId = (findEntry(config, update.activeLlmId) ?? config.llms[0])?.id ?? null;
  } else {
    config.activeLlmId = findEntry(config, update.activeLlmId)?.id ?? stored.activeLlmId;
  }
  if (isRecord(update.llm)) applyToActive(config, update.llm);

  const active = findEntry(config, config.activeLlmId);
  if (active) config.llm = { ...active };
  // The mirror of a removed entry would keep its key.
  else if (own) delete config.llm;
  return config;
}

/** The new list of the user's own entries; null when the posted list names no model that could be one. */
function mergeOwnEntries(stored: ModelsConfig, update: ModelsUpdate): LlmEntry[] | null {
  const posted = postedEntries(update);
  const isOfficial = (id: string) => Boolean(findEntry(stored, id)?.officialChannel);
  const own = posted.filter(entry => !entry.officialChannel && !isOfficial(entry.id));
  // Official entries alone are what remains when the user's last own model is deleted.
  if (own.length === 0 && !posted.some(entry => isOfficial(entry.id))) return null;
  // Each would get the key of the first.
  const twin = own.find(({ id }, at) => own.findIndex(entry => entry.id === id) < at);
  if (twin) throw new Refusal(400, `Two models have the id "${twin.id}"`);
  return own.map(entry => {
    const known = findEntry(stored, entry.id) ?? legacyEntry(stored, entry) ?? { id: entry.id };
    return withPosted(known, entry) as LlmEntry;
  });
}

/** An older release knew a single model, perhaps without an id. */
function legacyEntry({ llms, llm }: ModelsConfig, posted: Record<string, unknown>): Partial<LlmEntry> | null {
  if (llms?.length || !isRecord(llm)) return null;
  const isUnchanged = posted.model === llm.model && (posted.baseUrl || '') === (llm.baseUrl || '');
  return posted.id === legacyModelId(llm) || (!llm.id && isUnchanged) ? llm : null;
}

/** Older clients send the active entry alone. One of another entry is out of date and changes nothing. */
function applyToActive(config: ModelsConfig, { id, ...posted }: Record<string, unknown>): void {
  if (id && id !== config.activeLlmId) return;
  const active = findEntry(config, config.activeLlmId);
  if (!active) config.llm = withPosted(config.llm ?? {}, posted);
  else if (!active.officialChannel) {
    config.llms = config.llms!.map(entry => (entry === active ? withPosted(active, posted) : entry));
  }
}

function withPosted<T extends Partial<LlmEntry>>(stored: T, posted: Record<string, unknown>): T {
  const entry: Record<string, unknown> = { ...stored };
  for (const [name, value] of Object.entries(posted)) {
    if (value === null || value === undefined || name === 'lastTestFailed') continue;
    if (TEXTS.includes(name) && typeof value !== 'string') {
      throw new Refusal(400, `The ${name} of a model must be a text`);
    }
    if (name === 'apiKey') {
      if (value !== MASK) entry.apiKey = String(value).trim();
    } else if (value === '' && OVERRIDES.includes(name)) delete entry[name];
    else entry[name] = value;
  }
  for (const name of SERVER_FIELDS) delete entry[name];
  return entry as T;
}

function postedEntries(update: ModelsUpdate): (Record<string, unknown> & { id: string })[] {
  if (!Array.isArray(update.llms)) return [];
  return update.llms.filter(entry => isRecord(entry) && typeof entry.id === 'string' && entry.id !== '');
}

function findEntry(config: ModelsConfig, id: unknown): LlmEntry | undefined {
  return config.llms?.find(entry => entry.id === id);
}

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0;
