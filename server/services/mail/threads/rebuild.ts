import { setImmediate } from 'node:timers/promises';
import type { MailDatabase } from '../database/index.ts';
import type { MailHelper } from '../helper/index.ts';

/** A long transaction keeps everybody waiting. */
const WRITTEN_AT_ONCE = 500;

/**
 * Regroups the messages of an account; only what has changed is written. After each part every message has its thread,
 * so what a killed backend leaves undone is done by the next call. Must not run twice at once for an account.
 */
export async function rebuildThreads(
  store: MailDatabase,
  helper: MailHelper,
  accountId: string,
): Promise<void> {
  const { threads, gone, moved } = await helper.planThreads(accountId);
  const writes = [
    ...threads.map(({ id, subject, created_at: createdAt, updated_at: updatedAt }) => () => {
      store.run(
        `INSERT INTO mail_threads (id, account_id, subject, created_at, updated_at) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET subject = excluded.subject, created_at = excluded.created_at,
           updated_at = excluded.updated_at`,
        id,
        accountId,
        subject,
        createdAt,
        updatedAt,
      );
    }),
    ...moved.map(([messageId, threadId]) => () => {
      store.run('UPDATE mail_messages SET thread_id = ? WHERE id = ?', threadId, messageId);
    }),
    () => {
      // An answer that is being written stays with what it answers.
      if (moved.length > 0) followAnswered(store, accountId);
    },
    ...gone.map(id => () => {
      store.run('DELETE FROM mail_threads WHERE id = ?', id);
    }),
  ];
  for (let start = 0; start < writes.length; start += WRITTEN_AT_ONCE) {
    if (start > 0) await setImmediate();
    store.transaction(() => {
      for (const write of writes.slice(start, start + WRITTEN_AT_ONCE)) write();
    });
  }
}

function followAnswered(store: MailDatabase, accountId: string): void {
  store.run(
    `UPDATE mail_drafts SET thread_id = coalesce((
       SELECT m.thread_id FROM mail_messages m
       WHERE m.account_id = mail_drafts.account_id AND m.rfc_message_id = mail_drafts.in_reply_to), thread_id)
     WHERE account_id = ? AND in_reply_to IS NOT NULL`,
    accountId,
  );
}
