import { randomUUID } from 'node:crypto';
import { broadcast } from '../../events/sse.ts';
import * as loopWatchdog from '../../lifecycle/loopWatchdog.ts';
import { addMessage } from '../../models/messageLog.ts';
import { Lines } from '../../shared/lines.ts';
import type { Acceptance } from '../../shared/records/chat.ts';
import { newTaskId } from '../../shared/taskId.ts';
import { currentTrail, followTrail } from '../../shared/triggerTrail.ts';
import { jobWorker, turnWorker, workAs } from '../../shared/worker.ts';
import { setBusyProbe } from '../agents/index.ts';
import { appsOfTasks } from './appChats.ts';
import { countMessage, letGoOn } from './exchanges.ts';
import { awaitOutcome } from './progress.ts';
import { clearTurnSegments } from './streaming/turnSegments.ts';
import { cancelParent, deliverThrough } from './subagentManager/index.ts';
import { takeUp } from './takeUp.ts';
import type { TaskEnd } from './taskEnds.ts';
import { runMessageTurn } from './turn/runner.ts';
import { offer } from './turnDelivery.ts';
import { isFromAgent, isWork, type TurnMessage } from './turnMessage.ts';
import { CANCELLED_MESSAGE, INTERRUPTION, openTurnReport, PROGRAM_END } from './turnReport.ts';

interface Task {
  agentId: string;
  jobId: string | null;
  /** The user's next message interrupts it: it works for no job, business node or trigger, nor is it awaited outside. */
  isInterruptible: boolean;
  controller: AbortController;
  /** As `performance.now()` tells it; null while it waits for its turn. */
  startedAt: number | null;
}

/** Accepted tasks whose turn has not ended. */
const tasks = new Map<string, Task>();
/** What each agent has to do, one thing after the other. */
const lines = new Lines();

setBusyProbe(isAgentBusy);
deliverThrough(send);

/** Hands a message to an agent and answers at once; what the agent does about it comes as live events. */
export async function send(agentId: string, message: TurnMessage): Promise<Acceptance> {
  if (!isFromAgent(message)) letGoOn(agentId);
  let acceptance: Acceptance | null = null;
  if (message.deliveryMode === 'intra') {
    message.deliveryId ||= randomUUID();
    acceptance = offer(agentId, message);
  }
  acceptance ??= enqueue(agentId, message);
  message.onAccepted?.(acceptance);
  return acceptance;
}

/** Hands one agent's message to another, unless the two have been writing to each other for too long. */
export async function sendFromAgent(agentId: string, message: TurnMessage): Promise<Acceptance> {
  countMessage(message.display?.fromAgentId ?? '', agentId);
  return send(agentId, message);
}

type AwaitedReply =
  | { success: boolean; status: TaskEnd['type']; taskId: string; output: string; error: string | null }
  /** The message was never taken. */
  | { success: false; status: 'error' | 'cancelled'; error: string };

/** Hands a message to an agent and waits for the end of its turn. */
export async function sendAndWait(
  agentId: string,
  message: TurnMessage,
  { signal }: { signal?: AbortSignal } = {},
): Promise<AwaitedReply> {
  if (signal?.aborted) return { success: false, status: 'cancelled', error: CANCELLED_MESSAGE };
  const outcome = Promise.withResolvers<TaskEnd>();
  let stopWaiting = () => {};
  try {
    const { taskId } = await send(agentId, {
      ...message,
      onAccepted(acceptance) {
        stopWaiting = awaitOutcome(acceptance.taskId, outcome.resolve);
        message.onAccepted?.(acceptance);
      },
    });
    const abort = () => cancel(taskId);
    signal?.addEventListener('abort', abort, { once: true });
    if (signal?.aborted) abort();
    const { type, data } = await outcome.promise;
    signal?.removeEventListener('abort', abort);

    const success = type === 'complete';
    const output = data.response ?? '';
    const reason = (type !== 'complete' && data.message) || output || `Agent task ${type}`;
    return { success, status: type, taskId, output, error: success ? null : reason };
  } catch (error) {
    return {
      success: false,
      status: 'error',
      error: (error as Error).message || 'Agent task was not accepted',
    };
  } finally {
    stopWaiting();
  }
}

export type CancelAnswer = { success: true } | { success: false; error: string };

export function cancel(taskId: string, reason?: DOMException): CancelAnswer {
  const task = tasks.get(taskId);
  if (!task) return { success: false, error: 'Task not found' };
  cancelParent(task.agentId, taskId);
  task.controller.abort(reason);
  return { success: true };
}

/** Ends everything the agent does or has been asked to do, steps of jobs included. */
export function cancelAgent(agentId: string): { success: true; cancelled: number } {
  const subagents = cancelParent(agentId);
  const own = [...tasks.values()].filter(task => task.agentId === agentId);
  for (const task of own) task.controller.abort();
  return { success: true, cancelled: own.length + subagents };
}

