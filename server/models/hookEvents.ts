import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';
import type { HookEvent } from './hooks.ts';

/** Something that an agent is to be woken for. */
export interface HeardEvent {
  id: number;
  /** The row or mail that it is about. */
  subject: string | null;
  /** How often it has happened, where that is only counted. */
  count: number;
  event: HookEvent;
  /** The triggers that have led to it, the latest last. */
  triggers: string[];
  /** The turns that had been told and were broken off. */
  cutTasks: string[];
  /** How often turns have failed since it last happened, which may be because of this; */
  failures: number;
  /** and how often the backend has ended in one. */
  ends: number;
}

/** Of events that are about nothing that could be looked at later, so many are kept with what they say. */
const KEPT_WHOLE = 20;

/**
 * Keeps an event until the agent of its trigger has dealt with it. What happens to the same row or mail meanwhile is told
 * with it, as that is looked at anew.
 */
export function keepEvent(
  hookId: string,
  event: HookEvent,
  { subject, triggers = [] }: { subject: string | null; triggers?: string[] },
): void {
  if (subject === null && countOnly(hookId)) return;
  queryRun(
    `INSERT INTO hook_events (hook_id, subject, event_json, triggers_json) VALUES (?, ?, ?, ?)
      ON CONFLICT (hook_id, subject) WHERE fire_id IS NULL DO UPDATE SET failures = 0`,
    [hookId, subject, JSON.stringify(event), JSON.stringify(triggers)],
  );
}

/** Stands for the row where an agent looks through the table itself. */
const WHOLE_TABLE = '';

/** The only event that waits for a trigger whose agent looks through the table itself. */
export function keepNewestEvent(hookId: string, event: HookEvent): void {
  queryRun(
    `INSERT INTO hook_events (hook_id, subject, event_json) VALUES (?, ?, ?)
      ON CONFLICT (hook_id, subject) WHERE fire_id IS NULL
        DO UPDATE SET event_json = excluded.event_json, failures = 0`,
    [hookId, WHOLE_TABLE, JSON.stringify(event)],
  );
}

function countOnly(hookId: string): boolean {
  const isWaiting = 'hook_id = ? AND fire_id IS NULL AND subject IS NULL';
  const { count, last } = queryGet<{ count: number; last: number }>(
    `SELECT COUNT(*) AS count, MAX(id) AS last FROM hook_events WHERE ${isWaiting}`,
    [hookId],
  )!;
  if (count < KEPT_WHOLE) return false;
  queryRun('UPDATE hook_events SET count = count + 1 WHERE id = ?', [last]);
  return true;
}

export const hasWaitingEvents = (hookId: string): boolean =>
  queryGet('SELECT 1 FROM hook_events WHERE hook_id = ? AND fire_id IS NULL LIMIT 1', [hookId]) !== null;

/** What waits for the next wake of a trigger, the oldest first. */
export function listWaitingEvents(hookId: string): HeardEvent[] {
  type Row = Pick<HeardEvent, 'id' | 'subject' | 'count' | 'failures' | 'ends'> & {
    [json in 'event' | 'triggers' | 'cutTasks']: string;
  };
  return queryAll<Row>(
    `SELECT id, subject, count, failures, ends,
        event_json AS event, triggers_json AS triggers, cut_tasks_json AS cutTasks
      FROM hook_events WHERE hook_id = ? AND fire_id IS NULL ORDER BY id`,
    [hookId],
  ).map(({ event, triggers, cutTasks, ...row }) => ({
    ...row,
    event: JSON.parse(event),
    triggers: JSON.parse(triggers),
    cutTasks: JSON.parse(cutTasks),
  }));
}

/** The triggers for which something waits; `isCutOff` tells whether an agent had begun with some of it. */
export function listWaitingHooks(): { hookId: string; isCutOff: boolean; count: number }[] {
  return queryAll<{ hookId: string; isCutOff: number; count: number }>(
    `SELECT hook_id AS hookId, MAX(cut_tasks_json <> '[]') AS isCutOff, COUNT(*) AS count FROM hook_events
      WHERE fire_id IS NULL GROUP BY hook_id ORDER BY MIN(id)`,
  ).map(row => ({ ...row, isCutOff: row.isCutOff === 1 }));
}

/** So much is kept one by one of what waits for a trigger, which may rest for months. */
const KEPT_APART = 1000;

