import { NUDGE_MAX, STEP_TIMEOUT_MS } from '../../config.ts';
import { t } from '../../i18n/index.ts';
import { getRunningStates } from '../../models/workflowState.ts';
import { isAgentBusy } from '../turns/index.ts';
import {
  type Assignment,
  allAssignments,
  assignmentOf,
  isCurrent,
  lookAtClock,
  type NudgeCause,
} from './assignments.ts';
import { failRun } from './endings.ts';
import { sendStepNudge } from './nudge.ts';

const PATROL_INTERVAL_MS = 60_000;

/** Looks after all running steps once a minute, until the returned function is called. */
export function startPatrol(): () => void {
  const timer = setInterval(() => void patrol(), PATROL_INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}

/** Ends steps that take too long, and reminds agents of those that they have left without a word. */
export async function patrol(): Promise<void> {
  await endAbandonedRuns();
  for (const assignment of allAssignments()) {
    if (!isCurrent(assignment)) continue;
    try {
      await lookAfter(assignment);
    } catch (error) {
      console.error('[Workflow] Step patrol error:', (error as Error).message);
    }
  }
}

/** Where the end of a run could not be stored, it would go on for ever. */
async function endAbandonedRuns(): Promise<void> {
  for (const { job_id: jobId, execution_id: executionId } of getRunningStates()) {
    if (!executionId || assignmentOf(jobId)) continue;
    await failRun({ jobId, executionId, agent: null }, t('workflow.error.abandoned'));
  }
}

async function lookAfter(assignment: Assignment): Promise<void> {
  const { jobId, agentId } = assignment;
  lookAtClock(assignment);
  if (assignment.clock.workedMs > STEP_TIMEOUT_MS) {
    const minutes = Math.round(STEP_TIMEOUT_MS / 60_000);
    console.warn(`[Workflow] Step patrol timeout: job ${jobId} exceeded ${minutes}min`);
    await failRun(assignment, t('workflow.error.stepTimeout', { minutes }));
  } else if (!assignment.unfinished || isAgentBusy(agentId)) {
    return;
  } else if (assignment.nudges >= NUDGE_MAX) {
    console.warn(`[Workflow] Step patrol nudge exhausted: job ${jobId} after ${assignment.nudges} nudges`);
    await failRun(assignment, t('workflow.error.nudgeExhausted', { count: NUDGE_MAX }));
  } else {
    assignment.nudges++;
    const count = `${assignment.nudges}/${NUDGE_MAX}`;
    console.log(`[Workflow] Step patrol: agent ${agentId} idle with unfinished step, nudging (${count})`);
    await nudge(assignment, assignment.unfinished);
  }
}

/** The next pass may come before the message is written. */
async function nudge(assignment: Assignment, cause: NudgeCause): Promise<void> {
  assignment.unfinished = null;
  let isSent = false;
  try {
    isSent = await sendStepNudge(assignment, cause);
  } finally {
    if (!isSent) assignment.unfinished = cause;
  }
}
