import type { RunningReply } from '../shared/records/chat.ts';
import { queryAll, queryRun } from './db.ts';

/** Replaces what is kept of a reply that is still being written; answers its length. */
export function saveRunningReply({ taskId, agentId, crewId, startedAt, segments }: RunningReply): number {
  const json = JSON.stringify(segments);
  queryRun('INSERT OR REPLACE INTO running_replies VALUES (?, ?, ?, ?, ?)', [
    taskId,
    agentId,
    crewId,
    startedAt,
    json,
  ]);
  return json.length;
}

/** Of one speaker, or of all in the task. */
export function deleteRunningReply(taskId: string, agentId: string | null = null): void {
  queryRun('DELETE FROM running_replies WHERE task_id = ? AND agent_id = COALESCE(?, agent_id)', [
    taskId,
    agentId,
  ]);
}

/** What a backend that was killed has left. */
export function listRunningReplies(): RunningReply[] {
  const rows = queryAll<{ [column: string]: string }>('SELECT * FROM running_replies ORDER BY started_at');
  return rows.map(row => ({
    taskId: row.task_id!,
    agentId: row.agent_id!,
    crewId: row.crew_id ?? null,
    startedAt: row.started_at!,
    segments: JSON.parse(row.segments_json!),
  }));
}