/** Ends all chats and waits until what was said in them is kept; steps of jobs are no chats. */
export async function endChats(): Promise<void> {
  const chats = [...tasks].filter(([, { jobId }]) => !jobId);
  for (const [taskId] of chats) cancel(taskId, PROGRAM_END);
  await Promise.all(chats.map(([, { agentId }]) => lines.ended(agentId)));
}

/** From the moment a message is accepted until the last turn has ended. */
export function isAgentBusy(agentId: string): boolean {
  return lines.isBusy(agentId);
}

/** Since when the agent works on a task, as `performance.now()` tells it; null while it has other things to do. */
export function workingSince(taskId: string): number | null {
  return tasks.get(taskId)?.startedAt ?? null;
}

/** Runs `work` as soon as the agent has done everything that came before. */
export function lineUp(agentId: string, work: () => Promise<unknown>): void {
  lines.run(agentId, work).catch(error => console.error('[NodeRuntimeChat] 执行失败:', error));
}

function enqueue(agentId: string, message: TurnMessage): Acceptance {
  const taskId = newTaskId('nr');
  message.keep?.(taskId);
  if (!message.jobId && message.preempt !== false) interruptChat(agentId, message.appId);
  const task: Task = {
    agentId,
    jobId: message.jobId ?? null,
    isInterruptible: !isWork(message) && !message.isAwaited && message.type !== 'hook',
    controller: new AbortController(),
    startedAt: null,
  };
  tasks.set(taskId, task);
  if (message.appId) appsOfTasks.set(taskId, message.appId);
  lineUp(agentId, () => runTask(taskId, task, message));
  if (!message.begin) storeCard(taskId, message);
  return {
    success: true,
    status: 'processing',
    taskId,
    deliveryMode: 'inter',
    deliveryId: message.deliveryId ?? null,
  };
}

/** Messages that wait are never dropped: the user meant each of them. Pages of apps and the user only interrupt themselves. */
function interruptChat(agentId: string, appId?: string): void {
  for (const [taskId, task] of tasks) {
    const isSameChat = task.agentId === agentId && appsOfTasks.get(taskId) === appId;
    if (isSameChat && task.isInterruptible && task.startedAt !== null) task.controller.abort(INTERRUPTION);
  }
}

async function runTask(taskId: string, task: Task, given: TurnMessage): Promise<void> {
  const { agentId, jobId, controller } = task;
  const { signal } = controller;
  const report = openTurnReport(taskId, agentId, jobId);
  const label = `chat:${agentId}`;
  try {
    if (given.messageId) takeUp(agentId, given, taskId, signal);
    const message = signal.aborted ? null : begin(taskId, given);
    if (!message) {
      report.end('cancelled', { message: CANCELLED_MESSAGE });
      return;
    }
    task.startedAt = performance.now();
    loopWatchdog.enter(label);
    const requeue = (withdrawn: TurnMessage) => send(agentId, withdrawn);
    const isToCome = (other: string) => tasks.get(other)?.startedAt === null;
    // Of its own: messages that the turn takes in add to it.
    const worker = jobId ? jobWorker(jobId) : turnWorker(taskId);
    await followTrail(currentTrail(), () =>
      workAs(worker, () => runMessageTurn({ taskId, agentId, message, signal, report, requeue, isToCome })),
    );
  } catch (error) {
    // Whoever waits for the turn must hear of its end, whatever went wrong.
    console.error('[NodeRuntimeChat] 执行失败:', error);
    const { message: text } = error as Error;
    report.end('error', { response: text, message: text, segments: null });
    report.status('idle');
  } finally {
    loopWatchdog.exit(label);
    clearTurnSegments(taskId);
    tasks.delete(taskId);
    appsOfTasks.delete(taskId);
  }
}

/** The message as it is now; null when there is nothing to do any more. */
function begin(taskId: string, message: TurnMessage): TurnMessage | null {
  if (!message.begin) return message;
  const content = message.begin(taskId);
  if (content === null) return null;
  const told = { ...message, content, inter: message.inter && { ...message.inter, content } };
  storeCard(taskId, told);
  return told;
}

/** Stores the message's own card, once, and shows it. */
function storeCard(taskId: string, { inter, nodeId }: TurnMessage): void {
  if (!inter || inter.persisted) return;
  const { id, type, from, to, content, timestamp } = inter;
  const card = { id, type, from, to, content, timestamp, taskId };
  try {
    addMessage(card);
    inter.persisted = true;
    broadcast('agent_message', { ...card, ...(nodeId && { nodeId }) });
  } catch (error) {
    console.error('[NodeRuntimeChat] Failed to persist message card:', (error as Error).message);
  }
}
