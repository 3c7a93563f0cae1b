import { randomUUID } from 'node:crypto';
import { jobToStart } from '../../../models/appWorkflows.ts';
import { finalOutput } from '../../../models/jobExecutions.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { writeTeamWork } from '../../../shared/rules/messages/agentPrompts.ts';
import { JOB_IN_PROGRESS } from '../../../shared/rules/messages/runFaults.ts';
import { sendAndWait } from '../../turns/index.ts';
import type { Collaborators } from './collaborators.ts';

export interface Work {
  binding: CapabilityBinding;
  request: TwinRequest;
  row: TableRow;
  nodeId: string | null;
  signal: AbortSignal;
}

export interface Outcome {
  success: boolean;
  status: string;
  output?: string;
  error?: string | null;
}

/** Has this device's agent or job do what somebody of the team has asked for. */
export function runWork(work: Work, jobs: Collaborators['jobs']): Promise<Outcome> {
  return work.binding.itemType === 'agent' ? runAgent(work) : runJob(work, jobs);
}

function runAgent({ binding, request, row, nodeId, signal }: Work): Promise<Outcome> {
  const agentId = binding.itemId;
  const content = writeTeamWork({ ...request, row });
  // The agent's chat shows what it was asked, as for the close-out of a run.
  const card = { id: randomUUID(), type: 'node_closeout', from: 'system', to: agentId, content };
  return sendAndWait(
    agentId,
    {
      type: 'team_execution',
      content,
      deliveryMode: 'inter',
      preempt: false,
      nodeId,
      inter: { ...card, timestamp: new Date().toISOString() },
    },
    { signal },
  );
}

async function runJob(
  { binding, request, row, nodeId, signal }: Work,
  jobs: Collaborators['jobs'],
): Promise<Outcome> {
  const jobId = jobToStart(binding.itemId);
  const vars = (request.input.vars ?? null) as Record<string, unknown> | null;
  const place = { nodeId: nodeId ?? undefined, tableId: row.table_id, rowId: row.id };
  for (;;) {
    // It may be working for somebody else.
    await jobs.waitForJob(jobId);
    if (signal.aborted) return { success: false, status: 'cancelled' };
    const started = await jobs.startWorkflow(jobId, writeTeamWork({ ...request, row }), vars, place);
    if (started.success) return waitForRun(started.executionId);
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
      const error = success ? null : run.context?.executionError;
      return { success, status: run.status, output: finalOutput(run) ?? '', error };
    } finally {
      signal.removeEventListener('abort', cancel);
    }
  }
}
