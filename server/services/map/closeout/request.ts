import { finalOutput } from '../../../models/jobExecutions.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import { writeCloseout } from '../../../shared/rules/messages/agentPrompts.ts';
import { nodeContext } from '../nodes.ts';

/** Asks the agent who answers for a node to take over what a run there has done. */
export function closeoutMessage(run: JobExecution): string {
  const { nodeId = '', tableId, rowId, writeback, executionError, knowledge } = run.context ?? {};
  const node = nodeContext(nodeId)?.node;
  return writeCloseout({
    executionId: run.id,
    business: { name: node?.business_name, description: node?.business_description },
    pipeline: { name: node?.pipeline_name, description: node?.pipeline_description },
    node: { name: node?.name ?? nodeId, description: node?.description },
    state: run.status,
    facts: [
      `输入摘要：${run.input_summary || '（无）'}`,
      tableId && `数据表 / 行：${tableId} / ${rowId}`,
      writeback && `系统写回：${writeback.status}${writeback.error ? `；原因：${writeback.error}` : ''}`,
      executionError && `原执行错误：${executionError}`,
    ],
    output: finalOutput(run),
    knowledge: knowledge?.promptBlock,
  });
}
