import { endFire, getHook, type HookEvent, listWaitingEvents, setWaitingEvent } from '../../models/hooks.ts';
import { countInState } from '../../models/mapTables/counts.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { LiveProgress } from '../../shared/records/chat.ts';
import type { EventConfig, Hook } from '../../shared/records/hooks.ts';
import type { LiveEventName, LiveEvents } from '../../shared/records/liveEvents.ts';
import type { TableChange } from '../../shared/records/tables.ts';
import { readStoredTime } from '../../shared/rules/localTime.ts';
import { isOwnTurn, release } from './carriers.ts';
import { matches } from './eventFilters.ts';
import { hooksWaitingFor } from './eventHooks.ts';
import { forgetFailures, recordFailure } from './failures.ts';
import { isFiring, startFire } from './fire.ts';
import { pauseOrphans } from './orphans.ts';
import { removeAgentHooks, watchedNode } from './triggers.ts';

/** At least so much lies between two fires of one trigger. */
const EVENT_MIN_INTERVAL_MS = 5 * 60_000;

/** The newest of the changes to a table that came too soon after a fire, by trigger. */
const waiting = new Map<string, HookEvent>();

/** Hears every live event before the clients do, and before whoever raised it goes on. */
export function onBroadcast(event: LiveEventName, data: LiveEvents[LiveEventName]): void {
  try {
    if (event === 'agent_deleted') {
      removeAgentHooks((data as LiveEvents['agent_deleted']).pureId);
      pauseOrphans(event, data);
      return;
    }
    // To be asked before a turn's end is noted: a long one would otherwise begin again by its own end.
    const isOwnEvent = isOfTrigger(data);
    if (event === 'agent_progress') endWakes(data as LiveProgress);
    if (!isOwnEvent) wakeWaiting(event, data);
    pauseOrphans(event, data);
  } catch (error) {
    console.error('[HookEngine] 事件分发异常:', (error as Error).message);
  }
}

function endWakes(progress: LiveProgress): void {
  const { taskId, type } = progress;
  if (!taskId || (type !== 'complete' && type !== 'error' && type !== 'cancelled')) return;
  const note =
    type === 'complete'
      ? null
      : type === 'cancelled'
        ? 'turn cancelled'
        : progress.data.message || progress.data.response || 'turn error';
  for (const { fireId, hook } of release(taskId)) {
    endFire(fireId, note === null ? 'ok' : 'error', note);
    if (note === null) forgetFailures(hook.id);
    // The user has gone on to something else in the turn that had taken the message.
    else if (type !== 'cancelled' || !progress.data.interrupted) recordFailure(hook.id, note);
  }
}

function wakeWaiting(event: string, data: unknown): void {
  const cause = { event, data };
  for (const hook of hooksWaitingFor(event)) {
    if (!matches(hook, event, data)) continue;
    if (!isFiring(hook.id) && isRested(hook, new Date())) startFire(hook, { cause });
    else if (event === 'table_updated') keepWaiting(hook.id, cause);
  }
}

/** What triggers set off wakes nobody, or they would wake each other without end. */
const isOfTrigger = (data: unknown): boolean =>
  isRecord(data) && (isOwnTurn(data.taskId) || (data.type === 'hook' && data.from === 'hook'));

function isRested({ lastFiredAt }: Hook, now: Date): boolean {
  const firedAt = readStoredTime(lastFiredAt);
  // In the future if the clock was set back since.
  return !firedAt || firedAt > now || now.getTime() - firedAt.getTime() >= EVENT_MIN_INTERVAL_MS;
}

/** A row that is due would otherwise wait for the next change of its table, perhaps for hours. */
function keepWaiting(hookId: string, cause: HookEvent): void {
  // A restart needs one of them; a batch of rows is not to write as many times.
  if (!waiting.has(hookId)) setWaitingEvent(hookId, cause);
  waiting.set(hookId, cause);
}

/**
 * Wakes an agent for a state of a table in which rows still wait when it has worked on some, after the usual pause. Where
 * it has only helped out, those on duty there take over.
 */
export function wakeAgain(agentId: string, change: TableChange): void {
  const watching = hooksWaitingFor('table_updated').filter(
    hook => (hook.config as EventConfig).fieldFilters && matches(hook, 'table_updated', change),
  );
  const own = watching.filter(hook => hook.agentId === agentId);
  for (const { id } of own.length > 0 ? own : watching.filter(watchedNode)) {
    keepWaiting(id, { event: 'table_updated', data: change });
  }
}

export function loadWaitingEvents(): void {
  for (const { hookId, event } of listWaitingEvents()) waiting.set(hookId, event);
}

export function fireWaitingEvents(now: Date): void {
  for (const [hookId, cause] of waiting) {
    const hook = getHook(hookId);
    if (hook?.enabled && (isFiring(hookId) || !isRested(hook, now))) continue;
    setWaitingEvent(hookId, null);
    waiting.delete(hookId);
    if (hook?.enabled && !isDone(hook)) startFire(hook, { at: now, cause });
  }
}

/** Whoever was awake may have done all rows for which an agent on duty would be woken. */
function isDone(hook: Hook): boolean {
  const { fieldFilters = {} } = hook.config as EventConfig;
  const isEmpty = ([fieldId, state]: [string, unknown]) => countInState(fieldId, String(state)) === 0;
  return watchedNode(hook) !== null && Object.entries(fieldFilters).some(isEmpty);
}
