/*
 * Turns an action sent by the user into one change of the queue and reports what became of the
 * message. The changes themselves are made in the given state; saving is left to the caller.
 */
import { findLatestByTaskId } from '../../../models/messageLog.ts';
import { refusal } from '../refusals.ts';
import type { OperatorOptions } from '../types.ts';
import type { WeixinState } from './records.ts';
import { attachPendingTask, discardMessage, retryMessage } from './repairs.ts';

/** What the user decides about one message. `mayAnswer`: whether a task has an answer, or may still get one. */
export function operateQueue(
  state: WeixinState,
  action: unknown,
  key: string,
  { confirm, taskId }: OperatorOptions,
  mayAnswer: (taskId: string) => boolean,
): { status: 'requeued' | 'discarded' | 'attached' } {
  switch (action) {
    case 'retry':
      retryMessage(state, key, mayAnswer);
      return { status: 'requeued' };
    case 'discard':
      discardMessage(state, key, confirm === true);
      return { status: 'discarded' };
    case 'recover':
      // The checks stop at the first that fails, so the message log is asked only with
      // confirmation and a text as id. A task it doesn't know can't be attached.
      if (confirm !== true || typeof taskId !== 'string' || !findLatestByTaskId(taskId))
        throw refusal('weixinConfirmRecover');
      attachPendingTask(state, key, taskId);
      return { status: 'attached' };
    default:
      throw refusal('noSuchAction');
  }
}
