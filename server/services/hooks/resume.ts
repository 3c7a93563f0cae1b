import { t } from '../../i18n/index.ts';
import { listInterruptedFires, listWaitingHooks, noteEnd, returnEvents } from '../../models/hookEvents.ts';
import { endInterruptedFires } from '../../models/hooks.ts';
import { forgetWakeActions } from '../../models/stepActions.ts';
import { giveUpEnding } from './giveUp.ts';

/** Has agents told again what they were working on when the backend ended. */
export function resumeWakes(): void {
  const begun = new Set<string>();
  for (const { fireId, hookId, taskId } of listInterruptedFires()) {
    // The agent was busy with the first: the others had not reached it.
    const cutTask = begun.has(hookId) ? null : taskId;
    if (cutTask) noteEnd(fireId);
    returnEvents(fireId, cutTask);
    begun.add(hookId);
  }
  endInterruptedFires(t('hooks.interrupted'));
  forgetWakeActions();
  for (const { hookId } of listWaitingHooks().filter(({ isCutOff }) => isCutOff)) giveUpEnding(hookId);
}
