import type { Stop } from '../../lifecycle/parts.ts';
import { afterCommit } from '../../shared/afterCommit.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { setMemberListener } from '../company/index.ts';
import {
  followDeletions,
  isolateAll,
  listTwins,
  refreshTwins,
  requireTwin,
  startAll,
  stopAll,
  syncAll,
  syncTwin,
  tellWork,
} from './twinReplica/index.ts';

/** What a colleague publishes shows here without a restart. */
const LIST_PERIOD_MS = 10 * 60_000;

/** Keeps the businesses that the team shares in step with the company, whether or not it can be reached now. */
export function resumeTeamTwins(): Stop {
  const readList = () =>
    refreshTwins().catch(error => console.warn('[Twins] The list could not be read:', messageOf(error)));
  readList().then(syncAll).then(startAll);
  const period = setInterval(readList, LIST_PERIOD_MS);
  setMemberListener(isOther => {
    if (isOther) isolateAll();
    afterCommit(readList);
  });
  const stopFollowing = followDeletions();
  return () => {
    stopFollowing();
    clearInterval(period);
    stopAll();
  };
}

/** What the user asks for by hand: one business, or all of them. */
export async function synchronize(twinId?: string): Promise<void> {
  if (twinId) await synchronizeOne(twinId);
  else {
    await refreshTwins();
    await syncAll();
  }
  for (const { id } of listTwins()) if (!twinId || id === twinId) tellWork(id);
}

async function synchronizeOne(twinId: string): Promise<void> {
  const isClosed = () => requireTwin(twinId).accessState === 'revoked';
  if (isClosed()) {
    // The member may see it again. Others may fail meanwhile.
    await refreshTwins().catch(error => {
      if (isClosed()) throw error;
    });
  }
  await syncTwin(twinId);
}
