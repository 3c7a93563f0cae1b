import { Lines } from '../../shared/lines.ts';
import type { AgentProgressEvent, ProgressData, ProgressType } from '../../shared/records/chat.ts';
import { crewOfJob } from './crewOf.ts';
import { letGoOn } from './exchanges.ts';
import { relayProgress, settleEnd } from './intake.ts';
import { keepRunning } from './streaming/runningReplies.ts';
import { isTaskEnd, type TaskEnd } from './taskEnds.ts';

/** Who waits for the end of a task; told before everybody else. */
const taskWaiters = new Map<string, (end: TaskEnd) => void>();

/** What follows from the ends of each agent's turns, until their replies are stored. */
const settling = new Lines();

/** Waits until all that an agent has said stands in the history. */
export const repliesStored = (agentId: string): Promise<void> => settling.ended(agentId);

/** Tells what a turn does. Never fails: a turn goes on, whatever becomes of its report. */
export function postProgress<Type extends ProgressType>(
  taskId: string | null,
  agentId: string,
  type: Type,
  data: ProgressData[Type],
  jobId: string | null = null,
): void {
  const event = { taskId, agentId, type, data, jobId } as AgentProgressEvent;
  if (isTaskEnd(event) && taskId) {
    taskWaiters.get(taskId)?.(event);
    taskWaiters.delete(taskId);
  }
  if (event.type === 'agent_status' && event.data.status === 'busy' && taskId) {
    const { crewId = crewOfJob(jobId) ?? undefined, agentId: speaker = agentId } = event.data;
    keepRunning({ taskId, crewId, jobId }, speaker, []);
    if (crewId) letGoOn(speaker);
  }
  try {
    relayProgress(event);
  } catch (error) {
    console.error(`[AgentProgress] A report of ${agentId} was lost:`, error);
  }
  // The turn doesn't wait for what follows from its end, which may be the agent's next turn.
  const settled = settleEnd(event).catch(error =>
    console.error(`[AgentProgress] The end of ${taskId} was lost:`, error),
  );
  if (isTaskEnd(event)) void settling.run(agentId, () => settled);
}

/** Calls `waiter` with the end of a task until the returned function is called. */
export function awaitOutcome(taskId: string, waiter: (end: TaskEnd) => void): () => void {
  taskWaiters.set(taskId, waiter);
  return () => void taskWaiters.delete(taskId);
}
