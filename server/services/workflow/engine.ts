import { t } from '../../i18n/index.ts';
import { inUsersWords } from '../../runtime/llm/index.ts';
import type { CompleteData } from '../../shared/records/chat.ts';
import type { EndHandler, TaskEnd } from '../turns/index.ts';
import { type Assignment, assignmentOf, type NudgeCause, type Run } from './assignments.ts';
import { failRun } from './endings.ts';
import { type ReplyOutcome, takeReply } from './reply.ts';
import { sendWork, type Work } from './send.ts';

const MAX_REASON_CHARS = 300;

/** Gives work to its agent, and deals with everything that follows from the reply. */
export function pursue(work: Work): Promise<void> {
  return sendWork(work, dealWithTurns);
}

/** What is to be done when a turn ends that works on an assignment. */
export function dealWithTurns(assignment: Assignment): EndHandler {
  return async end => {
    if (end.type === 'complete') {
      const action = await handleAgentReply(assignment, end.data.response ?? '');
      if (action === 'none') assignment.unfinished = causeOf(end.data);
      return 'store reply';
    }
    await failRun(assignment, reasonOf(end));
    return 'drop reply';
  };
}

/** Moves the run on; one whose next step can't be sent fails like any other. */
export async function handleAgentReply(
  assignment: Assignment,
  text: string,
): Promise<ReplyOutcome['action']> {
  try {
    const outcome = await takeReply(assignment, text);
    if (outcome.action === 'unclear') assignment.unfinished = 'noVerdict';
    if (outcome.action === 'advanced') await pursue(outcome.next);
    return outcome.action;
  } catch (error) {
    console.error('[Workflow] A reply could not be dealt with:', error);
    await failForError(assignment, error as Error);
    return 'error';
  }
}

export function failForError(run: Run, { message }: Error): Promise<boolean> {
  const assignment = assignmentOf(run.jobId);
  // By now the run may have reached another agent, or the job another run.
  const latest = assignment?.executionId === run.executionId ? assignment : run;
  return failRun(latest, t('workflow.error.exception', { msg: message }));
}

function causeOf({ turnReason, finishReason }: CompleteData): NudgeCause {
  if (turnReason === 'max-iterations') return 'maxIterations';
  if (turnReason === 'loop-breaker') return 'loopBreaker';
  if (finishReason === 'length') return 'length';
  return finishReason === null ? 'truncated' : 'stopped';
}

function reasonOf({ type, data }: TaskEnd): string {
  if (type === 'cancelled') return t('workflow.error.agentCancelled');
  const said = (type === 'error' && inUsersWords(data)) || data.response || 'unknown';
  return t('workflow.error.agentFailed', { msg: said.slice(0, MAX_REASON_CHARS) });
}
