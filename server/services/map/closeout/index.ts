import { randomUUID } from 'node:crypto';
import { broadcast } from '../../../events/sse.ts';
import { claimCloseout, setCloseoutTask, updateCloseout } from '../../../models/executionCloseout.ts';
import { getExecution, updateExecutionContext } from '../../../models/jobExecutions.ts';
import { type Failure, failed } from '../../../shared/failed.ts';
import type { CloseoutStatus, JobExecution } from '../../../shared/records/jobs.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { onTaskEnd, send, type TaskEnd } from '../../turns/index.ts';
import { validateReturnWorker } from '../runs/launch.ts';
import { readReport } from './report.ts';
import { closeoutMessage } from './request.ts';

type Answer =
  | { success: true; taskId: string }
  /** Nobody is to take the run over, not yet, or somebody does already. */
  | { success: true; skipped: true }
  | Failure;

const SKIPPED = { success: true, skipped: true } as const;
const NOT_ENDED = failed('execution is not terminal');

/** Hands the result of an ended run back to the agent who answers for its node. */
export const onExecutionTerminal = (executionId: string): Promise<Answer> => handBack(executionId, 'pending');

/** The same once the row that the run worked for has been written, or has not. */
export async function afterBatchWriteback(
  executionId: string,
  writeback: { status: 'written' | 'skipped' | 'failed'; error: string | null },
): Promise<Answer> {
  if (!endedRun(executionId)) return NOT_ENDED;
  updateExecutionContext(executionId, { writeback, deferCloseoutUntilWriteback: false });
  return onExecutionTerminal(executionId);
}

/** Hands a result back anew that needs the user's attention, to another agent if one is named. */
export async function retryCloseout(
  executionId: string,
  returnToAgentId: string | null = null,
): Promise<Answer> {
  const run = endedRun(executionId);
  if (!run) return NOT_ENDED;
  if (run.closeout_status !== 'attention') {
    return failed('only closeouts needing attention can be retried', 'ALREADY_HANDED_OVER');
  }
  const { nodeId = null, returnToAgentId: former = null } = run.context ?? {};
  const worker = validateReturnWorker(nodeId, returnToAgentId ?? former);
  if (!worker.success) return worker;
  updateExecutionContext(executionId, {
    ...(worker.agentId && { returnToAgentId: worker.agentId }),
    deferCloseoutUntilWriteback: false,
    closeoutResponse: '',
  });
  return handBack(executionId, 'attention');
}

function endedRun(executionId: string): JobExecution | null {
  const run = getExecution(executionId);
  return run?.status === 'running' ? null : run;
}

async function handBack(executionId: string, from: CloseoutStatus): Promise<Answer> {
  const run = endedRun(executionId);
  if (!run) return NOT_ENDED;
  const { returnToAgentId: agentId, deferCloseoutUntilWriteback, nodeId = null } = run.context ?? {};
  if (!agentId || deferCloseoutUntilWriteback || !claimCloseout(executionId, from)) return SKIPPED;
  try {
    if (!parseAgentMd(agentId)) throw new Error(RUN_FAULTS.noAgent);
    const content = closeoutMessage(run);
    const card = { id: randomUUID(), type: 'node_closeout', from: 'system', to: agentId, content };
    const { taskId } = await send(agentId, {
      type: 'node_closeout',
      content,
      preempt: false,
      deliveryMode: 'inter',
      executionId,
      nodeId,
      inter: { ...card, timestamp: new Date().toISOString() },
      // A turn can end before whoever sent it goes on.
      onAccepted({ taskId }) {
        setCloseoutTask(executionId, taskId);
        const release = onTaskEnd(taskId, async end => {
          release();
          settle(executionId, taskId, end);
          return 'store reply';
        });
      },
    });
    announce(executionId);
    return { success: true, taskId };
  } catch (error) {
    const { message } = error as Error;
    end(executionId, 'attention', message);
    return failed(message);
  }
}

/** Takes what the agent has said about the run, if it is still the one that was asked. */
function settle(executionId: string, taskId: string, { type, data }: TaskEnd): void {
  const run = getExecution(executionId);
  if (run?.closeout_status !== 'awaiting' || run.handoff_task_id !== taskId) return;
  const text = (type !== 'complete' && data.message) || data.response || '';
  updateExecutionContext(executionId, { closeoutResponse: text });
  if (type !== 'complete') {
    end(executionId, 'attention', text || RUN_FAULTS[type]);
    return;
  }
  const report = readReport(text, executionId);
  const isClosed = report?.status === 'complete';
  const message = report ? report.message : RUN_FAULTS.noReport;
  end(executionId, isClosed ? 'closed' : 'attention', message);
}

function end(executionId: string, status: CloseoutStatus, message: string): void {
  updateCloseout(executionId, status, message);
  announce(executionId);
}

function announce(executionId: string): void {
  const run = getExecution(executionId);
  if (!run) return;
  const { status, closeout_status: closeoutStatus, context } = run;
  broadcast('map_execution_updated', {
    executionId,
    nodeId: context?.nodeId ?? null,
    status,
    closeoutStatus,
  });
}
