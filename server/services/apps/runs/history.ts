/*
 * Turns stored executions into what pages show of runs. A run still going is read from the
 * workflow's present state and the steps of its job, one that has ended from the steps kept in its
 * own execution. Both ways give the same basic members, so a page can follow a run to its end
 * without telling them apart.
 */
import { finalOutput, getExecution, listExecutionsOfJob } from '../../../models/jobExecutions.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import type { ExecutionStatus, Job, JobExecution } from '../../../shared/records/jobs.ts';
import { getWorkflowStatus } from '../../workflow/index.ts';
import { refusal } from '../refusals.ts';
import { isEmpty, targetOf } from './target.ts';

/**
 * The list is cut from its front, so this relies on executions being listed newest first.
 */
const MAX_RUNS = 20;

/** The newest runs. */
export function listRuns(app: Job, alias: unknown) {
  if (isEmpty(app)) return [];
  return listExecutionsOfJob(targetOf(app, alias).id)
    .slice(0, MAX_RUNS)
    .map(({ id, status, started_at, completed_at, input_summary }) => ({
      id,
      status: shownStatus(status),
      startedAt: started_at,
      completedAt: completed_at,
      inputSummary: input_summary ?? '',
    }));
}

/** How far a run is, or what came of it. */
export function readRun(app: Job, runId: string, alias: unknown) {
  const target = targetOf(app, alias);
  const execution = getExecution(runId);
  // A run of another workflow is answered just like one that doesn't exist.
  if (execution?.job_id !== target.id) throw refusal('runNotFound', { status: 404 });
  return describe(target, execution);
}

/** The same for the newest run of a workflow. */
export function readNewestRun(target: Job) {
  const [newest] = listExecutionsOfJob(target.id);
  const execution = newest && getExecution(newest.id);
  return execution ? describe(target, execution) : NEVER_RUN;
}

/**
 * One shared object goes to every caller, so nobody may change it or fill its `steps`.
 */
export const NEVER_RUN = { status: 'idle', currentStep: 0, totalSteps: 0, steps: [], output: null };

const describe = (target: Job, execution: JobExecution) =>
  execution.status === 'running' ? whileRunning(target) : afterEnd(execution);

/**
 * These steps belong to the job and not to one execution, so they fit only the run that is going
 * on now.
 */
function whileRunning({ id }: Job) {
  const { currentStep, totalSteps } = getWorkflowStatus(id);
  const steps = getStepsForJob(id).map(step => ({
    order: step.step_order,
    title: step.title,
    status: step.status || 'pending',
  }));
  return { status: 'running', currentStep, totalSteps, steps, output: null };
}

function afterEnd(execution: JobExecution) {
  const { status, stepsData, context } = execution;
  const steps = stepsData.map((step, order) => ({
    order,
    title: step.title,
    status: step.status || 'pending',
  }));
  // Four steps, two 'completed', one 'done' and one 'error', give a `currentStep` of 3 and a
  // `totalSteps` of 4. Output is given only for a completed run, and `error` is a member only
  // after a failed one.
  return {
    status: shownStatus(status),
    currentStep: steps.filter(step => step.status === 'completed' || step.status === 'done').length,
    totalSteps: steps.length,
    steps,
    output: status === 'completed' ? finalOutput(execution) : null,
    ...(status === 'error' && { error: context?.executionError ?? null }),
  };
}

/**
 * Comparisons above use the stored word 'error'; pages get 'failed'.
 */
const shownStatus = (status: ExecutionStatus): string => (status === 'error' ? 'failed' : status);
