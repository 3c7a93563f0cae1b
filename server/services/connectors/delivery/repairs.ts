import { t } from '../../../i18n/index.ts';
import { findLatestByTaskId } from '../../../models/messageLog.ts';
import type { QueueStatus } from '../../../shared/records/connectors.ts';
import { refusal } from '../refusals.ts';
import type { OperatorOptions } from '../types.ts';
import { noteTold } from './hints.ts';
import type { DeliveryQueue } from './queue.ts';
import { dismissDeadLetters, type QueueRecord, resumeStatus } from './records.ts';

/**
 * Leaves to the user what the end of the backend has left open: whether an agent got a question, or the platform a
 * reply. One that recognises replies gets it again. Answers whether anything was left open.
 */
export function recoverQueue(queue: DeliveryQueue): boolean {
  const pending = Object.entries(queue.state.pending);
  for (const [key, record] of pending) {
    const { status, taskId, isNotice } = record;
    const isUnclear = status === 'sending' && !queue.isRecognised(record);
    if (isUnclear && isNotice) {
      // Whoever writes next would read it twice.
      noteTold(queue.state, record);
      queue.discard(key);
      continue;
    }
    if (status === 'invoking' && !taskId) queue.bury(key, 'uncertain', t('connectors.unclear.question'));
    if (isUnclear) queue.bury(key, 'uncertain', t('connectors.unclear.reply'));
  }
  return pending.some(([key]) => !queue.state.pending[key]);
}

/** What the user decides about one message of the queue. */
export async function operateQueue(
  queue: DeliveryQueue,
  action: unknown,
  key: string,
  { confirm, taskId }: OperatorOptions,
): Promise<{ success: true }> {
  const { pending, deadLetters } = queue.state;
  const record = pending[key] ?? deadLetters[key];
  if (!record) throw refusal('noSuchMessage');

  switch (action) {
    case 'discard':
      if (confirm !== true) throw refusal('confirmDiscard');
      queue.discard(key);
      break;
    case 'retry':
      if (record.needsReconciliation && confirm !== true) throw refusal('confirmRetry');
      // An agent that has ended without an answer is asked anew.
      if (!record.reply && record.taskId && !queue.platform.bridge.mayAnswer(record.taskId))
        delete record.taskId;
      queue.withdrawNotice(key);
      delete record.retryAt;
      delete record.sendingSince;
      delete record.tries;
      delete record.refusedSince;
      record.lastError = null;
      revive(queue, key, record, resumeStatus(record));
      break;
    case 'recover':
      if (confirm !== true || typeof taskId !== 'string' || !findLatestByTaskId(taskId))
        throw refusal('confirmRecover');
      queue.withdrawNotice(key);
      record.taskId = taskId;
      revive(queue, key, record, 'waiting');
      break;
    default:
      throw refusal('noSuchAction');
  }
  queue.platform.save();
  queue.kick(key);
  return { success: true };
}

export async function clearQueue(
  queue: DeliveryQueue,
  { confirm }: OperatorOptions,
): Promise<{ cleared: number }> {
  if (confirm !== true) throw refusal('confirmClear');
  const cleared = dismissDeadLetters(queue.state);
  queue.platform.save();
  return { cleared };
}

/** Changes the record itself, as a step may be working on it. */
function revive({ state }: DeliveryQueue, key: string, record: QueueRecord, status: QueueStatus): void {
  delete record.dismissedAt;
  Object.assign(record, { status, needsReconciliation: false });
  delete state.deadLetters[key];
  state.pending[key] = record;
}
