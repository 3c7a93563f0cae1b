import {
  cancel,
  type EndHandler,
  isAgentBusy,
  onTaskEnd,
  type TaskEnd,
  workingSince,
} from '../turns/index.ts';
import { advance, type StepClock } from './stepClock.ts';

/** A run of a job, and who works on it. */
export interface Run {
  jobId: string;
  executionId: string;
  /** As the step or the job names it; null when nobody does. */
  agent: string | null;
}

/** What an agent has been given to do for a run, from the moment it is decided until something else follows. */
export interface Assignment extends Run {
  agent: string;
  agentId: string;
  /** The turn that works on it; null before it is sent and once it has ended. */
  taskId: string | null;
  clock: StepClock;
  /** Why the last turn ended without saying how the step ended. */
  unfinished: NudgeCause | null;
  nudges: number;
}

export type NudgeCause = 'maxIterations' | 'loopBreaker' | 'length' | 'truncated' | 'stopped' | 'noVerdict';

/** One for each job that runs: what was decided last is all that counts. */
const assignments = new Map<string, Assignment>();

/** Gives the job's run to an agent; whatever it was doing before is over. */
export function assign(run: Pick<Assignment, keyof Run | 'agentId'>): Assignment {
  withdraw(run.jobId);
  const assignment: Assignment = {
    ...run,
    taskId: null,
    clock: { workedMs: 0, lookedAt: performance.now() },
    unfinished: null,
    nudges: 0,
  };
  assignments.set(run.jobId, assignment);
  return assignment;
}

/** To be asked after everything that was waited for: meanwhile the run may have ended, or gone on elsewhere. */
export function isCurrent(assignment: Assignment): boolean {
  return assignments.get(assignment.jobId) === assignment;
}

/** Takes the work away: the agent stops, and what it still says no longer counts. */
export function withdraw(jobId: string): void {
  const taskId = assignments.get(jobId)?.taskId;
  assignments.delete(jobId);
  if (taskId) cancel(taskId);
}

export function assignmentOf(jobId: string): Assignment | undefined {
  return assignments.get(jobId);
}

export function allAssignments(): Assignment[] {
  return [...assignments.values()];
}

/** Notes which turn works on an assignment, and has its end dealt with while that still matters. */
export function followTurn(assignment: Assignment, taskId: string, dealWith: EndHandler): void {
  const release = onTaskEnd(taskId, async end => {
    release();
    if (!isCurrent(assignment)) return isSaid(end) ? 'store reply' : 'drop reply';
    lookAtClock(assignment);
    assignment.taskId = null;
    return dealWith(end);
  });
  assignment.taskId = taskId;
  if (!isCurrent(assignment)) cancel(taskId);
}

/** The time that a step waits for its agent doesn't count. */
export function lookAtClock(assignment: Assignment): void {
  const { taskId, agentId, clock } = assignment;
  const betweenTurns = isAgentBusy(agentId) ? null : clock.lookedAt;
  const since = taskId ? workingSince(taskId) : betweenTurns;
  assignment.clock = advance(clock, since, performance.now());
}

const isSaid = ({ type }: TaskEnd) => type === 'complete';
