import { randomUUID } from 'node:crypto';
import { broadcast } from '../events/sse.ts';
import type { AppMeta } from '../shared/records/apps.ts';
import type { Job, JobRow } from '../shared/records/jobs.ts';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';
import { noteDeletedApp } from './formerApps.ts';
import { changedSchedule, newSchedule, readSchedule, type ScheduleFields } from './jobSchedule.ts';
import { countSteps, deleteStepsForJob } from './jobSteps.ts';
import { readRecord } from './jsonColumns.ts';
import { keepAppNameOnMap, keepNameOnMap, renameOnMap } from './map/lastNames.ts';

/** Members that are absent or null keep the stored value, except where null has a meaning of its own. */
export interface JobFields extends ScheduleFields {
  title?: string | null;
  description?: string | null;
  type?: string | null;
  plandeckId?: string | null;
  plandeck?: string | null;
  agent?: string | null;
  agentId?: string | null;
  crewId?: string | null;
  crew_id?: string | null;
  /** Null removes it. */
  appMeta?: AppMeta | null;
}

/** The newest first. */
export function getAllJobs(): Job[] {
  return queryAll<JobRow>('SELECT * FROM jobs ORDER BY created_at DESC, rowid DESC').map(asJob);
}

/** All jobs but the inside of mini apps: their shells and the workflow copies that belong to them. */
export function getVisibleJobs(): Job[] {
  const rows = queryAll<JobRow>(
    `SELECT * FROM jobs WHERE id NOT IN (SELECT workflow_job_id FROM app_workflows)
      ORDER BY created_at DESC, rowid DESC`,
  );
  return rows.map(asJob).filter(job => job.appMeta?.container !== true);
}

export function getJob(id: string): Job | null {
  const row = queryGet<JobRow>('SELECT * FROM jobs WHERE id = ?', [id]);
  return row && asJob(row);
}

export function createJob(fields: JobFields & { id?: string | null; title: string }): { id: string } {
  const { title, description = null, appMeta } = fields;
  const id = fields.id || randomUUID();
  const type = fields.type || 'one-time';
  const crewId = fields.crewId ?? fields.crew_id ?? null;
  const schedule = newSchedule(type, fields);
  queryRun(
    `INSERT INTO jobs (id, title, description, type, status, plandeck_id, agent, crew_id, app_meta, schedule_type,
      schedule_days, schedule_times) VALUES (?, ?, ?, ?, 'idle', ?, ?, ?, ?, ?, ?, ?)`,
    [
      id,
      title,
      description,
      type,
      fields.plandeckId ?? fields.plandeck,
      fields.agent ?? fields.agentId,
      crewId,
      jsonOrNull(appMeta),
      schedule.schedule_type,
      schedule.schedule_days,
      schedule.schedule_times,
    ],
  );
  broadcast('job_created', { id, title, description, type, status: 'idle', crewId });
  return { id };
}

/** Answers the job as it is afterwards, or null when there is none. */
export function updateJob(id: string, changes: JobFields & { status?: string | null }): Job | null {
  const stored = queryGet<JobRow>('SELECT * FROM jobs WHERE id = ?', [id]);
  if (!stored) return null;
  const type = changes.type ?? stored.type;
  const schedule = changedSchedule(type, stored, changes);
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
      schedule.schedule_type,
      schedule.schedule_days,
      schedule.schedule_times,
      id,
    ],
  );
  const job = getJob(id)!;
  renameOnMap(id, shownTitle(asJob(stored)), shownTitle(job));
  broadcast('job_updated', { jobId: id, status: job.status, definitionUpdated: true });
  return job;
}

/** Where a run stands; who changes it tells the clients. */
export function setJobStatus(id: string, status: 'idle' | 'in-progress' | 'done'): void {
  queryRun('UPDATE jobs SET status = ? WHERE id = ?', [status, id]);
}

/**
 * Removes the job with its steps, tasks and state, and the workflow copies that belong to it as an app. Its runs
 * stay.
 */
export function deleteJob(id: string): void {
  runTransaction(() => {
    const copies = queryAll<{ workflow_job_id: string }>(
      'SELECT workflow_job_id FROM app_workflows WHERE app_job_id = ?',
      [id],
    );
    queryRun('DELETE FROM app_workflows WHERE app_job_id = ? OR workflow_job_id = ?', [id, id]);
    for (const jobId of [...copies.map(copy => copy.workflow_job_id), id]) {
      queryRun('DELETE FROM tasks WHERE job_id = ?', [jobId]);
      queryRun('DELETE FROM workflow_state WHERE job_id = ?', [jobId]);
      deleteStepsForJob(jobId);
      const job = getJob(jobId);
      if (job?.appMeta?.published) keepAppNameOnMap(jobId, appTitle(job));
      keepNameOnMap(jobId, job ? shownTitle(job) : '');
      queryRun('DELETE FROM jobs WHERE id = ?', [jobId]);
      broadcast('job_deleted', { id: jobId });
      if (!job?.appMeta?.published) continue;
      noteDeletedApp(jobId);
      broadcast('app_deleted', { appId: jobId });
    }
  });
}

/** Renaming a mini app changes its record alone. A published job has a title of its own on the board. */
export const shownTitle = ({ title, appMeta }: Job): string =>
  (appMeta?.container === true && appMeta.title) || title;

/** The same job as a mini app. */
export const appTitle = ({ title, appMeta }: Job): string => appMeta?.title || title;

function asJob(row: JobRow): Job {
  return {
    ...row,
    plandeckId: row.plandeck_id,
    plandeck: row.plandeck_id,
    agentId: row.agent,
    crewId: row.crew_id,
    appMeta: readRecord<AppMeta>(row.app_meta),
    ...readSchedule(row),
    lastExecution: queryGet(
      `SELECT id, status, started_at, completed_at FROM job_executions WHERE job_id = ?
        ORDER BY julianday(started_at) DESC, rowid DESC LIMIT 1`,
      [row.id],
    ),
    stepCount: countSteps(row.id),
  };
}

function jsonOrNull(value: object | null | undefined): string | null {
  return value ? JSON.stringify(value) : null;
}
