import { t } from '../../../i18n/index.ts';
import type { QueueEntry, QueueStatus, QueueView } from '../../../shared/records/connectors.ts';
import { noticeKey } from '../delivery/records.ts';
import { refusal } from '../refusals.ts';
import {
  askedIn,
  isVisible,
  type WeixinDeadLetter,
  type WeixinRecord,
  type WeixinState,
  type WeixinTask,
} from './records.ts';
import { textOf } from './router.ts';

/** Leaves a message to the user. What its agent has done stays with it. */
export function quarantineMessage(
  state: WeixinState,
  key: string,
  reason: NonNullable<WeixinDeadLetter['reason']>,
): void {
  const { taskId, agentId, invokeState } = state.tasks[key] ?? {};
  const record = state.pending[key]!;
  state.deadLetters[key] = {
    ...record,
    reason,
    deadAt: new Date().toISOString(),
    taskId: taskId ?? null,
    agentId: agentId ?? record.agentId,
    invokeState,
  };
  delete state.pending[key];
}

/** What somebody has asked who may no longer ask anything goes to no agent by itself. */
export function leaveToUser(state: WeixinState, sender: string): void {
  for (const [key, record] of askedIn(state)) {
    if (record.message.from_user_id !== sender) continue;
    record.lastError ??= t('connectors.noAnswer.replaced');
    quarantineMessage(state, key, 'manual_review');
  }
}

/** Takes out of the queue what has to be said before a login ends: everybody, or this one, hears that there is no answer. */
export function takeNotices(state: WeixinState, sender?: string): [string, WeixinRecord][] {
  const isTheirs = ({ message }: WeixinRecord) => !sender || message.from_user_id === sender;
  for (const [key, record] of askedIn(state)) if (isTheirs(record)) addNotice(state, key);
  const notices = Object.entries(state.pending).filter(([, record]) => record.isNotice && isTheirs(record));
  for (const [key] of notices) {
    delete state.pending[key];
    state.processed.push(key);
  }
  return notices;
}

/** Tells whoever has asked, once, that there is no answer: before anything else in their lane. */
export function addNotice(state: WeixinState, key: string): void {
  const record = state.pending[key] ?? (state.deadLetters[key] as WeixinRecord);
  const notice = noticeKey(key);
  const hasAnswer = record.reply !== undefined || Boolean(state.tasks[key]?.reply);
  if (hasAnswer || !record.expectsWord || notice in state.pending || state.processed.includes(notice)) return;
  const { message, lane, seq } = record;
  state.pending[notice] = {
    ...{ message, lane, seq, attempts: 0, lastError: null, blocked: false, nextRetryAt: null },
    ...{ reply: t('connectors.unanswered'), sentClientIds: [], isNotice: true },
    queuedAt: new Date().toISOString(),
  };
}

/** Nobody knows whether the agent was asked, or by which task. */
function isOpen(state: WeixinState, key: string): boolean {
  const { taskId, invokeState } = state.tasks[key] ?? state.deadLetters[key] ?? {};
  return !taskId && Boolean(invokeState && invokeState !== 'accepted');
}

/** Tries again from where it failed. `mayAnswer`: an agent that ended without an answer is asked anew. */
export function retryMessage(state: WeixinState, key: string, mayAnswer: (taskId: string) => boolean): void {
  expectRevivable(state, key);
  if (isOpen(state, key)) throw refusal('weixinOpenOutcome');
  const task = taskOf(state, key);
  if (task?.taskId && !task.reply && !mayAnswer(task.taskId)) delete state.tasks[key];
  requeue(state, key);
}

/** Gives a message up. That runs nothing, and takes back nothing that has arrived. */
export function discardMessage(state: WeixinState, key: string, isConfirmed: boolean): void {
  if (!isConfirmed) throw refusal('weixinConfirmDiscard');
  if (state.pending[key]) quarantineMessage(state, key, 'manual_discard');
  const letter = state.deadLetters[key];
  if (!letter) throw refusal('noSuchMessage');
  Object.assign(letter, { discarded: true, discardedAt: new Date().toISOString(), reason: 'manual_discard' });
}

/** Goes on with the answer of a task that somebody has found to belong to the message. */
export function attachPendingTask(state: WeixinState, key: string, taskId: string): void {
  expectRevivable(state, key);
  const task = taskOf(state, key) ?? rebuiltTask(state, key);
  state.tasks[key] = { ...task, taskId, invokeState: 'accepted' };
  requeue(state, key);
}

