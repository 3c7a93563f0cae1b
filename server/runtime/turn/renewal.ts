import type { ModelAnswer } from '../llm/index.ts';
import type { ToolCall, ToolSchema } from '../llm/types.ts';
import { normalizeToolCalls } from '../toolWire/index.ts';
import { RENEWAL_TOOL_NAME, renewWindow } from './budget.ts';
import { withOverlay } from './intraCompaction.ts';
import { askOnce } from './modelCall.ts';
import { ensureReady, type NotReady } from './readiness.ts';
import { readHistory } from './request.ts';
import { append, instruct, isCancelled, raise, type Turn } from './state.ts';

const RENEWAL_TOOL_SCHEMA: ToolSchema = {
  type: 'function',
  function: {
    name: RENEWAL_TOOL_NAME,
    description:
      'Apply for another tool-call budget window for the current unfinished task. ' +
      'No justification or self-evaluation is required.',
    parameters: { type: 'object', properties: {}, additionalProperties: false },
  },
};
const REFUSED = `申请未受理：预算决策阶段只接受一个空参数的 ${RENEWAL_TOOL_NAME} 调用；其他工具均未执行。`;

/** Asks the model, out of the user's sight, whether it needs another window; opens it if so. */
export async function requestRenewal(turn: Turn): Promise<'renewed' | 'refused' | NotReady> {
  if (isCancelled(turn)) return { reason: 'cancelled' };
  const notReady = await ensureReady(turn);
  if (notReady) return notReady;

  const { step, window } = turn;
  instruct(
    turn,
    `[Tool Call Budget Window] 当前窗口已用完，任务已累计执行 ${step} 步。` +
      `若工作尚未完成且需要继续调用工具，请调用 ${RENEWAL_TOOL_NAME}（空参数）申请下一个 ${window.size} 步窗口；` +
      '无需总结进度或自我评价。若不申请，本回合将按预算耗尽收尾。',
  );
  const asked = await askOnce(turn, withOverlay(turn, readHistory(turn)), [RENEWAL_TOOL_SCHEMA]);
  if (isCancelled(turn)) return { reason: 'cancelled' };
  if (asked.type !== 'answered') {
    raise(turn, 'agent/error', { error: asked.error.message });
    return { reason: 'error', error: asked.error };
  }

  const { answer } = asked;
  const calls = normalizeToolCalls(answer.toolCalls, { prefix: 'budget' });
  const renewed = asksForWindow(calls);
  logExchange(turn, answer, calls, renewed);
  if (!renewed) return 'refused';
  turn.window = renewWindow(window);
  announceRenewal(turn);
  return 'renewed';
}

function asksForWindow(calls: ToolCall[]): boolean {
  const [call] = calls;
  if (calls.length !== 1 || call!.name !== RENEWAL_TOOL_NAME) return false;
  return Object.keys(JSON.parse(call!.arguments)).length === 0;
}

/** None of these calls is ever run, but each needs its result. */
function logExchange(turn: Turn, answer: ModelAnswer, calls: ToolCall[], renewed: boolean): void {
  append(turn, {
    type: 'assistant/message',
    content: answer.text || (calls.length > 0 ? null : ''),
    ...(calls.length > 0 && { toolCalls: calls }),
    ...(answer.reasoning && { reasoning: answer.reasoning }),
  });
  const accepted = `申请已受理，新的工具预算窗口为 ${turn.window.size} 步。任务历史、产物和循环护栏均已保留。`;
  for (const { id, name } of calls) {
    append(turn, {
      type: 'tool/result',
      toolCallId: id,
      name,
      content: renewed ? accepted : REFUSED,
    });
  }
}

function announceRenewal(turn: Turn): void {
  const { step, window, sessionId, options } = turn;
  console.log(`[agentLoop] More steps granted after step ${step}: up to step ${window.end}`);
  raise(turn, 'agent/notification', {
    notification: {
      id: `budget-renewed-${options.toolMeta?.taskId || sessionId}-${step}`,
      kind: 'budget_renewed',
      pending: false,
      timestamp: new Date(turn.now()).toISOString(),
      steps: step,
      windowSize: window.size,
      text: `已获得新的 ${window.size} 步工具预算窗口，任务从当前进度继续。`,
      content: `[系统] 已获得新的 ${window.size} 步工具预算窗口，任务历史与循环护栏保持不变。`,
    },
  });
}
