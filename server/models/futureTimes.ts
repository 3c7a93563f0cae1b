import { queryGet, queryRun, runTransaction } from './db.ts';

/** What is shown or done in the order of these times, or once so much has passed since them. */
const COLUMNS: [table: string, ...columns: string[]][] = [
  ['message_log', 'timestamp'],
  ['jobs', 'created_at'],
  ['job_executions', 'started_at', 'completed_at'],
  ['hooks', 'created_at', 'last_fired_at'],
  ['hook_fires', 'fired_at'],
  ['spent_wakes', 'fired_at'],
  ['libraries', 'created_at'],
  ['token_usage_reports', 'next_retry_at'],
];
/** Where a clock that was ahead leaves its traces. */
const TRACES = ['message_log.timestamp', 'job_executions.started_at', 'hooks.last_fired_at'];
/** Of the newest rows; older ones were written when the clock was right. */
const LOOKED_AT = 100;

/** Whether something has happened in the future, as it seems after a clock was set back. */
export function hasFutureTimes(): boolean {
  return TRACES.some(trace => {
    const [table, column] = trace.split('.');
    return queryGet(
      `SELECT 1 FROM (SELECT ${column} AS time FROM ${table} ORDER BY rowid DESC LIMIT ${LOOKED_AT})
        WHERE julianday(time) > julianday('now', '+1 minute')`,
    );
  });
}

/** What has happened in the future has happened now, in the same order: what comes next comes after it. */
export function settleFutureTimes(): void {
  runTransaction(() => {
    for (const [table, ...columns] of COLUMNS) for (const column of columns) settle(table, column);
    // The page shows messages in the order in which they began.
    queryRun(`UPDATE message_log SET details_json = json_set(details_json, '$.startedAt', timestamp)
      WHERE julianday(details_json ->> '$.startedAt') > julianday('now')`);
  });
}

function settle(table: string, column: string): void {
  queryRun(
    `UPDATE ${table} SET ${column} = strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || (future.place / 1000.0) || ' seconds')
      FROM (SELECT rowid AS id, row_number() OVER (ORDER BY julianday(${column}) DESC, rowid DESC) AS place
        FROM ${table} WHERE julianday(${column}) > julianday('now')) AS future
      WHERE ${table}.rowid = future.id`,
  );
}
