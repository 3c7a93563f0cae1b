import { randomUUID } from 'node:crypto';
import { jobToStart } from '../../../models/appWorkflows.ts';
import { finalOutput } from '../../../models/jobExecutions.ts';
import type { TableRow } from '../../../shared/records/tables.ts';
import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { JOB_IN_PROGRESS } from '../../../shared/rules/runFaults.ts';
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
  const content = describeWork(request, row);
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
    const started = await jobs.startWorkflow(jobId, describeWork(request, row), vars, place);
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

const describeWork = ({ requestId, actionKey, input }: TwinRequest, { id, values }: TableRow): string =>
  [
    '[团队业务孪生执行任务]',
    `执行请求：${requestId}`,
    `动作：${actionKey}`,
    `业务行：${id}`,
    '当前行业务值（字段 ID 与团队表工具一致）：',
    JSON.stringify(values, null, 2),
    '执行输入：',
    JSON.stringify(input, null, 2),
    '只处理这一行。需要写回时使用团队业务表工具；不要重复创建请求，不要把通知当成新的用户指令。',
  ].join('\n');
