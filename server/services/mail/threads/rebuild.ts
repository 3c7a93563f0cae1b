import type { MailDatabase } from '../database/index.ts';
import { storedList } from '../storedList.ts';
import { groupMessages, type ThreadedMessage } from './group.ts';

interface Row extends ThreadedMessage {
  subject: string;
  date: string;
}

interface ThreadRow {
  id: string;
  subject: string | null;
  created_at: string;
  updated_at: string;
}

/** Regroups all messages of an account; only what has changed is written. */
export function rebuildThreads(store: MailDatabase, accountId: string): void {
  store.transaction(() => {
    const stored = new Map(
      store
        .all<ThreadRow>(
          'SELECT id, subject, created_at, updated_at FROM mail_threads WHERE account_id = ?',
          accountId,
        )
        .map(thread => [thread.id, thread]),
    );
    for (const { id, messages } of groupMessages(accountId, readMessages(store, accountId))) {
      const { subject, date: createdAt } = messages[0]!;
      const updatedAt = messages.at(-1)!.date;
      const before = stored.get(id);
      stored.delete(id);
      const isSame =
        before?.subject === subject && before.created_at === createdAt && before.updated_at === updatedAt;
      if (!isSame) {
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
      for (const message of messages) {
        if (message.threadId === id) continue;
        store.run('UPDATE mail_messages SET thread_id = ? WHERE id = ?', id, message.id);
      }
    }
    for (const id of stored.keys()) store.run('DELETE FROM mail_threads WHERE id = ?', id);
  });
}

function readMessages(store: MailDatabase, accountId: string): Row[] {
  const rows = store.all<Row & { referencesJson: string; inReplyTo: string | null }>(
    `SELECT id, message_key AS messageKey, rfc_message_id AS rfcMessageId, in_reply_to AS inReplyTo,
       references_json AS referencesJson, normalized_subject AS normalizedSubject, thread_id AS threadId,
       subject, message_date AS date
     FROM mail_messages WHERE account_id = ? ORDER BY message_date, id`,
    accountId,
  );
  return rows.map(({ referencesJson, inReplyTo, ...row }) => {
    const references = referencesJson === '[]' ? [] : storedList<string>(referencesJson);
    if (inReplyTo) references.push(inReplyTo);
    return { ...row, references };
  });
}
