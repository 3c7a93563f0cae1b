import { refuseAllPending } from '../../../models/twins/outbox.ts';
import { afterCommit } from '../../../shared/afterCommit.ts';
import { endLoop } from './loops.ts';
import { MEMBER_CHANGED } from './standing.ts';
import { changeTwin, listTwins, requireTwin } from './twins.ts';
import { stopWork } from './workListener.ts';

/** The member may no longer see a business: what is here can still be read. */
export function revokeTwin(twinId: string): void {
  changeTwin(twinId, { accessState: 'revoked' });
  afterCommit(() => {
    endLoop(twinId);
    stopWork(twinId);
    requireTwin(twinId).lastError = null;
  });
}

/** Closes everything. What another member hasn't sent stays until somebody throws it away. */
export function isolateAll({ memberChanged = false } = {}): void {
  for (const { id } of listTwins()) revokeTwin(id);
  if (memberChanged) refuseAllPending(MEMBER_CHANGED);
}
