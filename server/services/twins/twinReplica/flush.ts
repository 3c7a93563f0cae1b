import { countOutbox, nextToSend, type OutboxItem, setOutboxStatus } from '../../../models/twins/outbox.ts';
import { refusesFact, sendFact } from './company.ts';
import { tellRefusal } from './refusals.ts';
import { requireTwin } from './twins.ts';

/**
 * Sends what this device has changed, one fact after another. One that was refused holds back all behind it until the
 * user has dealt with it, as they may build on it.
 */
export async function flush(twinId: string): Promise<void> {
  for (let item = nextItem(twinId); item; item = nextItem(twinId)) {
    const { factId, fact } = item;
    try {
      await sendFact(fact);
      setOutboxStatus(twinId, factId, 'accepted');
    } catch (error) {
      if (!refusesFact(error)) throw error;
      const code = error.code ?? 'REMOTE_REJECTED';
      setOutboxStatus(twinId, factId, 'conflict', code);
      tellRefusal(fact, code);
    }
  }
}

function nextItem(twinId: string): OutboxItem | null {
  const isHeldBack = requireTwin(twinId).accessState === 'revoked' || countOutbox(twinId).conflict;
  return isHeldBack ? null : nextToSend(twinId);
}
