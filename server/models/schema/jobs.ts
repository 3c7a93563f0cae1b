import type { Database } from 'better-sqlite3';
import { NODE_ID, REPLACED_BY, RETURN_AGENT } from '../contextMembers.ts';
import { addColumns } from './columns.ts';

/** Jobs, the steps of their workflows, and each run of them. */
export function createJobTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS jobs (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    description TEXT,
    type TEXT DEFAULT 'one-time',
    status TEXT DEFAULT 'idle',
    plandeck_id TEXT,
    agent TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    schedule_type TEXT DEFAULT 'daily',
    schedule_days TEXT DEFAULT '[1,2,3,4,5]',
    schedule_times TEXT DEFAULT '["09:00"]',
    workflow_definition TEXT,
    crew_id TEXT,
    app_meta TEXT
  )`);
  addColumns(
    db,
    'jobs',
    'agent TEXT',
    `schedule_type TEXT DEFAULT 'daily'`,
    `schedule_days TEXT DEFAULT '[1,2,3,4,5]'`,
    `schedule_times TEXT DEFAULT '["09:00"]'`,
    'workflow_definition TEXT',
    'crew_id TEXT',
    'app_meta TEXT',
  );

  db.exec(`CREATE TABLE IF NOT EXISTS job_steps (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL,
    step_order INTEGER NOT NULL,
    step_type TEXT NOT NULL DEFAULT 'task',
    title TEXT NOT NULL,
    description TEXT,
    agent TEXT,
    plandeck_id TEXT,
    status TEXT DEFAULT 'pending',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    output TEXT,
    history TEXT DEFAULT '[]',
    transitions TEXT,
    node_id TEXT
  )`);
  addColumns(db, 'job_steps', 'output TEXT', `history TEXT DEFAULT '[]'`, 'transitions TEXT', 'node_id TEXT');
  db.exec('CREATE INDEX IF NOT EXISTS idx_job_steps_job ON job_steps (job_id, step_order)');

  db.exec(`CREATE TABLE IF NOT EXISTS tasks (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL,
    title TEXT NOT NULL,
    description TEXT,
    agent TEXT NOT NULL,
    status TEXT DEFAULT 'todo',
    step_index INTEGER,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);

  db.exec(`CREATE TABLE IF NOT EXISTS workflow_state (
    job_id TEXT PRIMARY KEY,
    status TEXT DEFAULT 'idle',
    current_step INTEGER DEFAULT 0,
    started_at DATETIME,
    completed_at DATETIME,
    execution_id TEXT,
    step_id TEXT
  )`);
  addColumns(db, 'workflow_state', 'execution_id TEXT');

  // What agents have changed for the steps of the run that goes on.
  db.exec(`CREATE TABLE IF NOT EXISTS step_actions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    job_id TEXT NOT NULL,
    step_id TEXT NOT NULL,
    tool TEXT NOT NULL,
    params TEXT NOT NULL,
    result TEXT,
    ok INTEGER NOT NULL DEFAULT 0
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_step_actions_job ON step_actions (job_id, step_id)');

  db.exec(`CREATE TABLE IF NOT EXISTS job_executions (
    id TEXT PRIMARY KEY,
    job_id TEXT NOT NULL,
    status TEXT DEFAULT 'running',
    started_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    completed_at DATETIME,
    steps_data TEXT,
    input_summary TEXT,
    context_json TEXT,
    closeout_status TEXT,
    closeout_message TEXT,
    handoff_task_id TEXT,
    closed_at DATETIME
  )`);
  addColumns(
    db,
    'job_executions',
    'input_summary TEXT',
    'context_json TEXT',
    'closeout_status TEXT',
    'closeout_message TEXT',
    'handoff_task_id TEXT',
    'closed_at DATETIME',
  );
  db.exec('CREATE INDEX IF NOT EXISTS idx_job_executions_handoff_task ON job_executions (handoff_task_id)');
  // As its readers sort, so that the newest run of a job is found at once among thousands.
  db.exec(`CREATE INDEX IF NOT EXISTS idx_job_executions_job
    ON job_executions (job_id, julianday(started_at))`);
  // All that the business map shows of the runs of its nodes.
  db.exec(`CREATE INDEX IF NOT EXISTS idx_job_executions_node ON job_executions
    (${NODE_ID}, julianday(started_at), id, job_id, status, closeout_status, ${RETURN_AGENT},
      ${REPLACED_BY})`);
  nameCurrentSteps(db);
}

/**
 * Earlier versions knew the step at which a run stands by its position alone, which stayed behind when others were added
 * or deleted. The record of the run tells which one it was. People also go back to such a version for a while.
 */
function nameCurrentSteps(db: Database): void {
  addColumns(db, 'workflow_state', 'step_id TEXT');
  db.exec(`CREATE TEMP VIEW step_places AS SELECT id, job_id,
    row_number() OVER (PARTITION BY job_id ORDER BY step_order, rowid) AS place FROM job_steps`);
  db.exec(`CREATE TEMP VIEW recorded_steps AS SELECT record.id AS run_id, step.key AS place,
    CASE WHEN type = 'object' THEN step.value ->> '$.stepId' END AS id
    FROM job_executions AS record, json_each(CASE WHEN json_valid(steps_data) THEN steps_data END) AS step`);
  const isLost = `(step_id IS NULL OR (step_id <> '' AND step_id NOT IN (SELECT id FROM job_steps)))`;
  // Of what followed then, the first that is still there.
  db.exec(`UPDATE workflow_state AS run SET step_id = (SELECT id FROM recorded_steps
      WHERE run_id = run.execution_id AND id IN (SELECT id FROM job_steps) AND place >= coalesce(
        (SELECT place FROM recorded_steps WHERE run_id = run.execution_id AND id = run.step_id), run.current_step - 1)
      ORDER BY place LIMIT 1)
    WHERE ${isLost} AND status IN ('error', 'cancelled')`);
  db.exec(`UPDATE workflow_state AS run SET step_id = step_places.id FROM step_places
    WHERE step_places.job_id = run.job_id AND place = current_step AND ${isLost}`);
  db.exec(`UPDATE workflow_state SET step_id = '' WHERE ${isLost}`);
  db.exec(`UPDATE workflow_state SET current_step = place FROM step_places
    WHERE step_places.id = step_id AND status <> 'completed'`);
  db.exec('DROP VIEW step_places; DROP VIEW recorded_steps');
}