/** Keeps no more than the number of what agents would only be told as a number. */
export function countSurplus({ hookId, count }: { hookId: string; count: number }): void {
  if (count <= KEPT_APART + 1) return;
  const isNew = ({ cutTasks, failures }: HeardEvent) => cutTasks.length + failures === 0;
  const [first, ...others] = listWaitingEvents(hookId).slice(KEPT_APART).filter(isNew);
  if (!first || others.length === 0) return;
  const surplus = [first, ...others];
  runTransaction(() => {
    dropWaitingEvents(others);
    queryRun('UPDATE hook_events SET subject = NULL, count = ?, triggers_json = ? WHERE id = ?', [
      surplus.reduce((sum, event) => sum + event.count, 0),
      JSON.stringify([...new Set(surplus.flatMap(({ triggers }) => triggers))]),
      first.id,
    ]);
  });
}

/** A fire takes along what has waited. */
export function takeEvents(fireId: string, events: HeardEvent[]): void {
  queryRun('UPDATE hook_events SET fire_id = ? WHERE id IN (SELECT value FROM json_each(?))', [
    fireId,
    JSON.stringify(events.map(({ id }) => id)),
  ]);
}

/** The turn that had been told by a fire has failed. */
export const noteFailure = (fireId: string): void =>
  void queryRun('UPDATE hook_events SET failures = failures + 1 WHERE fire_id = ?', [fireId]);

/** The backend has ended in the turn that had been told by a fire. */
export const noteEnd = (fireId: string): void =>
  void queryRun('UPDATE hook_events SET ends = ends + 1 WHERE fire_id = ?', [fireId]);

/** Whether a fire has told nothing but what turns had failed with before. */
export const isRepeat = (fireId: string): boolean =>
  (queryGet<{ least: number | null }>('SELECT MIN(failures) AS least FROM hook_events WHERE fire_id = ?', [
    fireId,
  ])?.least ?? 0) > 0;

/** The user has seen to what made turns fail: what waits for that is told with all the rest. */
export const forgiveEvents = (hookId: string): void =>
  void queryRun('UPDATE hook_events SET failures = 0 WHERE hook_id = ? AND failures > 0', [hookId]);

/** The agent has dealt with what a fire had told it, or nobody needs to. */
export const dropEvents = (fireId: string): void =>
  void queryRun('DELETE FROM hook_events WHERE fire_id = ?', [fireId]);

export const dropWaitingEvents = (events: HeardEvent[]): void =>
  void queryRun('DELETE FROM hook_events WHERE id IN (SELECT value FROM json_each(?))', [
    JSON.stringify(events.map(({ id }) => id)),
  ]);

/**
 * What a fire had taken waits again, together with what waits for the same row or mail already. The turn that had been told is
 * named where there was one.
 */
export function returnEvents(fireId: string, cutTask: string | null = null): void {
  const waitsToo = `other.fire_id IS NULL AND other.hook_id = taken.hook_id AND other.subject = taken.subject`;
  runTransaction(() => {
    queryRun(
      `UPDATE hook_events AS taken SET
          cut_tasks_json = (SELECT json_group_array(task.value)
            FROM hook_events AS other, json_each(other.cut_tasks_json) AS task
            WHERE other.id = taken.id OR (${waitsToo})),
          failures = (SELECT MIN(failures) FROM hook_events AS other WHERE other.id = taken.id OR (${waitsToo}))
        WHERE fire_id = ?`,
      [fireId],
    );
    queryRun(
      `DELETE FROM hook_events AS other WHERE EXISTS
        (SELECT 1 FROM hook_events AS taken WHERE taken.fire_id = ? AND ${waitsToo})`,
      [fireId],
    );
    if (cutTask) {
      queryRun(
        `UPDATE hook_events SET cut_tasks_json = json_insert(cut_tasks_json, '$[#]', ?) WHERE fire_id = ?`,
        [cutTask, fireId],
      );
    }
    queryRun('UPDATE hook_events SET fire_id = NULL WHERE fire_id = ?', [fireId]);
  });
}

/** The fires that had taken events when the backend ended, with the turns that they had reached; the oldest first. */
export function listInterruptedFires(): { fireId: string; hookId: string; taskId: string | null }[] {
  return queryAll(
    `SELECT DISTINCT fire_id AS fireId, hook_events.hook_id AS hookId, task_id AS taskId FROM hook_events
      LEFT JOIN hook_fires ON hook_fires.id = fire_id WHERE fire_id IS NOT NULL ORDER BY hook_fires.rowid`,
  );
}
