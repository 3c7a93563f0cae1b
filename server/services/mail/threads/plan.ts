import type { MailAddress } from '../../../shared/records/mail.ts';
import type { Statements } from '../database/statements.ts';
import { storedList } from '../storedList.ts';
import { groupMessages, type ThreadedMessage } from './group.ts';

export interface ThreadRow {
  id: string;
  subject: string;
  created_at: string;
  updated_at: string;
}

/** How the stored threads of an account differ from what its messages say now. */
export interface ThreadChanges {
  threads: ThreadRow[];
  /** Threads without messages. */
  gone: string[];
  /** Messages by their id, with the thread that they belong to. */
  moved: [messageId: string, threadId: string][];
}

interface MessageRow extends ThreadedMessage {
  /** What the message has stored, be there such a thread or not. */
  storedThreadId: string | null;
}

/** Groups all messages of an account anew, which takes a while for a large one. */
export function planThreads(db: Statements, accountId: string): ThreadChanges {
  const stored = new Map(
    db
      .all<ThreadRow>(
        'SELECT id, subject, created_at, updated_at FROM mail_threads WHERE account_id = ?',
        accountId,
      )
      .map(thread => [thread.id, thread]),
  );
  const changes: ThreadChanges = { threads: [], gone: [], moved: [] };
  const found = groupMessages(accountId, readMessages(db, accountId, new Set(stored.keys())));
  for (const { id, messages } of found) {
    const [first] = messages as [MessageRow];
    const thread = { id, subject: first.subject, created_at: first.date, updated_at: messages.at(-1)!.date };
    if (!isSame(thread, stored.get(id))) changes.threads.push(thread);
    for (const message of messages) {
      if (message.storedThreadId !== id) changes.moved.push([message.id, id]);
    }
    stored.delete(id);
  }
  changes.gone = [...stored.keys()];
  return changes;
}

function isSame(a: ThreadRow, b: ThreadRow | undefined): boolean {
  return a.subject === b?.subject && a.created_at === b.created_at && a.updated_at === b.updated_at;
}

type People = Record<'fromJson' | 'replyToJson' | 'toJson' | 'ccJson', string>;

function readMessages(db: Statements, accountId: string, threads: Set<string>): MessageRow[] {
  const rows = db.all<MessageRow & People & { referencesJson: string; inReplyTo: string | null }>(
    `SELECT id, message_key AS messageKey, rfc_message_id AS rfcMessageId, in_reply_to AS inReplyTo,
       references_json AS referencesJson, thread_id AS storedThreadId, subject, from_json AS fromJson,
       to_json AS toJson, cc_json AS ccJson, reply_to_json AS replyToJson, message_date AS date
     FROM mail_messages WHERE account_id = ? ORDER BY message_date, id`,
    accountId,
  );
  return rows.map(({ referencesJson, inReplyTo, fromJson, replyToJson, toJson, ccJson, ...row }) => {
    const references = referencesJson === '[]' ? [] : storedList<string>(referencesJson);
    if (inReplyTo) references.push(inReplyTo);
    const { storedThreadId } = row;
    // A new message names the thread that it would begin, which there may never be.
    const threadId = storedThreadId && threads.has(storedThreadId) ? storedThreadId : null;
    const [authors, recipients] = [addressesIn(fromJson, replyToJson), addressesIn(toJson, ccJson)];
    return { ...row, references, authors, recipients, threadId };
  });
}

const addressesIn = (...lists: string[]): string[] =>
  lists.flatMap(json =>
    json === '[]' ? [] : storedList<MailAddress>(json).map(({ address }) => address.toLowerCase()),
  );
