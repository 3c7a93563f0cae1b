import type { MailDatabase } from '../database/index.ts';
import type { MailHelper } from '../helper/index.ts';

/** Regroups the messages of an account; only what has changed is written. */
export async function rebuildThreads(
  store: MailDatabase,
  helper: MailHelper,
  accountId: string,
): Promise<void> {
  const { threads, gone, moved } = await helper.planThreads(accountId);
  store.transaction(() => {
    for (const { id, subject, created_at: createdAt, updated_at: updatedAt } of threads) {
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
    }
    for (const [messageId, threadId] of moved) {
      store.run('UPDATE mail_messages SET thread_id = ? WHERE id = ?', threadId, messageId);
    }
    for (const id of gone) store.run('DELETE FROM mail_threads WHERE id = ?', id);
  });
}
