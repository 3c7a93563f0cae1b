import { dropEvents, isRepeat, noteFailure, returnEvents } from '../../models/hookEvents.ts';
import { endFire } from '../../models/hooks.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import { forgetWakeActions } from '../../models/stepActions.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { LiveProgress } from '../../shared/records/chat.ts';
import type { EventConfig } from '../../shared/records/hooks.ts';
import type { LiveEventName, LiveEvents } from '../../shared/records/liveEvents.ts';
import type { TableChange } from '../../shared/records/tables.ts';
import { isOwnTurn, release } from './carriers.ts';
import { matches } from './eventFilters.ts';
import { hooksWaitingFor } from './eventHooks.ts';
import { forgetFailures, recordFailure } from './failures.ts';
import { canTell } from './fire.ts';
import { giveUpFailing } from './giveUp.ts';
import { subjectOf } from './news.ts';
import { pauseOrphans } from './orphans.ts';
import { isOwnDoing, trailOf } from './ownDoing.ts';
import { removeAgentHooks, watchedNode } from './triggers.ts';
import { keepWaiting, wakeFor } from './waiting.ts';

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

/** While a backend starts or ends, it takes in rows and mails for which agents can only be woken afterwards. */
export function keepMeanwhile(event: LiveEventName, data: LiveEvents[LiveEventName]): void {
  if (!canTell() && subjectOf({ event, data }) !== null) wakeWaiting(event, data);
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
  const ended = release(taskId);
  for (const { fireId, hook, isOwn } of ended) {
    // The model may be out of reach for a while.
    const hasFailed = type === 'error';
    // The user has gone on to something else, or has stopped an answer of their own, in the turn that had taken the message.
    const isInterrupted = type === 'cancelled' && (progress.data.interrupted || !isOwn);
    const isKnown = isInterrupted || isRepeat(fireId);
    keepTrying(() => {
      endFire(fireId, note === null ? 'ok' : 'error', note);
      if (hasFailed) noteFailure(fireId);
      if (hasFailed || isInterrupted) returnEvents(fireId, taskId);
      // Otherwise it would come again after the next start.
      else dropEvents(fireId);
    });
    if (note === null) forgetFailures(hook.id);
    else if (!isKnown) recordFailure(hook.id, note);
    if (hasFailed) giveUpFailing(hook.id);
  }
  if (ended.length > 0) keepTrying(forgetWakeActions);
}

function wakeWaiting(event: string, data: unknown): void {
  for (const hook of hooksWaitingFor(event).filter(one => matches(one, event, data))) {
    const trail = trailOf(event, data);
    if (!isOwnDoing(hook, event, trail)) wakeFor(hook, { event, data }, trail.triggers);
  }
}

/** What triggers set off wakes nobody, or they would wake each other without end. */
const isOfTrigger = (data: unknown): boolean =>
  isRecord(data) && (isOwnTurn(data.taskId) || (data.type === 'hook' && data.from === 'hook'));

/**
 * Wakes an agent for a state of a table in which rows still wait when it has worked on some, after the usual pause. Where
 * it has only helped out, those on duty there take over.
 */
export function wakeAgain(agentId: string, change: TableChange): void {
  const watching = hooksWaitingFor('table_updated').filter(
    hook =>
      hook.enabled && (hook.config as EventConfig).fieldFilters && matches(hook, 'table_updated', change),
  );
  const own = watching.filter(hook => hook.agentId === agentId);
  for (const hook of own.length > 0 ? own : watching.filter(watchedNode)) {
    keepWaiting(hook, { event: 'table_updated', data: change });
  }
}
