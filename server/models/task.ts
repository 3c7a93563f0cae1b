import { randomUUID } from 'node:crypto';
import { broadcast } from '../events/sse.ts';
import type { Task } from '../shared/records/jobs.ts';
import { queryAll, queryGet, queryRun } from './db.ts';

/** The oldest first; of every job when none is named. */
export function getTasks(jobId?: string | null): Task[] {
  return queryAll<Task>(`SELECT * FROM tasks WHERE job_id = COALESCE(?, job_id) ORDER BY created_at, rowid`, [
    jobId || null,
  ]);
}

export function getTask(id: string): Task | null {
  return queryGet<Task>('SELECT * FROM tasks WHERE id = ?', [id]);
}

export function createTask(
  fields: Pick<Task, 'title' | 'agent'> & { id?: string | null; jobId: string; description?: string | null },
): { id: string } {
  const { jobId, title, description, agent } = fields;
  const id = fields.id || randomUUID();
  queryRun('INSERT INTO tasks (id, job_id, title, description, agent) VALUES (?, ?, ?, ?, ?)', [
    id,
    jobId,
    title,
    description,
    agent,
  ]);
  broadcast('task_created', { id, jobId, title, agent });
  return { id };
}

export function updateTaskStatus(taskId: string, status: string): void {
  queryRun('UPDATE tasks SET status = ? WHERE id = ?', [status, taskId]);
  broadcast('task_updated', { taskId, status });
}

export function deleteTask(taskId: string): void {
  queryRun('DELETE FROM tasks WHERE id = ?', [taskId]);
  broadcast('task_deleted', { taskId });
}
