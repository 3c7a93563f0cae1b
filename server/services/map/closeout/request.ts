import { finalOutput } from '../../../models/jobExecutions.ts';
import type { JobExecution } from '../../../shared/records/jobs.ts';
import { nodeContext } from '../nodes.ts';

/** Asks the agent who answers for a node to take over what a run there has done. */
export function closeoutMessage(run: JobExecution): string {
  const { nodeId = '', tableId, rowId, writeback, executionError, knowledge } = run.context ?? {};
  const node = nodeContext(nodeId)?.node;
  const named = (name: string, description?: string | null) => name + (description ? `——${description}` : '');
  const block = knowledge?.promptBlock;
  const lines = [
    '[业务环节收尾任务]',
    '你是本环节指定的 Worker，不是原工作流/轻应用的内部执行 Agent。内部执行已经结束，请负责本次业务收尾。',
    '',
    `业务：${named(node?.business_name ?? '未知', node?.business_description)}`,
    `链路：${named(node?.pipeline_name ?? '未知', node?.pipeline_description)}`,
    `环节：${named(node?.name ?? nodeId, node?.description)}`,
    `执行 ID：${run.id}`,
    `原执行状态：${run.status}`,
    `输入摘要：${run.input_summary || '（无）'}`,
    tableId && `数据表 / 行：${tableId} / ${rowId}`,
    writeback && `系统写回：${writeback.status}${writeback.error ? `；原因：${writeback.error}` : ''}`,
    executionError && `原执行错误：${executionError}`,
    `最终业务产出：\n${finalOutput(run) || '（无产出）'}`,
    block && `\n${block}`,
    '请根据环节职责验收产出，推进业务状态、完成交接，或处理异常。不要重新启动原工作流，不要重复系统已经完成的字段写回。',
    '完成收尾或确认无法收尾后，回复末尾必须严格附上：',
    `[NODE_CLOSE ${run.id}]`,
    'status: complete | error',
    'message: <收尾结果或无法收尾原因>',
  ];
  return lines.filter(line => line === '' || line).join('\n');
}
