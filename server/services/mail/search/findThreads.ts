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
}

/** The threads for which everything is true, the latest first. */
export function findThreads(
  db: Statements,
  { thread, message, cursor, limit }: ThreadSearch,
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
  return rows.map(row => ({ ...row, ...stateOf(db, row.id) }));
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
      `SELECT id AS latest_message_id, snippet, from_json FROM mail_messages WHERE thread_id = ?
       ORDER BY message_date DESC, id DESC LIMIT 1`,
      threadId,
    ),
  };
}
