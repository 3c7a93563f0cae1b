import { addListener } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { endInterruptedFires, listEnabledHooks } from '../../models/hooks.ts';
import { everyMinute } from '../../shared/everyMinute.ts';
import { countEventHooks, loadHooks } from './eventHooks.ts';
import { fireWaitingEvents, loadWaitingEvents, onBroadcast } from './eventTriggers.ts';
import { type Send, sendThrough } from './fire.ts';
import { type AssembleKnowledge, learnThrough } from './nodeFire.ts';
import { checkTimeTriggers } from './timeTriggers.ts';

/** Wakes agents at the times and by the events that they have asked for, until the returned function is called. */
export function startHookEngine(send: Send, assembleKnowledge: AssembleKnowledge): () => void {
  sendThrough(send);
  learnThrough(assembleKnowledge);
  endInterruptedFires(t('hooks.interrupted'));
  loadHooks();
  loadWaitingEvents();
  console.log(`[HookEngine] 已启动：time=${listEnabledHooks('time').length} event=${countEventHooks()}`);
  const stopListening = addListener(onBroadcast);
  const stopChecking = everyMinute(now => {
    checkTimeTriggers(now);
    fireWaitingEvents(now);
  });
  return () => {
    stopChecking();
    stopListening();
  };
}
