import { t } from '../../i18n/index.ts';
import { dropWaitingEvents, type HeardEvent, listWaitingEvents } from '../../models/hookEvents.ts';
import { getHook } from '../../models/hooks.ts';
import { notifyUser } from '../../models/notices.ts';
import { isArmed } from './waiting.ts';

const MAX_ENDS = 3;
/** Some two hours after the first. */
const MAX_FAILURES = 4;

/** What the backend has ended with so often may be what ends it. */
export const giveUpEnding = (hookId: string): void => giveUp(hookId, ({ ends }) => ends >= MAX_ENDS);

/** The same of turns that have failed, unless the trigger rests for its failures: then everything may have failed. */
export function giveUpFailing(hookId: string): void {
  const hook = getHook(hookId);
  if (hook && isArmed(hook)) giveUp(hookId, ({ failures }) => failures >= MAX_FAILURES);
}

/** Leaves to the user what an agent can't deal with. */
function giveUp(hookId: string, isHopeless: (heard: HeardEvent) => boolean): void {
  const hopeless = listWaitingEvents(hookId).filter(isHopeless);
  if (hopeless.length === 0) return;
  dropWaitingEvents(hopeless);
  const description = getHook(hookId)?.description ?? '';
  const count = Math.max(...hopeless.map(({ cutTasks }) => cutTasks.length));
  notifyUser('hook_notice', t('hooks.givenUp', { description, count }));
}
