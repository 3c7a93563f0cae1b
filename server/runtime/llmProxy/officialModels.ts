import { join } from 'node:path';
import { CONFIG_DIR } from '../../config.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import type { OfficialContext } from '../llm/types.ts';

/** The keys of the official model channel; a new one needs a new gateway. */
export const CHANNEL_FILE = join(CONFIG_DIR, 'token-channel.json');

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
    inputPrice: entry.inputPrice ?? 0,
    outputPrice: entry.outputPrice ?? 0,
    blocked: Boolean(entry.officialBlocked),
  };
}

/** The key that a model is called with; null when the official channel has given none for it. */
export function vendorKey(entry: LlmEntry): string | null {
  return entry.officialChannel ? null : (entry.apiKey ?? '');
}
