import type { Database } from 'better-sqlite3';
import { addColumns } from './columns.ts';

/** Whether a message of the user waits. An index holds it, so a damaged row must not raise an error. */
export const STATE = `CASE WHEN json_valid(details_json) THEN details_json ->> '$.state' END`;
/** The task that a message became, of the user or from a chat platform; indexes hold it, too. */
export const QUESTION_TASK = `CASE WHEN json_valid(details_json) THEN details_json ->> '$.taskId' END`;

/**
 * The history that the page shows: chats, crew talk, notices and workflow messages. Replies that are being written lie
 * beside it, in case the backend is killed.
 */
export function createMessageTable(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS message_log (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL,
    job_id TEXT,
    task_id TEXT,
    from_agent TEXT,
    to_agent TEXT,
    content TEXT,
    crew_id TEXT,
    timestamp DATETIME DEFAULT CURRENT_TIMESTAMP,
    steps_json TEXT,
    thinking TEXT,
    segments_json TEXT,
    duration_ms INTEGER,
    details_json TEXT
  )`);
  addColumns(
    db,
    'message_log',
    'crew_id TEXT',
    'steps_json TEXT',
    'thinking TEXT',
    'segments_json TEXT',
    'duration_ms INTEGER',
    'details_json TEXT',
  );
  // As its readers sort, so that the newest messages of a chat are found at once in a history of years.
  for (const column of ['from_agent', 'to_agent', 'crew_id', 'type']) {
    db.exec(
      `CREATE INDEX IF NOT EXISTS idx_message_log_${column} ON message_log (${column}, julianday(timestamp))`,
    );
  }
  db.exec('CREATE INDEX IF NOT EXISTS idx_message_log_task ON message_log (task_id)');
  // What a start has to look for, without reading a history of years.
  db.exec(
    `CREATE INDEX IF NOT EXISTS idx_message_log_waiting ON message_log (id) WHERE ${STATE} = 'waiting'`,
  );
  db.exec(`CREATE INDEX IF NOT EXISTS idx_message_log_question ON message_log (${QUESTION_TASK})
    WHERE from_agent = 'dashboard'`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_message_log_brought ON message_log (${QUESTION_TASK})
    WHERE type = 'connector_message'`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_message_log_brought_to ON message_log (to_agent, julianday(timestamp))
    WHERE type = 'connector_message'`);
  nameTasks(db);
  db.exec(`CREATE TABLE IF NOT EXISTS running_replies (
    task_id TEXT,
    agent_id TEXT,
    crew_id TEXT,
    started_at TEXT,
    segments_json TEXT,
    PRIMARY KEY (task_id, agent_id)
  )`);
}

/**
 * Earlier versions didn't store which task a question from a chat platform became, so that nobody could tell its answer from
 * what the user has heard. The id of a task says when it was made: in the moment before its question was stored.
 */
function nameTasks(db: Database): void {
  const storedAt = `CAST(ROUND((julianday(question.timestamp) - 2440587.5) * 86400000) AS INTEGER)`;
  // The plus keeps all that the agent has ever said from being read for each question.
  db.exec(`UPDATE message_log AS question INDEXED BY idx_message_log_brought SET details_json = (
      SELECT json_object('taskId', task_id) FROM message_log AS answer
        WHERE task_id BETWEEN 'nr-' || (${storedAt} - 50) AND 'nr-' || (${storedAt} + 1)
          AND +answer.from_agent = question.to_agent ORDER BY task_id DESC LIMIT 1)
    WHERE type = 'connector_message' AND ${QUESTION_TASK} IS NULL AND details_json IS NULL`);
}
