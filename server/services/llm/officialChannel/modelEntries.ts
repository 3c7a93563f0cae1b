import { broadcast } from '../../../events/sse.ts';
import type { LlmEntry, ModelsConfig } from '../../../shared/records/models.ts';
import type { OfficialChannelSnapshot, OfficialModel } from '../../../shared/records/officialChannel.ts';
import { officialName } from '../../../shared/rules/officialModels.ts';
import { loadModels, mapEntries, type OfficialKey, saveModels } from '../../../storage/models/index.ts';

/** Where the vendor serves all models of the channel. */
const BASE_URL = 'https://ark.cn-beijing.volces.com/api/v3';

/** Brings the official entries of the model list in step with the channel. Writes only what is new. */
export function syncOfficialModels(snapshot: OfficialChannelSnapshot, keys: OfficialKey[]): void {
  const stored = loadModels();
  const merged = withOfficialModels(stored, snapshot.models, keys);
  if (textOf(merged) === textOf(stored)) return;
  saveModels(merged);
  broadcast('official_models_updated', { offered: snapshot.models.length });
}

/** What is left of the official models when their company is: nobody can use them before it offers them again. */
export function closeOfficialModels(): void {
  const stored = loadModels();
  if (!stored.llms?.some(entry => entry.officialChannel)) return;
  const closed = {
    keyHint: null,
    inputPrice: undefined,
    outputPrice: undefined,
    officialBlocked: true,
    officialMissing: true,
  };
  saveModels(mapEntries(stored, entry => (entry.officialChannel ? { ...entry, ...closed } : entry)));
  broadcast('official_models_updated', { offered: 0 });
}

function withOfficialModels(
  stored: ModelsConfig,
  offered: OfficialModel[],
  keys: OfficialKey[],
): ModelsConfig {
  const entries = stored.llms ?? [];
  const keyHint = keys.find(({ status }) => status === 'active')?.keyHint ?? null;
  const provided = offered.map(model => asEntry(model, keyHint, entries));
  // Agents that use a withdrawn model are to hear of it, and not to speak with another one.
  const withdrawn = entries
    .filter(({ officialChannel, id }) => officialChannel && !provided.some(entry => entry.id === id))
    .map(entry => ({
      ...entry,
      keyHint: keyHint ?? entry.keyHint ?? null,
      apiKey: '',
      officialBlocked: true,
      officialMissing: true,
    }));
  const official = [...provided, ...withdrawn];
  if (official.length === 0) return stored;
  const own = entries.filter(({ id }) => !official.some(entry => entry.id === id));

  const llms = [...official, ...own];
  const active = llms.find(({ id }) => id === stored.activeLlmId) ?? llms[0];
  return {
    ...stored,
    version: stored.version ?? 1,
    llms,
    activeLlmId: active?.id ?? null,
    ...(active && { llm: { ...active } }),
  };
}

function asEntry(model: OfficialModel, keyHint: string | null, entries: LlmEntry[]): LlmEntry {
  const id = `official:${model.endpoint_id}`;
  return {
    ...entries.find(entry => entry.id === id),
    id,
    name: officialName(model.display_name || model.model),
    model: model.endpoint_id,
    provider: 'openai',
    baseUrl: BASE_URL,
    apiKey: '',
    officialChannel: true,
    billingModel: model.model,
    endpointId: model.endpoint_id,
    keyHint,
    inputPrice: model.input_price,
    outputPrice: model.output_price,
    officialBlocked: false,
    officialMissing: false,
  };
}

/** The user's own models may stand before the official ones, as after a save of the settings. */
function textOf(config: ModelsConfig): string {
  const official = config.llms?.filter(entry => entry.officialChannel);
  const own = config.llms?.filter(entry => !entry.officialChannel);
  return JSON.stringify({ ...config, llms: [official, own] });
}
