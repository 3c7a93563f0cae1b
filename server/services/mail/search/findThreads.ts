import type { UnfinishedAction } from '../../../shared/records/mail.ts';
import { unfinishedActions } from '../actions/unfinished.ts';
import type { Flag } from '../database/rows.ts';
import type { Statements } from '../database/statements.ts';
import type { Cursor } from './cursor.ts';

/** A part of a WHERE clause with its values; its text is made of constants only. */
export type Condition = [sql: string, ...values: string[]];

export interface ThreadSearch {
  /** What is asked of the thread `t`. */
  thread: Condition[];
  /** What is asked of one and the same message `m` of it. */
  message: Condition[];
  /** The folder `f` that is listed. */
  folder?: Condition;
  cursor?: Cursor;
  limit: number;
}

export interface ThreadListRow extends ThreadRow, ThreadState {}

interface ThreadRow {
  id: string;
  account_id: string;
  subject: string | null;
  updated_at: string;
}

interface ThreadState {
  message_count: number;
  unread_count: number;
  is_starred: Flag;
  has_attachments: Flag;
  latest_message_id: string;
  snippet: string;
  from_json: string;
  to_json: string;
  unfinished?: UnfinishedAction;
}

/** The threads for which everything is true, the latest first. */
export function findThreads(
  db: Statements,
  { thread, message, folder, cursor, limit }: ThreadSearch,
): ThreadListRow[] {
  const conditions = [...thread];
  if (message.length > 0) {
    const found = `t.id IN (SELECT m.thread_id FROM mail_messages m WHERE ${allOf(message)})`;
    conditions.push([found, ...valuesOf(message)]);
  }
  if (cursor) conditions.push(['(t.updated_at, t.id) < (?, ?)', cursor.updatedAt, cursor.id]);
  const rows = db.all<ThreadRow>(
    `SELECT id, account_id, subject, updated_at FROM mail_threads t WHERE ${allOf(conditions)}
     ORDER BY updated_at DESC, id DESC LIMIT ?`,
    ...valuesOf(conditions),
    limit,
  );
  const unfinished = unfinishedActions(db);
  return rows.map(row => ({
    ...row,
    ...stateOf(db, row.id),
    ...(folder && recipientsIn(db, row.id, folder)),
    unfinished: unfinished.get(row.id),
  }));
}

const allOf = (conditions: Condition[]): string =>
  conditions.map(([sql]) => `(${sql})`).join(' AND ') || 'TRUE';
const valuesOf = (conditions: Condition[]): string[] => conditions.flatMap(([, ...values]) => values);

function stateOf(db: Statements, threadId: string): ThreadState {
  return {
    ...db.get<ThreadState>(
      `SELECT count(*) AS message_count, sum(is_read = 0) AS unread_count, max(is_starred) AS is_starred,
         max(has_attachments) AS has_attachments FROM mail_messages WHERE thread_id = ?`,
      threadId,
    )!,
    ...db.get<ThreadState>(
      `SELECT id AS latest_message_id, snippet, from_json, to_json FROM mail_messages WHERE thread_id = ?
       ORDER BY message_date DESC, id DESC LIMIT 1`,
      threadId,
    ),
  };
}

/** Those of the newest message of a thread that lies in a folder. */
function recipientsIn(
  db: Statements,
  threadId: string,
  [folder, ...values]: Condition,
): Pick<ThreadState, 'to_json'> | undefined {
  return db.get(
    `SELECT m.to_json FROM mail_messages m JOIN mail_places p ON p.message_id = m.id
     JOIN mail_folders f ON f.id = p.folder_id WHERE m.thread_id = ? AND ${folder}
     ORDER BY m.message_date DESC, m.id DESC LIMIT 1`,
    threadId,
    ...values,
  );
}
