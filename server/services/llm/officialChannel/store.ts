import { readChannelState, storeChannelState } from '../../../models/officialChannel.ts';
import { forgetWrittenKeys } from '../../../runtime/llmProxy/index.ts';
import type { OfficialChannelSnapshot } from '../../../shared/records/officialChannel.ts';
import { type OfficialKey, readChannelFile, writeChannelFile } from '../../../storage/models/index.ts';
import { syncOfficialModels } from './modelEntries.ts';
import { lastingPart, readSnapshot } from './snapshot.ts';

/** The channel as the company server last described it. */
export function currentSnapshot(): OfficialChannelSnapshot {
  return readChannelState() ?? readSnapshot({ ...readChannelFile().snapshot });
}

/** The keys come first: once the database knows of one, the company server hears that it has arrived. */
export function storeChannel(keys: OfficialKey[], snapshot: OfficialChannelSnapshot): void {
  storeKeys(keys, lastingPart(snapshot));
  storeChannelState(snapshot);
  syncOfficialModels(snapshot, keys);
}

export function storeKeys(keys: OfficialKey[], snapshot: Partial<OfficialChannelSnapshot>): void {
  if (writeChannelFile({ version: 1, keys, snapshot })) forgetWrittenKeys();
}
