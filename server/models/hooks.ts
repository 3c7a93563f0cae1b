import { randomUUID } from 'node:crypto';
import type { DeliveryMode, FireStatus, Hook, HookFire, HookType } from '../shared/records/hooks.ts';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';
import { readRecord } from './jsonColumns.ts';
import { keepNameOnMap } from './map/lastNames.ts';

/** So many of its newest fires are kept of each trigger. */
const FIRES_KEEP = 50;

/** A live event that wakes an agent. */
export interface HookEvent {
  event: string;
  data: unknown;
}

interface HookRow {
  id: string;
  agent_id: string;
  description: string;
  type: HookType;
  config_json: string;
  instruction: string;
  enabled: number;
  fire_count: number;
  last_fired_at: string | null;
  consecutive_failures: number;
  created_at: string;
  updated_at: string;
  origin: string | null;
  delivery_mode: DeliveryMode | null;
}

interface NewHook
  extends Pick<Hook, 'agentId' | 'description' | 'type' | 'instruction' | 'origin' | 'deliveryMode'> {
  configJson: string;
  /** ISO 8601. */
  createdAt: string;
}

/** Members that are absent keep their value, but for `rests`. */
export type HookChanges = Partial<
  Pick<
    Hook,
    | 'description'
    | 'config'
    | 'instruction'
    | 'enabled'
    | 'deliveryMode'
    | 'lastFiredAt'
    | 'consecutiveFailures'
    | 'updatedAt'
  >
> & {
  /** It is paused by its own failures, and goes on hearing what happens. */
  rests?: boolean;
};

/** The newest first; of every agent when none is named. */
export function listHooks(agentId: string | null = null): Hook[] {
  return queryAll<HookRow>(
    'SELECT * FROM hooks WHERE agent_id = COALESCE(?, agent_id) ORDER BY julianday(created_at) DESC, rowid DESC',
    [agentId],
  ).map(asHook);
}

export function listEnabledHooks(type: HookType): Hook[] {
  const rows = queryAll<HookRow>('SELECT * FROM hooks WHERE enabled = 1 AND type = ? ORDER BY rowid', [type]);
  return rows.map(asHook);
}

/** The triggers that wait for events, with those that are paused by their own failures. */
export function listHearingHooks(): Hook[] {
  const rows = queryAll<HookRow>(
    `SELECT * FROM hooks WHERE type = 'event' AND (enabled OR rests) ORDER BY rowid`,
  );
  return rows.map(asHook);
}

/** The triggers that watch tables for a node of the business map. */
export function listNodeHooks(nodeId: string): Hook[] {
  const origins = [`auto:${nodeId}`, `suggested:${nodeId}`];
  return queryAll<HookRow>('SELECT * FROM hooks WHERE origin IN (?, ?)', origins).map(asHook);
}

export function getHook(id: string): Hook | null {
  const row = queryGet<HookRow>('SELECT * FROM hooks WHERE id = ?', [id]);
  return row && asHook(row);
}

