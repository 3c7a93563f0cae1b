import {
  countSurplus,
  dropWaitingEvents,
  type HeardEvent,
  keepEvent,
  keepNewestEvent,
  listWaitingEvents,
  listWaitingHooks,
} from '../../models/hookEvents.ts';
import { getHook, type HookEvent } from '../../models/hooks.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import { countInState } from '../../models/mapTables/counts.ts';
import { describeChange } from '../../models/mapTables/describeChange.ts';
import type { EventConfig, Hook, TimeConfig } from '../../shared/records/hooks.ts';
import { readStoredTime } from '../../shared/rules/localTime.ts';
import { canTell, isFiring, isWornOut, startFire } from './fire.ts';
import { describeNews, subjectOf } from './news.ts';
import { watchedNode } from './triggers.ts';

/** At least so much lies between two fires of one trigger. */
const EVENT_MIN_INTERVAL_MS = 5 * 60_000;

/** The triggers that have just heard something. */
const called = new Set<string>();

/** Keeps an event for the next wake of a trigger. */
export function keepWaiting(hook: Hook, event: HookEvent, triggers: string[] = []): void {
  // Whoever is on duty at a node looks through the table.
  if (watchedNode(hook)) keepNewestEvent(hook.id, event);
  else keepEvent(hook.id, event, { subject: subjectOf(event), triggers });
}

/** Wakes the agent of a trigger for an event, together with all that happens in the same moment. */
export function wakeFor(hook: Hook, event: HookEvent, triggers: string[]): void {
  keepTrying(() => keepWaiting(hook, event, triggers));
  if (called.size === 0) queueMicrotask(wakeCalled);
  called.add(hook.id);
}

/** Has an agent on duty begin with the rows that wait there already. */
export function wakeForRows(hook: Hook): void {
  const { filters, fieldFilters: values } = (hook.config ?? {}) as Partial<EventConfig>;
  if (!watchedNode(hook) || !values || isDone(hook)) return;
  const tableId = String(filters?.tableId);
  const data = describeChange(tableId, { action: 'row_updated', actor: 'system', values });
  wakeFor(hook, { event: 'table_updated', data }, []);
}

function wakeCalled(): void {
  const ids = [...called];
  called.clear();
  for (const id of ids) tryToWake(id, new Date(), { isFresh: true });
}

/** Wakes agents for what has waited long enough; as the backend starts, at once for what its last end has cut off. */
export function wakeForWaiting(now: Date, { isStart = false } = {}): void {
  for (const waiting of listWaitingHooks()) {
    tryToWake(waiting.hookId, now, { isCutOff: isStart && waiting.isCutOff });
    countSurplus(waiting);
  }
}

function tryToWake(hookId: string, now: Date, circumstances: Circumstances): void {
  try {
    wake(hookId, now, circumstances);
  } catch (error) {
    console.error(`[HookEngine] 触发器 ${hookId} 检查异常:`, (error as Error).message);
  }
}

interface Circumstances {
  /** The event has just happened. */
  isFresh?: boolean;
  /** The agent was being told when the backend ended, which needs no pause. */
  isCutOff?: boolean;
}

/** What can't be told yet goes on waiting. */
function wake(hookId: string, now: Date, { isFresh = false, isCutOff = false }: Circumstances): void {
  if (!canTell()) return;
  const hook = getHook(hookId);
  if (!hook?.config || !isArmed(hook) || isFiring(hookId)) return;
  if (!isCutOff && hook.type === 'event' && !isRested(hook, now)) return;
  // Asked first: thousands may wait, and each new one would have them all read.
  if (isWornOut(hook, now)) return;
  const heard = toldNext(listWaitingEvents(hookId), hook, now);
  if (heard.length === 0) return;
  const occasion = occasionOf(hook, heard, isFresh);
  if (occasion) startFire(hook, { at: now, heard, ...occasion });
  else dropWaitingEvents(heard);
}

/**
 * What a turn has failed with may be what fails: it holds back nothing else, and comes again after a longer pause each time, as
 * the model may be out of reach for hours.
 */
function toldNext(waiting: HeardEvent[], hook: Hook, now: Date): HeardEvent[] {
  const untried = waiting.filter(({ failures }) => failures === 0);
  if (untried.length > 0 || waiting.length === 0) return untried;
  const failures = Math.min(...waiting.map(one => one.failures));
  return isRested(hook, now, EVENT_MIN_INTERVAL_MS * 4 ** (failures - 1)) ? waiting : [];
}

/** A reminder that has fired is spent, and yet comes again when it was cut off. */
export const isArmed = ({ enabled, config, lastFiredAt }: Hook): boolean =>
  enabled || ((config as TimeConfig).kind === 'once' && lastFiredAt !== null);

function isRested({ lastFiredAt }: Hook, now: Date, pauseMs = EVENT_MIN_INTERVAL_MS): boolean {
  const firedAt = readStoredTime(lastFiredAt);
  // In the future if the clock was set back since.
  return !firedAt || firedAt > now || now.getTime() - firedAt.getTime() >= pauseMs;
}

/** Null when nothing is left to be told. */
function occasionOf(hook: Hook, heard: HeardEvent[], isFresh: boolean) {
  const newest = heard.at(-1);
  if (!newest) return null;
  if (hook.type === 'time') return {};
  const isBegun = heard.some(({ cutTasks }) => cutTasks.length > 0);
  if (watchedNode(hook)) return isFresh || isBegun || !isDone(hook) ? { cause: newest.event } : null;
  const news = describeNews(hook, heard, isFresh);
  return news && { news };
}

/** Whoever was awake may have done all rows for which an agent on duty would be woken. */
function isDone({ config }: Hook): boolean {
  const { fieldFilters = {} } = config as EventConfig;
  const isEmpty = ([fieldId, state]: [string, unknown]) => countInState(fieldId, String(state)) === 0;
  return Object.entries(fieldFilters).some(isEmpty);
}
