import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import { refuseUnsent } from '../../../models/twins/outbox.ts';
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
  for (const { id, name } of listTwins()) {
    revokeTwin(id);
    const count = memberChanged ? refuseUnsent(id, MEMBER_CHANGED) : 0;
    if (count === 0) continue;
    afterCommit(() => notifyUser('agent_notice', t('twins.leftBehind', { business: name, count })));
  }
}
