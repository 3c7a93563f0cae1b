import { broadcast } from '../events/sse.ts';
import { queryAll, queryGet, queryRun } from './db.ts';
import { deleteStepsForJob } from './jobSteps.ts';

const WORKDAYS = [1, 2, 3, 4, 5];
const WHOLE_WEEK = [1, 2, 3, 4, 5, 6, 0];
const DEFAULT_TIMES = ['09:00'];

interface JobRow {
  id: string;
  title: string;
  description: string | null;
  type: 'one-time' | 'recurring';
  status: string;
  plandeck_id: string | null;
  agent: string | null;
  created_at: string;
  schedule_type: string | null;
  schedule_days: string | null;
  schedule_times: string | null;
  workflow_definition: string | null;
  crew_id: string | null;
  app_meta: string | null;
}

/** A job as the API answers it: the columns and the same values under the names of the page. */
export interface Job extends JobRow {
  plandeckId: string | null;
  plandeck: string | null;
  agentId: string | null;
  crewId: string | null;
  appMeta: Record<string, unknown> | null;
  scheduleType: string | null;
  /** 0 is Sunday. */
  scheduleDays: number[];
  scheduleTimes: string[];
  lastExecution: { status: string; started_at: string; completed_at: string | null } | null;
}

/** Members that are absent or null keep the stored value, except where null has a meaning of its own. */
export interface JobChanges {
  title?: string;
  description?: string;
  status?: string;
  type?: 'one-time' | 'recurring';
  plandeckId?: string;
  plandeck?: string;
  agent?: string;
  agentId?: string;
  crewId?: string;
  crew_id?: string;
  /** Null removes it. */
  appMeta?: Record<string, unknown> | null;
  scheduleType?: string;
  /** An empty list or null means every day. */
  scheduleDays?: number[] | null;
  /** Null restores the default. */
  scheduleTimes?: string[] | null;
}

export function getJob(id: string): Job | null {
  const row = queryGet<JobRow>('SELECT * FROM jobs WHERE id = ?', [id]);
  return row && asJob(row);
}

/** Answers the job as it is afterwards, or null when there is none. */
export function updateJob(id: string, changes: JobChanges): Job | null {
  const stored = queryGet<JobRow>('SELECT * FROM jobs WHERE id = ?', [id]);
  if (!stored) return null;
  const type = changes.type ?? stored.type;
  const schedule =
    type === 'recurring' ? newSchedule(stored, changes) : { type: null, days: null, times: null };
  queryRun(
    `UPDATE jobs SET title = ?, description = ?, status = ?, type = ?, plandeck_id = ?, agent = ?, crew_id = ?,
      app_meta = ?, schedule_type = ?, schedule_days = ?, schedule_times = ? WHERE id = ?`,
    [
      changes.title ?? stored.title,
      changes.description ?? stored.description,
      changes.status ?? stored.status,
      type,
      changes.plandeckId ?? changes.plandeck ?? stored.plandeck_id,
      changes.agent ?? changes.agentId ?? stored.agent,
      changes.crewId ?? changes.crew_id ?? stored.crew_id,
      'appMeta' in changes ? jsonOrNull(changes.appMeta) : stored.app_meta,
      schedule.type,
      schedule.days,
      schedule.times,
      id,
    ],
  );
  const job = getJob(id)!;
  broadcast('job_updated', { jobId: id, status: job.status, definitionUpdated: true });
  return job;
}

/** Removes the job with its steps, tasks and state, and the workflow copies that belong to it as an app. */
export function deleteJob(id: string): void {
  const copies = queryAll<{ workflow_job_id: string }>(
    'SELECT workflow_job_id FROM app_workflows WHERE app_job_id = ?',
    [id],
  );
  queryRun('DELETE FROM app_workflows WHERE app_job_id = ? OR workflow_job_id = ?', [id, id]);
  for (const jobId of [...copies.map(copy => copy.workflow_job_id), id]) {
    queryRun('DELETE FROM tasks WHERE job_id = ?', [jobId]);
    queryRun('DELETE FROM workflow_state WHERE job_id = ?', [jobId]);
    deleteStepsForJob(jobId);
    queryRun('DELETE FROM jobs WHERE id = ?', [jobId]);
    broadcast('job_deleted', { id: jobId });
  }
}

function asJob(row: JobRow): Job {
  const isRecurring = row.type === 'recurring';
  return {
    ...row,
    plandeckId: row.plandeck_id,
    plandeck: row.plandeck_id,
    agentId: row.agent,
    crewId: row.crew_id,
    appMeta: parsed<Record<string, unknown> | null>(row.app_meta, null),
    scheduleType: isRecurring ? row.schedule_type : null,
    scheduleDays: isRecurring ? parsed(row.schedule_days, WORKDAYS) : [],
    scheduleTimes: isRecurring ? parsed(row.schedule_times, DEFAULT_TIMES) : [],
    lastExecution: queryGet(
      `SELECT status, started_at, completed_at FROM job_executions WHERE job_id = ?
        ORDER BY julianday(started_at) DESC, rowid DESC`,
      [row.id],
    ),
  };
}

function newSchedule(stored: JobRow, { scheduleType, scheduleDays, scheduleTimes }: JobChanges) {
  const days = scheduleDays?.length ? scheduleDays : WHOLE_WEEK;
  const times = scheduleTimes ?? DEFAULT_TIMES;
  return {
    type: scheduleType ?? stored.schedule_type ?? 'daily',
    days:
      scheduleDays === undefined ? stored.schedule_days || JSON.stringify(WORKDAYS) : JSON.stringify(days),
    times:
      scheduleTimes === undefined
        ? stored.schedule_times || JSON.stringify(DEFAULT_TIMES)
        : JSON.stringify(times),
  };
}

function parsed<Value>(text: string | null, fallback: Value): Value {
  try {
    return text ? JSON.parse(text) : fallback;
  } catch {
    return fallback;
  }
}

function jsonOrNull(value: object | null | undefined): string | null {
  return value ? JSON.stringify(value) : null;
}