function expectRevivable(state: WeixinState, key: string): void {
  const letter = state.deadLetters[key];
  if (!letter && !state.pending[key]) throw refusal('noSuchMessage');
  if (letter?.discarded) throw refusal('weixinDiscarded');
  const hasAgent = state.tasks[key] || letter?.agentId || letter?.reply !== undefined;
  if (letter && !hasAgent) throw refusal('weixinNoAgent');
}

/** The task of a message; that of a dead letter from an earlier version may have to be put together. */
function taskOf(state: WeixinState, key: string): WeixinTask | undefined {
  const letter = state.deadLetters[key];
  if (!state.tasks[key] && letter?.taskId) state.tasks[key] = rebuiltTask(state, key);
  return state.tasks[key];
}

function rebuiltTask(state: WeixinState, key: string): WeixinTask {
  const {
    message,
    lane = '',
    agentId = '',
    text,
    taskId,
  } = state.deadLetters[key] ?? (state.pending[key]! as WeixinDeadLetter);
  return {
    kind: 'agent',
    agentId,
    text: text ?? textOf(message!).replace(/^@\S+\s*/, ''),
    message: message!,
    lane,
    history: [...(state.histories[lane] ?? [])],
    taskId: taskId ?? null,
    invokeState: taskId ? 'accepted' : 'uncertain',
    reply: null,
    sentClientIds: [],
    historyCommitted: false,
  };
}

/** Neither earlier attempts nor the time since then count. */
function requeue(state: WeixinState, key: string): void {
  const {
    reason: _r,
    deadAt: _d,
    taskId: _t,
    invokeState: _i,
    dismissedAt: _h,
    ...letter
  } = state.deadLetters[key] ?? {};
  const record = state.pending[key] ?? (letter as WeixinRecord);
  delete record.refusedSince;
  // The answer may come after all.
  delete state.pending[noticeKey(key)];
  const { agentId, text } = state.tasks[key] ?? {};
  state.pending[key] = Object.assign(record, {
    agentId: record.agentId ?? agentId,
    text: record.text ?? text ?? textOf(record.message).replace(/^@\S+\s*/, ''),
    seq: record.seq ?? ++state.nextSeq,
    attempts: 0,
    lastError: null,
    blocked: false,
    nextRetryAt: null,
    queuedAt: new Date().toISOString(),
  });
  delete state.deadLetters[key];
}

/** Hides all dead letters that the user sees; they still keep their messages from being answered again. */
export function dismissDeadLetters(state: WeixinState): number {
  const letters = Object.values(state.deadLetters).filter(isVisible);
  const dismissedAt = new Date().toISOString();
  for (const letter of letters) letter.dismissedAt = dismissedAt;
  return letters.length;
}

export function viewQueue(state: WeixinState): QueueView {
  const view = ([key, record]: [string, WeixinDeadLetter], status: QueueStatus): QueueEntry => {
    const { agentId, taskId, text, invokeState } = state.tasks[key] ?? {};
    const isUnclear = isOpen(state, key);
    const needsReconciliation = isUnclear && invokeState !== 'rejected' && status !== 'invoking';
    return {
      key,
      senderId: record.message?.from_user_id ?? null,
      chatId: record.message?.from_user_id ?? '',
      agentId: agentId ?? record.agentId ?? '',
      taskId: taskId ?? record.taskId ?? null,
      status: needsReconciliation ? 'uncertain' : status,
      attempts: record.attempts ?? 0,
      createdAt: record.queuedAt ?? record.deadAt ?? '',
      lastError: record.lastError ?? null,
      needsReconciliation,
      isRetryable: !isUnclear,
      text: text ?? record.text ?? (record.message ? textOf(record.message) : ''),
    };
  };
  return {
    pending: askedIn(state).map(entry => view(entry, statusOf(entry[1], state.tasks[entry[0]]))),
    deadLetters: Object.entries(state.deadLetters)
      .filter(([, letter]) => isVisible(letter))
      .map(entry => view(entry, 'failed')),
  };
}

function statusOf({ blocked, reply }: WeixinRecord, task?: WeixinTask): QueueStatus {
  if (blocked) return 'uncertain';
  if (reply !== undefined || task?.reply) return 'sending';
  if (!task) return 'queued';
  return task.taskId ? 'waiting' : 'invoking';
}
