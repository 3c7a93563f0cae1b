import { Lines } from '../../../shared/lines.ts';
import type { MailOperation, MailOperationPayload } from '../../../shared/records/mail.ts';
import type { AccountRow } from '../database/rows.ts';
import { rebuildThreads } from '../threads/rebuild.ts';
import type { ImapService, MailBase } from '../types.ts';
import { applyOnServer } from './actions.ts';
import { Connections } from './connections.ts';
import { MessagesInHand } from './inHand.ts';
import { appendToSent, findInSent } from './sentFolder.ts';
import { syncAccount } from './syncAccount.ts';
import { Watchers } from './watchers.ts';

interface ImapOptions {
  pollIntervalMs?: number;
  loginTimeoutMs?: number;
  /** Called each time that an account has been brought in step. */
  onInStep?: (accountId: string) => void;
}

export function createImapService(
  mail: MailBase,
  { pollIntervalMs = 60_000, loginTimeoutMs, onInStep = () => {} }: ImapOptions = {},
): ImapService {
  const { store, helper } = mail;
  const connections = new Connections(mail, loginTimeoutMs);
  const inHand = new MessagesInHand(store);
  const threaded = new Set<string>();
  /** Messages that were moved on the server since the account was last read: nobody knows their new UIDs. */
  const displaced = new Map<string, string[]>();
  const runs = new Lines();
  /** Runs that have not begun yet; each serves everybody who has asked for one. */
  const waiting = new Map<string, Promise<{ folders: string[] }>>();

  function sync(accountId: string): Promise<{ folders: string[] }> {
    const next = waiting.get(accountId);
    if (next) return next;
    const run = runs.run(accountId, async () => {
      waiting.delete(accountId);
      inHand.runBegins(accountId);
      const moved = displaced.get(accountId);
      const context = { store, helper, connections, threaded, isInHand: inHand.has };
      const result = await syncAccount(context, accountId);
      if (displaced.get(accountId) === moved) displaced.delete(accountId);
      onInStep(accountId);
      return result;
    });
    waiting.set(accountId, run);
    return run;
  }

  async function applyOperation(operation: MailOperation): Promise<void> {
    const { messageIds = [] }: Partial<MailOperationPayload> = JSON.parse(operation.payload_json);
    const { account_id: accountId, type } = operation;
    const moved = displaced.get(accountId) ?? [];
    if (messageIds.some(id => moved.includes(id))) await sync(accountId);
    try {
      await applyOnServer({ store, connections, sync }, operation);
    } finally {
      // It may have happened although the answer got lost.
      if (type !== 'read' && type !== 'star') {
        displaced.set(accountId, [...(displaced.get(accountId) ?? []), ...messageIds]);
      }
    }
    inHand.arrived(accountId, messageIds);
  }

  const watchers = new Watchers({ store, connections, sync, pollIntervalMs });
  return {
    start() {
      store.run("UPDATE mail_accounts SET sync_status = 'idle' WHERE sync_status = 'syncing'");
      for (const { id, enabled } of store.all<AccountRow>('SELECT id, enabled FROM mail_accounts')) {
        // What an older version has put together differently; it needs no server.
        runs.run(id, () => rebuildThreads(store, helper, id)).catch(() => {});
        if (enabled) watchers.watch(id);
      }
    },
    async stop() {
      connections.stop();
      await Promise.all([watchers.stop(), runs.ended()]);
    },
    watch: accountId => watchers.watch(accountId),
    unwatch: accountId =>
      connections.shut(accountId, () => Promise.all([watchers.unwatch(accountId), runs.ended(accountId)])),
    testAccount: accountId => connections.use(accountId, async () => {}),
    async syncAccount(accountId) {
      const result = await sync(accountId);
      watchers.wake(accountId);
      return result;
    },
    applyOperation,
    async appendToSent(accountId, raw) {
      await appendToSent(store, connections, accountId, raw);
      // The user sees what was sent in its thread; if that fails, the next run brings it.
      sync(accountId).catch(() => {});
    },
    findInSent: (accountId, rfcMessageId) => findInSent(store, connections, accountId, rfcMessageId),
  };
}
