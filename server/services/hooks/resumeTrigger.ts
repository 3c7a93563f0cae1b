/*
 * Switches a trigger on again. Both refusals come before the first write, so a one-shot that can't
 * fire any more stays as it was; then events, trigger and waking follow in that order.
 */
import { forgiveEvents, hasWaitingEvents } from '../../models/hookEvents.ts';
import type { TimeConfig } from '../../shared/records/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import { momentOf } from './schedule.ts';
import { changeTrigger, requireTrigger } from './triggers.ts';
import { wakeForRows } from './waiting.ts';

/** Earlier failures are forgotten, and whoever is on duty begins with what waits by now. */
export function resumeTrigger(id: string): void {
  const { type, config, lastFiredAt } = requireTrigger(id);
  const once = type === 'time' && (config as TimeConfig | null)?.kind === 'once' ? config : null;
  if (once && lastFiredAt) {
    throw new Refusal(
      404,
      'This is a one-shot trigger that already fired — resuming it would never fire again. Register a new trigger instead.',
    );
  }
  // A reminder with events still waiting passes although its moment is over, as it has something
  // left to tell. An unreadable moment is NaN, which compares as false, so it isn't refused here.
  if (once && 'at' in once && momentOf(once.at) < Date.now() && !hasWaitingEvents(id)) {
    throw new Refusal(
      404,
      'This one-shot trigger is past its scheduled time and expired without firing (missed triggers are not replayed). Register a new trigger instead.',
    );
  }
  forgiveEvents(id);
  const hook = changeTrigger(id, { enabled: true, consecutiveFailures: 0 });
  if (hook) wakeForRows(hook);
}
