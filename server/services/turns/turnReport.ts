import type { AgentActivity, ProgressData, TerminalType } from '../../shared/records/chat.ts';
import { postProgress } from './progress.ts';

export const CANCELLED_MESSAGE = 'Task cancelled by user';

/** Why a turn ends early when the user has gone on to something else. */
export const INTERRUPTION = new DOMException('A newer message took its place', 'AbortError');

/** The same when the program ends. */
export const PROGRAM_END = new DOMException('The program ends', 'AbortError');

export type TurnReport = ReturnType<typeof openTurnReport>;

/** What a turn tells about itself as a whole: busy, one end, idle. */
export function openTurnReport(taskId: string, agentId: string, jobId: string | null = null) {
  let hasEnded = false;
  return {
    status: (status: AgentActivity): void => postProgress(taskId, agentId, 'agent_status', { status }, jobId),

    /** Only the first end counts. */
    end<Type extends TerminalType>(type: Type, data: ProgressData[Type]): void {
      if (hasEnded) return;
      hasEnded = true;
      postProgress(taskId, agentId, type, data, jobId);
    },
  };
}
