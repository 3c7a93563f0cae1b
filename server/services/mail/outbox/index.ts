import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import type { ImapService, MailBase, OutboxService } from '../types.ts';

/** Until messages can be sent, everything that would send one is refused. */
export function createOutbox(_mail: MailBase, _imap: ImapService): OutboxService {
  const refuse = async () => {
    throw new Refusal(503, t('mail.unavailable'));
  };
  return {
    enqueue: refuse,
    get() {
      throw new Refusal(503, t('mail.unavailable'));
    },
    send: refuse,
    retry: refuse,
    reconcile: refuse,
    resolveUncertain: refuse,
    storeSent: refuse,
    testAccount: refuse,
    recoverInterrupted: () => 0,
    stop: async () => {},
  };
}
