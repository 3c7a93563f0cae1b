import type { UnfinishedAction } from '../../../shared/records/mail.ts';
import type { Statements } from '../database/statements.ts';

/** How long a mail shows that something could not be done. */
const FAILURE_SHOWN_MS = 24 * 60 * 60 * 1000;

/**
 * What the server hasn't done yet, or was not able to do, by the threads it is about. That a mail was read is nothing
 * that anybody waits for.
 */
export function unfinishedActions(db: Statements): Map<string, UnfinishedAction> {
  const rows = db.all<UnfinishedAction & { threadId: string }>(
    `SELECT m.thread_id AS threadId, o.type, o.status, o.last_error AS error
     FROM mail_operations o, json_each(o.payload_json, '$.messageIds') JOIN mail_messages m ON m.id = value
     WHERE o.status IN ('queued', 'failed') AND o.last_error IS NOT NULL
       AND (o.status = 'queued' OR o.updated_at > ?)
       AND NOT (o.type = 'read' AND o.payload_json ->> '$.value')
     ORDER BY o.rowid`,
    new Date(Date.now() - FAILURE_SHOWN_MS).toISOString(),
  );
  return new Map(rows.map(({ threadId, ...action }) => [threadId, action]));
}
