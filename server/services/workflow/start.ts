import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { titleForUsers } from '../../models/appWorkflows.ts';
import { runTransaction } from '../../models/db.ts';
import { getJob, setJobStatus } from '../../models/job.ts';
import { createExecution } from '../../models/jobExecutions.ts';
import { getStepsForJob, resetSteps } from '../../models/jobSteps.ts';
import { beginWorkflowState } from '../../models/workflowState.ts';
import { type Failure, failed } from '../../shared/failed.ts';
import type { ExecutionContext, Job, LaunchContext } from '../../shared/records/jobs.ts';
import { bare } from '../../shared/rules/agentId.ts';
import { JOB_IN_PROGRESS } from '../../shared/rules/messages/runFaults.ts';
import { currentTrail } from '../../shared/triggerTrail.ts';
import { assembleKnowledge, onlyNodeOf, validateReturnWorker } from '../map/index.ts';
import { resolveStepAgent } from './agents.ts';
import type { Run } from './assignments.ts';
import { failRun } from './endings.ts';
import { failForError, pursue } from './engine.ts';
import { launchContext } from './launchContext.ts';
import { sendSystemMessageToChat } from './notices.ts';
import { conditionsOf } from './prompt/knowledge.ts';

export type StartAnswer =
  | { success: true; started: true; executionId: string; currentStep: 1; totalSteps: number }
  /** With an execution the run had begun and has failed. */
  | (Failure & { executionId?: string });

/** Jobs that are being started and whose run isn't there yet. */
const starting = new Set<string>();

/** Starts a run of a job and returns once its first step has reached its agent. */
export async function startWorkflow(
  jobId: string,
  userInput: string | null = null,
  vars: Record<string, unknown> | null = null,
  options: Omit<LaunchContext, 'vars'> = {},
): Promise<StartAnswer> {
  const job = getJob(jobId);
  if (!job) return failed('Job not found');
  const nodeId = options.nodeId || onlyNodeOf(jobId);
  const returnWorker = validateReturnWorker(nodeId, options.returnToAgentId ?? null);
  if (!returnWorker.success) return returnWorker;
  if (job.status === 'in-progress' || starting.has(jobId))
    return failed('Job already in progress', JOB_IN_PROGRESS);

  try {
    const launched = await launch(job, userInput || null, vars, { ...options, nodeId: nodeId ?? undefined });
    return 'error' in launched ? launched : await begin(job, launched, userInput);
  } catch (error) {
    console.error('[Workflow] Error starting workflow:', error);
    return failed((error as Error).message);
  }
}

/** Makes a new run the job's current one; until then nobody else can start it. */
async function launch(
  job: Job,
  userInput: string | null,
  vars: Record<string, unknown> | null,
  options: LaunchContext,
): Promise<(Run & { agent: string }) | Extract<StartAnswer, { success: false }>> {
  const { id: jobId } = job;
  starting.add(jobId);
  try {
    resetSteps(jobId);
    const [first] = getStepsForJob(jobId);
    const agent = first ? resolveStepAgent(first, job) : job.agent;
    if (!agent) return failed(t('workflow.error.noAgent'));

    const { nodeId = null } = options;
    const { triggers } = currentTrail();
    const knowledge = nodeId
      ? await assembleKnowledge({ nodeId, userInput, vars, ...conditionsOf(plannedAgents(job, agent)) })
      : null;
    const context = launchContext({
      ...options,
      returnToAgentId: bare(options.returnToAgentId),
      vars,
      triggers,
    });
    const executionId = beginRun(jobId, userInput, knowledge ? { ...context, knowledge } : context);
    const run = { jobId, executionId, agent };
    if (knowledge?.status !== 'error') return run;

    const error = knowledge.error || '必带知识装配失败';
    await failRun(run, error);
    return { ...failed(error), executionId, code: 'MAP_KNOWLEDGE_PREFLIGHT_FAILED' };
  } finally {
    starting.delete(jobId);
  }
}

/** Whoever is to work on a step. */
function plannedAgents(job: Job, agent: string): string[] {
  const steps = getStepsForJob(job.id);
  return steps.length > 0 ? steps.flatMap(step => resolveStepAgent(step, job) ?? []) : [agent];
}

function beginRun(jobId: string, userInput: string | null, context: ExecutionContext | null): string {
  return runTransaction(() => {
    const { id } = createExecution(jobId, userInput, context);
    setJobStatus(jobId, 'in-progress');
    beginWorkflowState(jobId, id, 1);
    return id;
  });
}

async function begin(job: Job, run: Run & { agent: string }, input: string | null): Promise<StartAnswer> {
  const { jobId, executionId, agent } = run;
  const totalSteps = getStepsForJob(jobId).length || 1;
  broadcast('workflow_started', { jobId, currentStep: 1, totalSteps });
  broadcast('job_updated', { jobId, status: 'in-progress' });
  const title = titleForUsers(jobId);
  const message = input
    ? t('workflow.start.messageReuse', { title, input })
    : t('workflow.start.message', { title });
  const place = { currentStep: 1, totalSteps };
  const notice = { title: t('workflow.start.title'), jobTitle: title, message, userInput: input || null };
  sendSystemMessageToChat(jobId, 'workflow_start', { ...notice, ...place }, agent);
  try {
    await pursue({ job, executionId, position: 1, agent });
  } catch (error) {
    console.error('[Workflow] Error starting workflow:', error);
    await failForError(run, error as Error);
    const { message, code } = error as Error & { code?: string };
    return { success: false, executionId, code, error: message };
  }
  return { success: true, started: true, executionId, currentStep: 1, totalSteps };
}
