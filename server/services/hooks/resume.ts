import { t } from '../../i18n/index.ts';
import {
  dropWaitingEvents,
  listInterruptedFires,
  listWaitingEvents,
  listWaitingHooks,
  returnEvents,
} from '../../models/hookEvents.ts';
import { endInterruptedFires, getHook } from '../../models/hooks.ts';
import { notifyUser } from '../../models/notices.ts';
import { forgetWakeActions } from '../../models/stepActions.ts';

/** What is cut off so often may be what ends the program. */
const MAX_TRIES = 3;

/** Has agents told again what they were working on when the backend ended. */
export function resumeWakes(): void {
  const begun = new Set<string>();
  for (const { fireId, hookId, taskId } of listInterruptedFires()) {
    // The agent was busy with the first: the others had not reached it.
    returnEvents(fireId, begun.has(hookId) ? null : taskId);
    begun.add(hookId);
  }
  endInterruptedFires(t('hooks.interrupted'));
  forgetWakeActions();
  for (const { hookId } of listWaitingHooks().filter(({ isCutOff }) => isCutOff)) giveUp(hookId);
}

function giveUp(hookId: string): void {
  const hopeless = listWaitingEvents(hookId).filter(({ cutTasks }) => cutTasks.length >= MAX_TRIES);
  if (hopeless.length === 0) return;
  dropWaitingEvents(hopeless);
  const description = getHook(hookId)?.description ?? '';
  notifyUser('hook_notice', t('hooks.givenUp', { description, count: MAX_TRIES }));
}
