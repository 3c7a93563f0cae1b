/*
 * Reads job executions and shapes them for the map, either the newest of a node or a single one in
 * full. Both go through the same summary builder, and the single view adds the described knowledge
 * and the steps. The steps come from the execution itself once it has left the 'running' status,
 * and until then from the step records of its job.
 */
import { resolveAppDataJobId, titleForUsers } from '../../../models/appWorkflows.ts';
import { finalOutput, getExecution, getExecutionsForNode } from '../../../models/jobExecutions.ts';
import { getStepsForJob } from '../../../models/jobSteps.ts';
import { listMounts } from '../../../models/map/mounts.ts';
import { getWorkflowState } from '../../../models/workflowState.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import type { MapRun, MapRunRecord } from '../../../shared/records/nodeRuns.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { describeKnowledge, summariseKnowledge } from '../knowledge/index.ts';

const MAX_RUNS = 20;

/** The newest runs for a node, under the names that its jobs have there. */
export function listRuns(nodeId: string): MapRun[] {
  // Keyed by the id of the mounted item. The job id of a run goes through resolveAppDataJobId
  // before the lookup; without a hit, describeRun falls back to a title and at last to the bare
  // job id.
  const aliases = new Map(listMounts(nodeId, 'app', 'workflow').map(mount => [mount.item_id, mount.alias]));
  return getExecutionsForNode(nodeId, MAX_RUNS).map(run =>
    describeRun(run, aliases.get(resolveAppDataJobId(run.job_id))),
  );
}

/** One run with its steps. */
export function readRun(executionId: string): MapRunRecord {
  const run = getExecution(executionId);
  if (!run) throw new Refusal(404, 'run not found');
  // The later member wins, so the full description replaces the summary that describeRun has put
  // under the same key.
  const payload = { ...describeRun(run), knowledge: describeKnowledge(run) };
  if (run.status !== 'running') {
    const steps = run.stepsData.map(({ title, status, output }, order) => ({
      order,
      title,
      status: status || 'pending',
      output: output || null,
    }));
    // With any status but 'completed' the output is null, even if single steps have left some.
    return { ...payload, steps, output: run.status === 'completed' ? finalOutput(run) : null };
  }
  const steps = getStepsForJob(run.job_id).map(({ title, status }) => ({
    title,
    status: status || 'pending',
  }));
  // Without a workflow state the run stands at step 0, and the total is at least 1: a job with no
  // steps gives 0 of 1, so a share can be computed without dividing by zero.
  const place = {
    currentStep: getWorkflowState(run.job_id)?.current_step ?? 0,
    totalSteps: steps.length || 1,
  };
  return { ...payload, ...place, steps, output: null };
}

/** A run as the map shows it; what its agents had to know would weigh too much. */
function describeRun(run: JobExecution, name?: string | null): MapRun {
  const { knowledge: _knowledge, ...context } = run.context ?? {};
  return {
    id: run.id,
    jobId: run.job_id,
    name: name || titleForUsers(run.job_id) || run.job_id,
    status: run.status,
    executionStatus: run.status,
    closeoutStatus: run.closeout_status,
    closeoutMessage: run.closeout_message ?? '',
    returnToAgentId: context.returnToAgentId ?? null,
    writeback: context.writeback ?? null,
    context,
    knowledge: summariseKnowledge(run),
    startedAt: run.started_at,
    completedAt: run.completed_at,
    closedAt: run.closed_at,
    inputSummary: run.input_summary ?? '',
  };
}
