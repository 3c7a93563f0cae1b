import { addListener } from '../../events/sse.ts';
import { listEnabledHooks } from '../../models/hooks.ts';
import { getRow } from '../../models/mapTables/rows.ts';
import { getTable } from '../../models/mapTables/tables.ts';
import { everyMinute } from '../../shared/everyMinute.ts';
import { countEventHooks, loadHooks } from './eventHooks.ts';
import { keepMeanwhile, onBroadcast } from './eventTriggers.ts';
import { type Send, sendThrough } from './fire.ts';
import { lookUpRowsIn, type Tables } from './news.ts';
import { type AssembleKnowledge, learnThrough } from './nodeFire.ts';
import { resumeWakes } from './resume.ts';
import { checkTimeTriggers } from './timeTriggers.ts';
import { wakeForWaiting } from './waiting.ts';

/** Keeps what triggers wait for also while the engine doesn't run, until the returned function is called. */
export function keepNews(): () => void {
  loadHooks();
  return addListener(keepMeanwhile);
}

/** Wakes agents at the times and by the events that they have asked for, until the returned function is called. */
export function startHookEngine(
  send: Send,
  assembleKnowledge: AssembleKnowledge,
  tables: Tables = { getRow, getTable },
): () => void {
  sendThrough(send);
  learnThrough(assembleKnowledge);
  lookUpRowsIn(tables);
  resumeWakes();
  loadHooks();
  console.log(`[HookEngine] 已启动：time=${listEnabledHooks('time').length} event=${countEventHooks()}`);
  const stopListening = addListener(onBroadcast);
  wakeForWaiting(new Date(), { isStart: true });
  const stopChecking = everyMinute(now => {
    checkTimeTriggers(now);
    wakeForWaiting(now);
  });
  return () => {
    stopChecking();
    stopListening();
    sendThrough(null);
  };
}
