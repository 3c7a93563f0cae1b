/*
 * Builds the one record that tells the user how the channel stands, from the current snapshot, the
 * keys in the channel file and the counts of recorded usage.
 */
import { countUnacknowledged, hasQuarantined } from '../../../models/officialUsage.ts';
import type { OfficialChannelStatus } from '../../../shared/records/officialChannel.ts';
import { readChannelFile } from '../../../storage/models/index.ts';
import { quotaFor } from './quota.ts';
import { currentSnapshot } from './store.ts';

/** How the channel stands, for the user. */
export function getStatus(): OfficialChannelStatus {
  const { keys: _, ...channel } = currentSnapshot();
  // Without an active key the hint and the quota are null; the rest is still told.
  const key = readChannelFile().keys.find(({ status }) => status === 'active');
  return {
    bound: Boolean(key),
    key_hint: key?.keyHint ?? null,
    ...channel,
    quota: key ? quotaFor(key.keyHint) : null,
    unacknowledged: countUnacknowledged(),
    reconciliation_required: hasQuarantined(),
  };
}
