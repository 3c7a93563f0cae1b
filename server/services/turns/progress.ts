import { postToBackend } from '../../shared/loopback.ts';
import type { AgentProgressEvent, ProgressData, ProgressType } from '../../shared/records/chat.ts';
import { isTaskEnd, type TaskEnd } from './taskEnds.ts';

const REPORT_TIMEOUT_MS = 10_000;

/** Who waits for the end of a task in this process; told before the report goes out. */
const taskWaiters = new Map<string, (end: TaskEnd) => void>();
/** The newest report of each task: reports arrive in the order in which they were made. */
const lastReports = new Map<string | null, Promise<void>>();

/**
 * Reports what a turn does to the progress intake. Never fails: a lost report of progress costs nothing, as
 * the next one follows, but the report of a turn's end may take as long as it needs and is missed aloud.
 */
export function postProgress<Type extends ProgressType>(
  taskId: string | null,
  agentId: string,
  type: Type,
  data: ProgressData[Type],
  jobId: string | null = null,
): Promise<void> {
  const event = { taskId, agentId, type, data, jobId } as AgentProgressEvent;
  if (isTaskEnd(event) && taskId) {
    taskWaiters.get(taskId)?.(event);
    taskWaiters.delete(taskId);
  }

  const before = lastReports.get(taskId) ?? Promise.resolve();
  const report = before.then(() => deliver(event, isTaskEnd(event)));
  lastReports.set(taskId, report);
  return report.finally(() => {
    if (lastReports.get(taskId) === report) lastReports.delete(taskId);
  });
}

/** Calls `waiter` with the end of a task until the returned function is called. */
export function awaitOutcome(taskId: string, waiter: (end: TaskEnd) => void): () => void {
  taskWaiters.set(taskId, waiter);
  return () => void taskWaiters.delete(taskId);
}

async function deliver(event: AgentProgressEvent, isTerminal: boolean): Promise<void> {
  try {
    const signal = isTerminal ? undefined : AbortSignal.timeout(REPORT_TIMEOUT_MS);
    const response = await postToBackend('/api/agent/progress', event, { signal });
    const answer = await response.text();
    if (!response.ok && isTerminal) throw new Error(`${response.status} ${answer}`);
  } catch (error) {
    if (!isTerminal) return;
    console.error(`[Progress] The end of ${event.taskId} was not taken in:`, (error as Error).message);
  }
}
