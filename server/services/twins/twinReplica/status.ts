/*
 * Turns the state of each twin and the counts of its outbox into what pages are shown, and tells
 * open pages when the map's share of it differs. Everything is computed anew at each call; only
 * the text of the last broadcast is kept in between. An exchange returns publicReplica and ends
 * with tellMap.
 */
import { broadcast } from '../../../events/sse.ts';
import { countOutbox } from '../../../models/twins/outbox.ts';
import type { PublicReplica, TeamTwinsStatus } from '../../../shared/records/twinReplica.ts';
import { isLoginExpired } from '../companyRequest.ts';
import { identity } from '../identity.ts';
import { listTwins, type Twin } from './twins.ts';

export function status(): TeamTwinsStatus {
  const member = identity();
  if (!member) return { configured: false, identity: null, twins: listTwins().map(publicReplica) };
  // The device token is taken out, as the rest of the identity goes to whoever asks for the
  // status.
  const { deviceToken: _, ...shown } = member;
  return { configured: true, identity: shown, twins: listTwins().map(publicReplica) };
}

export function publicReplica(twin: Twin): PublicReplica {
  const { pending = 0, conflict: conflicts = 0 } = countOutbox(twin.id);
  return {
    id: twin.id,
    name: twin.name,
    shellId: twin.shellId,
    activeReleaseId: twin.activeReleaseId,
    cursor: twin.records.seq,
    pending,
    conflicts,
    accessState: twin.accessState,
    ...(twin.accessState === 'revoked' && isLoginExpired() && { isLoginExpired: true }),
    audience: twin.audience,
    syncStatus: syncStatus(twin, pending, conflicts),
    lastSyncAt: twin.lastSyncAt,
    lastError: twin.lastError,
  };
}

/**
 * The first reason that applies wins: with 2 conflicts and 3 pending changes it is 'conflict', but
 * 'offline' if there is an error as well.
 */
function syncStatus(twin: Twin, pending: number, conflicts: number): PublicReplica['syncStatus'] {
  if (twin.accessState === 'revoked') return 'revoked';
  if (twin.lastError) return 'offline';
  if (conflicts > 0) return 'conflict';
  return pending > 0 ? 'pending' : 'synced';
}

let told = '';

/** Has the open pages read the map again, if something that it shows of the team's businesses is different. */
export function tellMap(): void {
  const shown = status().twins.map(twin => [
    twin.id,
    twin.name,
    twin.activeReleaseId,
    twin.syncStatus,
    twin.isLoginExpired,
  ]);
  // Compared as text, since status() builds new objects each time. A new cursor or lastSyncAt
  // alone broadcasts nothing, as neither is in the list.
  const now = JSON.stringify(shown);
  if (now === told) return;
  told = now;
  broadcast('map_updated', {});
}
