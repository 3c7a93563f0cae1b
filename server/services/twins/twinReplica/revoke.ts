import { t } from '../../../i18n/index.ts';
import { notifyUser } from '../../../models/notices.ts';
import { countLeftBehind } from '../../../models/twins/outbox.ts';
import { afterCommit } from '../../../shared/afterCommit.ts';
import { isLoginExpired } from '../companyRequest.ts';
import { endLoop } from './loops.ts';
import { changeTwin, listTwins, requireTwin } from './twins.ts';
import { stopWork } from './workListener.ts';

/** The member may no longer see a business: what is here can still be read. `why` is the code of the reason. */
export function revokeTwin(
  twinId: string,
  why = isLoginExpired() ? 'COMPANY_LOGIN_EXPIRED' : 'TWIN_ACCESS_REVOKED',
): void {
  changeTwin(twinId, { accessState: 'revoked' });
  afterCommit(() => {
    endLoop(twinId);
    stopWork(twinId, why);
    requireTwin(twinId).lastError = null;
  });
}

/** Closes everything as somebody else has registered. What others haven't sent waits until they are back. */
export function isolateAll(): void {
  for (const { id, name } of listTwins()) {
    revokeTwin(id, 'MEMBER_REPLACED');
    const count = countLeftBehind(id);
    if (count === 0) continue;
    afterCommit(() => notifyUser('agent_notice', t('twins.leftBehind', { business: name, count })));
  }
}
