import { addListener } from '../../events/sse.ts';
import * as loopWatchdog from '../../lifecycle/loopWatchdog.ts';
import { keepTrying } from '../../models/keepTrying.ts';
import { dropQuestion } from '../../models/messageLog.ts';
import { saveRunningReply } from '../../models/runningReplies.ts';
import { isCancellation, isRestIntent, isStop } from '../../runtime/crew/index.ts';
import type { CrewAcceptance } from '../../shared/records/chat.ts';
import type { LiveEvents } from '../../shared/records/liveEvents.ts';
import { nameOfFailure } from '../../shared/refusal.ts';
import { newTaskId } from '../../shared/taskId.ts';
import {
  CANCELLED_MESSAGE,
  type CancelAnswer,
  INTERRUPTION,
  nameUploads,
  noteDeleted,
  PROGRAM_END,
} from '../turns/index.ts';
import { answerUser, type CrewMessage, pauseDiscussion } from './conversation.ts';
import { openCrewReport } from './report.ts';

interface CrewRun {
  taskId: string;
  controller: AbortController;
  /** Resolves once the run has ended and everybody has heard of it. */
  settled: Promise<void>;
}

/** The run of each crew that has one. */
const runs = new Map<string, CrewRun>();

/** Gives a crew the user's message, and answers as soon as the crew has it; the rest comes as live events. */
export async function runCrew(
  crewId: string,
  userInput: string,
  { chatSessionId }: Pick<CrewMessage, 'chatSessionId'>,
): Promise<CrewAcceptance> {
  const taskId = newTaskId('nr-crew');
  const excerpt = userInput.slice(0, 40);
  console.log(`[NodeCrewRunner] 启动 crew: ${crewId}，taskId=${taskId}，userInput="${excerpt}"`);
  // From this, the next start knows of a question that a kill has left. A full disk refuses it, and disturbs nobody.
  saveRunningReply({ taskId, agentId: crewId, crewId, startedAt: new Date().toISOString(), segments: [] });
  for (let current = runs.get(crewId); current; current = runs.get(crewId)) {
    current.controller.abort(INTERRUPTION);
    await current.settled;
  }

  // From here on nothing may wait. Several messages may have waited for the same run, and only the first may
  // find the crew idle. And the page stores the message as soon as it has the answer: by then the crew must
  // have read its history, or the message would stand in the discussion twice.
  const wantsQuiet = [isCancellation, isRestIntent, isStop].some(isMeant => isMeant(userInput));
  const work = wantsQuiet ? pauseDiscussion : answerUser;
  const controller = new AbortController();
  const message = { crewId, taskId, userInput: nameUploads(userInput), chatSessionId };
  runs.set(crewId, { taskId, controller, settled: run(work, message, controller.signal) });
  return { success: true, status: wantsQuiet ? 'completed' : 'processing', taskId };
}

/** The task that a crew works on now. */
export const currentTask = (crewId: string): string | undefined => runs.get(crewId)?.taskId;

export function cancelByTaskId(taskId: string): CancelAnswer {
  const found = runs.values().find(run => run.taskId === taskId);
  found?.controller.abort();
  return found ? { success: true } : { success: false, error: 'Task not found' };
}

/** Ends the run of a crew with the crew. Answers what ends this. */
export function endDeletedCrews(): () => void {
  return addListener((event, data) => {
    if (event !== 'crew_updated') return;
    const change = data as LiveEvents['crew_updated'];
    if (change.action !== 'deleted') return;
    noteDeleted(change.crewId);
    runs.get(change.crewId)?.controller.abort();
  });
}

/** Ends all runs and waits until what was said in them is kept. */
export async function endRuns(): Promise<void> {
  const current = [...runs.values()];
  for (const { controller } of current) controller.abort(PROGRAM_END);
  await Promise.all(current.map(({ settled }) => settled));
}

async function run(work: typeof answerUser, message: CrewMessage, signal: AbortSignal): Promise<void> {
  const { crewId, taskId } = message;
  const report = openCrewReport(taskId, crewId, signal);
  const label = `crew:${crewId}`;
  loopWatchdog.enter(label);
  try {
    await work(message, report, signal);
  } catch (error) {
    // An interrupted run ends wherever it was; the user knows why.
    if (!signal.aborted) {
      console.error('[NodeCrewRunner] 执行失败:', error);
      report.post('crew_error', { error: (error as Error).message, ...nameOfFailure(error) });
    }
  } finally {
    // In other windows, too, the crew has ended.
    if (signal.aborted && signal.reason !== INTERRUPTION) {
      const isCutOff = signal.reason === PROGRAM_END;
      report.post('cancelled', { message: CANCELLED_MESSAGE, ...(isCutOff && { isCutOff }) });
      keepTrying(() => dropQuestion(taskId));
    }
    report.close();
    loopWatchdog.exit(label);
    runs.delete(crewId);
  }
}
