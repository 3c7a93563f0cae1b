import type { LlmEntry } from '../../shared/records/models.ts';
import { getOfficialKey } from '../../storage/models/index.ts';
import type { OfficialContext } from '../llm/types.ts';

export type OfficialContexts = ReadonlyMap<string, OfficialContext>;

/** What the calls for each official model of the list are checked and metered by, by the entry's id. */
export function officialContexts(entries: LlmEntry[]): OfficialContexts {
  return new Map(
    entries.filter(entry => entry.officialChannel).map(entry => [entry.id, officialContext(entry)]),
  );
}

export function officialContext(entry: LlmEntry): OfficialContext {
  return {
    keyHint: entry.keyHint ?? null,
    billingModel: entry.billingModel ?? '',
    endpointId: entry.endpointId ?? '',
    inputPrice: entry.inputPrice,
    outputPrice: entry.outputPrice,
    blocked: Boolean(entry.officialBlocked),
  };
}

/** The key that a model is called with; null when the official channel has given none for it. */
export function vendorKey(entry: LlmEntry): string | null {
  return entry.officialChannel ? getOfficialKey(entry.keyHint) : (entry.apiKey ?? '');
}