export function createHook(hook: NewHook): Hook {
  const id = randomUUID();
  queryRun(
    `INSERT INTO hooks (id, agent_id, description, type, config_json, instruction, origin, delivery_mode,
      created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      id,
      hook.agentId,
      hook.description,
      hook.type,
      hook.configJson,
      hook.instruction,
      hook.origin,
      hook.deliveryMode,
      hook.createdAt,
      hook.createdAt,
    ],
  );
  return getHook(id)!;
}

/** Answers the trigger as it is afterwards, or null when there is none. */
export function changeHook(id: string, { rests = false, ...changes }: HookChanges): Hook | null {
  const stored = getHook(id);
  if (!stored) return null;
  const hook = { ...stored, ...changes };
  queryRun(
    `UPDATE hooks SET description = ?, config_json = COALESCE(?, config_json), instruction = ?, enabled = ?,
      delivery_mode = ?, last_fired_at = ?, consecutive_failures = ?, updated_at = ?, rests = IIF(?, ?, rests)
      WHERE id = ?`,
    [
      hook.description,
      changes.config && JSON.stringify(changes.config),
      hook.instruction,
      Number(hook.enabled),
      hook.deliveryMode,
      hook.lastFiredAt,
      hook.consecutiveFailures,
      hook.updatedAt,
      Number(changes.enabled !== undefined),
      Number(rests),
      id,
    ],
  );
  return hook;
}

/** Removes triggers with all that is kept of their fires, but for how often they have woken their agents lately. */
export function deleteHooks(hooks: Hook[]): void {
  runTransaction(() => {
    keepSpentWakes(hooks);
    for (const { id, description } of hooks) {
      keepNameOnMap(id, description);
      deleteFires('hook_id = ?', [id]);
      queryRun('DELETE FROM hook_events WHERE hook_id = ?', [id]);
      queryRun('DELETE FROM hooks WHERE id = ?', [id]);
    }
  });
}

export interface FireRow extends Omit<HookFire, 'retryable'> {
  /** Only of triggers that watch a table for a node, like what follows. */
  node_id: string | null;
  /** JSON of the `HookEvent`. */
  event_json: string | null;
  /** JSON of what the agent had to know. */
  knowledge_json: string | null;
  /** The failed fire that this one repeats; a fire is repeated once at most. */
  retry_of: string | null;
}

export type NewFire = Pick<FireRow, 'id' | 'hook_id' | 'fired_at' | 'status'> & Partial<FireRow>;

/**
 * Keeps a fire, in the place of the oldest one when there are many, and that its trigger has fired. False for one that was
 * deleted while its agent was told.
 */
export function addFire(fire: NewFire): boolean {
  const { hook_id: hookId, fired_at: firedAt } = fire;
  return runTransaction(() => {
    const { changes } = queryRun(
      'UPDATE hooks SET fire_count = fire_count + 1, last_fired_at = ?, updated_at = ? WHERE id = ?',
      [firedAt, firedAt, hookId],
    );
    if (changes === 0) return false;
    queryRun(
      `INSERT INTO hook_fires (id, hook_id, fired_at, status, task_id, node_id, event_json, retry_of)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      [fire.id, hookId, firedAt, fire.status, fire.task_id, fire.node_id, fire.event_json, fire.retry_of],
    );
    deleteFires(
      `id IN (SELECT id FROM hook_fires WHERE hook_id = ? ORDER BY fired_at DESC, rowid DESC LIMIT -1 OFFSET ?)`,
      [hookId, FIRES_KEEP],
    );
    return true;
  });
}

/** Answers whether the fire is still there. */
export function setFireKnowledge(id: string, knowledge: object | null): boolean {
  const { changes } = queryRun('UPDATE hook_fires SET knowledge_json = ? WHERE id = ?', [
    knowledge && JSON.stringify(knowledge),
    id,
  ]);
  return changes > 0;
}

/** Answers whether the fire is there already. */
export function setFireTask(id: string, taskId: string): boolean {
  const sql = `UPDATE hook_fires SET status = 'sent', task_id = ? WHERE id = ?`;
  return queryRun(sql, [taskId, id]).changes > 0;
}

export function endFire(id: string, status: FireStatus, note: string | null = null): void {
  queryRun('UPDATE hook_fires SET status = ?, note = ? WHERE id = ?', [status, note, id]);
}

/** No turn outlives the backend, so nothing will be heard any more of fires that had no end. */
export function endInterruptedFires(note: string): void {
  queryRun(`UPDATE hook_fires SET status = 'error', note = ? WHERE status IN ('pending', 'sent')`, [note]);
}

const RETRYABLE = `status = 'error' AND COALESCE(task_id, '') = '' AND node_id IS NOT NULL AND event_json IS NOT NULL
  AND NOT EXISTS (SELECT 1 FROM hook_fires AS retry WHERE retry.retry_of = hook_fires.id)`;

