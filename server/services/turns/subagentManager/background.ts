import { randomUUID } from 'node:crypto';
import { releaseProxy, retainProxy } from '../../../runtime/llmProxy/index.ts';
import type { SubagentRun, SubagentService } from '../../../runtime/tools/agents/subagentTypes.ts';
import type { TurnMessage } from '../turnMessage.ts';
import { type Child, openChild } from './child.ts';
import { addRecord, recordsOf, removeLater, type SubagentRecord } from './records.ts';
import { buildResultMessage } from './resultMessage.ts';

const MAX_BACKGROUND_PER_PARENT = 10;

type Send = (agentId: string, message: TurnMessage) => Promise<unknown>;

let send: Send = () => Promise.reject(new Error('Nobody takes the results of sub-agents'));

/** The queue says here how results reach the parents, whose turns it runs. */
export function deliverThrough(queue: Send): void {
  send = queue;
}

/** Starts a sub-agent that works beside its parent's turn. */
export const start: SubagentService['start'] = (run, { autoDeliver }) => {
  const { parentAgentId, signal, spec, toolMeta } = run;
  if (signal?.aborted) return { success: false, error: '父回合已取消，未启动子 Agent' };
  const running = recordsOf(parentAgentId).filter(({ status }) => status === 'running');
  if (running.length >= MAX_BACKGROUND_PER_PARENT) {
    return {
      success: false,
      error: `每个 Agent 最多同时运行 ${MAX_BACKGROUND_PER_PARENT} 个后台子 Agent；请先等待现有任务完成`,
    };
  }
  const id = randomUUID();
  const child = openChild(run, `spawn-${id}`, id);
  const record: SubagentRecord = {
    id,
    spec,
    controller: new AbortController(),
    parentAgentId,
    parentTaskId: toolMeta?.taskId ?? null,
    status: 'running',
    output: '',
    promise: Promise.resolve(),
    autoDeliver,
    joined: false,
    deliveryFailed: false,
  };
  addRecord(record);
  record.promise = work(record, child, run).then(() => deliver(record));
  return { success: true, id };
};

async function work(record: SubagentRecord, child: Child, run: SubagentRun): Promise<void> {
  const { controller } = record;
  const cancel = () => controller.abort();
  run.signal?.addEventListener('abort', cancel, { once: true });
  // At once: the chat hears of it before the parent's turn is over, and takes later news for a new reply.
  controller.signal.addEventListener('abort', () => child.report('cancelled'), { once: true });
  // The sub-agent may outlive the parent's turn, and with it the parent's hold on the gateway.
  const proxyLease = retainProxy(run.proxyLease);
  let hasFailed = true;
  try {
    const { reason, content, error } = await child.run({ signal: controller.signal, proxyLease });
    hasFailed = reason === 'error' || reason === 'cancelled';
    record.output = content || error || '';
  } catch (error) {
    record.output = (error as Error).message;
  } finally {
    releaseProxy(proxyLease);
    run.signal?.removeEventListener('abort', cancel);
  }
  if (controller.signal.aborted) {
    record.status = 'cancelled';
    return;
  }
  record.status = hasFailed ? 'failed' : 'completed';
  child.report(record.status);
}

/** Hands the result to the parent's running turn, or else lets it begin one. A cancelled one wakes nobody. */
async function deliver(record: SubagentRecord): Promise<void> {
  if (record.status !== 'cancelled') {
    if (!record.autoDeliver) return;
    try {
      const message = buildResultMessage(record);
      await send(record.parentAgentId, { ...message, deliveryMode: 'intra', preempt: false });
    } catch (error) {
      record.deliveryFailed = true;
      console.error(`[Subagent] ${record.id} 结果回投失败:`, (error as Error).message);
      return;
    }
  }
  removeLater(record);
}
