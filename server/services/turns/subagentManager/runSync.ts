/*
 * Runs one sub-agent in the foreground: it opens a child under a fresh spawn id, waits for its
 * run, reports one closing status on each path, and then returns the text or throws.
 */
import { randomUUID } from 'node:crypto';
import { ToolFailure } from '../../../runtime/session/toolRegistry.ts';
import type { SubagentRun } from '../../../runtime/tools/agents/subagentTypes.ts';
import type { TurnResult } from '../../../runtime/turn/types.ts';
import { NO_OUTPUT, openChild } from './child.ts';

/** Runs a sub-agent to its end; the answer, or the failure, is for the parent's model. */
export async function runSync(run: SubagentRun): Promise<string> {
  const { signal, proxyLease } = run;
  const child = openChild(run, `spawn-${randomUUID()}`);
  let result: TurnResult;
  try {
    result = await child.run({ signal, proxyLease });
  } catch (error) {
    child.report('failed');
    throw error;
  }
  const { reason, content, error } = result;
  // The signal is asked too: a run that ended otherwise after the parent's abort still counts as
  // cancelled, and its content isn't returned.
  if (reason === 'cancelled' || signal?.aborted) {
    child.report('cancelled');
    throw new ToolFailure('Error: 子 Agent 已随父回合取消，尚未得到最终结果');
  }
  if (reason === 'error') {
    child.report('failed');
    throw new ToolFailure(`Error: 子 Agent 执行失败: ${error || '未知错误'}`);
  }
  child.report('completed');
  return content || NO_OUTPUT;
}