/** The newest first. */
export function listFires(hookId: string, limit = FIRES_KEEP): HookFire[] {
  return queryAll<Omit<HookFire, 'retryable'> & { retryable: number }>(
    `SELECT id, hook_id, fired_at, status, note, task_id, ${RETRYABLE} AS retryable
      FROM hook_fires WHERE hook_id = ? ORDER BY fired_at DESC, rowid DESC LIMIT ?`,
    [hookId, limit],
  ).map(fire => ({ ...fire, retryable: Boolean(fire.retryable) }));
}

export function getRetryableFire(hookId: string, fireId: string): FireRow | null {
  return queryGet<FireRow>(`SELECT * FROM hook_fires WHERE id = ? AND hook_id = ? AND ${RETRYABLE}`, [
    fireId,
    hookId,
  ]);
}

/** What is counted together of the wakes of an agent: those by events and intervals, and reminders for one moment. */
export type Allowance = 'events' | 'reminders';

const ALLOWANCE = `CASE WHEN type = 'event' THEN 'events' WHEN json_valid(config_json) THEN
  CASE config_json ->> '$.kind' WHEN 'interval' THEN 'events' WHEN 'once' THEN 'reminders' END END`;
const WAKES = `SELECT agent_id, ${ALLOWANCE} AS allowance, fired_at FROM hook_fires
  JOIN hooks ON hooks.id = hook_id WHERE task_id IS NOT NULL`;

/** How often an agent has been woken since a moment, given in ISO 8601, also by triggers that were deleted since. */
export function countWakes(agentId: string, allowance: Allowance, since: string): number {
  return queryGet<{ count: number }>(
    `SELECT COUNT(*) AS count FROM (${WAKES} UNION ALL SELECT * FROM spent_wakes)
      WHERE agent_id = ? AND allowance = ? AND fired_at >= ?`,
    [agentId, allowance, since],
  )!.count;
}

/** Nobody counts further back than to midnight. */
const COUNTED_MS = 2 * 24 * 60 * 60_000;

function keepSpentWakes(hooks: Hook[]): void {
  const since = new Date(Date.now() - COUNTED_MS).toISOString();
  queryRun('DELETE FROM spent_wakes WHERE fired_at < ?', [since]);
  queryRun(
    `INSERT INTO spent_wakes ${WAKES} AND hook_id IN (SELECT value FROM json_each(?)) AND fired_at >= ?`,
    [JSON.stringify(hooks.map(({ id }) => id)), since],
  );
}

/** Counts a wake whose trigger is gone. */
export const addSpentWake = (agentId: string, allowance: Allowance | null, firedAt: string): void =>
  void queryRun('INSERT INTO spent_wakes VALUES (?, ?, ?)', [agentId, allowance, firedAt]);

export const forgetSpentWakes = (agentId: string): void =>
  void queryRun('DELETE FROM spent_wakes WHERE agent_id = ?', [agentId]);

/** `condition` is a constant text of this file. */
function deleteFires(condition: string, params: unknown[]): void {
  queryRun(
    `DELETE FROM map_execution_knowledge_calls
      WHERE execution_id IN (SELECT id FROM hook_fires WHERE ${condition})`,
    params,
  );
  queryRun(`DELETE FROM hook_fires WHERE ${condition}`, params);
}

const asHook = (row: HookRow): Hook => ({
  id: row.id,
  agentId: row.agent_id,
  description: row.description,
  type: row.type,
  config: readRecord(row.config_json),
  instruction: row.instruction,
  enabled: row.enabled === 1,
  origin: row.origin || 'manual',
  deliveryMode: row.delivery_mode || 'intra',
  fireCount: row.fire_count,
  lastFiredAt: row.last_fired_at,
  consecutiveFailures: row.consecutive_failures,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});
