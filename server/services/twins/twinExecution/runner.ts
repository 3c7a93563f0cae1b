/*
 * Carries out a request with the agent or the job that its binding names, and reports how that
 * went. Both ways call `begin` only when the worker is about to start, so the prompt is written
 * from the row as it is then, not as it was while waiting. What `begin` returned travels on in the
 * outcome for those who write the result back. Each worker name used on the way is forgotten at
 * the end, whether the work succeeds or throws.
 */
import { randomUUID } from 'node:crypto';
import { jobToStart } from '../../../models/appWorkflows.ts';
import { finalOutput } from '../../../models/jobExecutions.ts';
import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { writeTeamWork } from '../../../shared/rules/messages/agentPrompts.ts';
import { JOB_IN_PROGRESS } from '../../../shared/rules/messages/runFaults.ts';
import { jobWorker, turnWorker } from '../../../shared/worker.ts';
import { sendAndWait } from '../../turns/index.ts';
import { forgetWorker } from '../twinReplica/index.ts';
import type { Begun } from './beginning.ts';
import type { Collaborators } from './collaborators.ts';

export interface Work {
  binding: CapabilityBinding;
  request: TwinRequest;
  /** Called by whoever does the work, under their name, when they begin; null when the row has gone. */
  begin: (worker: string) => Begun | null;
  nodeId: string | null;
  signal: AbortSignal;
}

export interface Outcome {
  success: boolean;
  status: string;
  output?: string;
  error?: string | null;
  /** Present if the work has been done. */
  begun?: Begun;
}

const ROW_GONE: Outcome = { success: false, status: 'error', error: 'ROW_NOT_FOUND' };

/** Has this device's agent or job do what somebody of the team has asked for. */
export async function runWork(work: Work, jobs: Collaborators['jobs']): Promise<Outcome> {
  const workers: string[] = [];
  const begin = (worker: string) => {
    // Noted before the work begins, so that the name is forgotten even if beginning throws.
    workers.push(worker);
    return work.begin(worker);
  };
  try {
    // Without this await, the finally block would forget the workers while they are still at work.
    return await (work.binding.itemType === 'agent'
      ? runAgent({ ...work, begin })
      : runJob({ ...work, begin }, jobs));
  } finally {
    workers.forEach(forgetWorker);
  }
}

async function runAgent({ binding, begin, nodeId, signal }: Work): Promise<Outcome> {
  const agentId = binding.itemId;
  // The agent's chat shows what it was asked, as for the close-out of a run.
  const card = { id: randomUUID(), type: 'node_closeout', from: 'system', to: agentId, content: '' };
  // Undefined until the turn begins, null if the row had gone by then. Only null becomes ROW_GONE;
  // a turn that never began keeps its own outcome.
  let begun: Begun | null | undefined;
  const outcome = await sendAndWait(
    agentId,
    {
      type: 'team_execution',
      content: '',
      begin(taskId) {
        begun = begin(turnWorker(taskId));
        return begun && writeTeamWork({ ...begun.request, row: begun.row });
      },
      deliveryMode: 'inter',
      preempt: false,
      nodeId,
      inter: { ...card, timestamp: new Date().toISOString() },
    },
    { signal },
  );
  return begun === null ? ROW_GONE : { ...outcome, begun };
}

async function runJob(
  { binding, begin, nodeId, signal }: Work,
  jobs: Collaborators['jobs'],
): Promise<Outcome> {
  const jobId = jobToStart(binding.itemId);
  // Waiting doesn't reserve the job: another start can come between the wait and ours. It then
  // answers JOB_IN_PROGRESS, and the next round waits again and begins anew with the row of that
  // moment. Any other failure ends the loop.
  for (;;) {
    // It may be working for somebody else.
    await jobs.waitForJob(jobId);
    // The wait may have been long, so a cancelled request stops here, before it begins and before
    // the job is started.
    if (signal.aborted) return { success: false, status: 'cancelled' };
    const begun = begin(jobWorker(jobId));
    if (!begun) return ROW_GONE;
    const { request, row } = begun;
    const vars = (request.input.vars ?? null) as Record<string, unknown> | null;
    const place = { nodeId: nodeId ?? undefined, tableId: row.table_id, rowId: row.id };
    const started = await jobs.startWorkflow(jobId, writeTeamWork({ ...request, row }), vars, place);
    if (started.success) return { ...(await waitForRun(started.executionId)), begun };
    if (started.code !== JOB_IN_PROGRESS) {
      return { success: false, status: 'error', error: started.error || 'workflow start failed' };
    }
  }

  async function waitForRun(executionId: string): Promise<Outcome> {
    const cancel = () => void jobs.cancelJob(jobId);
    signal.addEventListener('abort', cancel, { once: true });
    try {
      const run = await jobs.waitForExecution(executionId);
      const success = run.status === 'completed';
      // A run that didn't complete may still have output; success depends on its status alone.
      const error = success ? null : run.context?.executionError;
      return { success, status: run.status, output: finalOutput(run) ?? '', error };
    } finally {
      // The job outlives this run. A listener left behind would let a late abort cancel whatever
      // the job does next.
      signal.removeEventListener('abort', cancel);
    }
  }
}
