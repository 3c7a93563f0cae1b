import { type Asked, hasOutput } from '../llm/index.ts';
import type { WireMessage } from '../llm/types.ts';
import { totalMessageTokens } from '../window/tokens.ts';
import { drainInbox, joinSubagents } from './deliveries.ts';
import { withOverlay } from './intraCompaction.ts';
import { askOnce, showChunk } from './modelCall.ts';
import { ensureReady } from './readiness.ts';
import { STOP_AT_REPEATS } from './repeatGuard.ts';
import { readHistory } from './request.ts';
import {
  append,
  cancelTurn,
  endTurn,
  failTurn,
  instruct,
  isCancelled,
  raise,
  type Turn,
  timed,
} from './state.ts';
import type { TurnResult } from './types.ts';

const FORCE_FINAL_ANSWER = `【步数预算用尽，现在必须收尾】
本回合的工具调用预算已经用完，不能再调用任何工具。请直接给出最终回复，并分为以下三部分：
1. 已完成：按顺序列出有工具结果可以证明的工作。
2. 未完成：列出尚未完成的内容，以及进度停在哪一步。
3. 继续：告诉用户回复「继续」即可从当前进度接着做，无需重新说明任务。
注意：不要给出未经验证的结论，如实说明没有完成的部分。`;

const LOOP_NOTICE =
  `[系统] 检测到同一工具以相同参数连续调用 ${STOP_AT_REPEATS} 次，判定为无效循环，本回合已强制收尾。` +
  '请在回复中如实说明卡住的原因与已排除的方向。';

/** Ends a turn that may call no more tools: the model reports, without any, what is done and what is left. */
export async function forceEnding(
  turn: Turn,
  reason: 'max-iterations' | 'loop-breaker',
): Promise<TurnResult> {
  const steps = turn.step;
  if (await joinSubagents(turn)) drainInbox(turn);
  if (isCancelled(turn)) return cancelTurn(turn, steps);
  turn.options.inbox?.close();
  askForReport(turn, reason);

  const notReady = await ensureReady(turn);
  if (notReady?.reason === 'cancelled') return cancelTurn(turn, steps);
  if (notReady) return failTurn(turn, steps, notReady.error);

  const asked = await timed(turn, () => writeReport(turn));
  const { answer } = asked;
  const wasCancelled = asked.type === 'cancelled';
  if (reason === 'max-iterations' && turn.options.renewableBudget && !wasCancelled) announceExhaustion(turn);
  if (hasOutput(answer)) {
    const { text, reasoning, usage } = answer;
    append(turn, {
      type: 'assistant/message',
      content: text.trim() ? text : '',
      ...(reasoning && { reasoning }),
      ...(usage && { usage }),
    });
  }
  raise(turn, 'agent/turn-finished', { reason: wasCancelled ? 'cancelled' : reason, steps });
  if (wasCancelled) return cancelTurn(turn, steps);
  if (!answer.text.trim()) return endTurn(turn, { reason, steps, content: turn.text });
  return endTurn(turn, { reason, steps, content: answer.text, usage: answer.usage });
}

function askForReport(turn: Turn, reason: 'max-iterations' | 'loop-breaker'): void {
  let header = '';
  if (reason === 'loop-breaker') instruct(turn, LOOP_NOTICE);
  else header = `[本回合已累计执行 ${turn.step} 步工具调用，预算用尽。]\n`;
  console.warn(`[agentLoop] The turn has to end (${reason}) after ${turn.step} steps`);
  instruct(turn, header + FORCE_FINAL_ANSWER);
}

/** A failure ends no turn: what had arrived is used. */
async function writeReport(turn: Turn): Promise<Asked> {
  const asked = await askOnce(turn, reportHistory(turn), [], chunk => {
    if (chunk.type !== 'tool_call_pending') showChunk(turn, chunk);
  });
  if (asked.type !== 'answered')
    console.warn(`[agentLoop] The last answer could not be finished: ${asked.error.message}`);
  return asked;
}

/**
 * The report rests on the whole log where that fits. Where it doesn't, the guard would drop everything but the
 * last steps, the user's request included: then the summary of the turn stands in for its older steps.
 */
function reportHistory(turn: Turn): WireMessage[] {
  const messages = readHistory(turn);
  const fits = totalMessageTokens(messages) <= turn.contextLimit * 0.6;
  return fits ? messages : withOverlay(turn, messages);
}

function announceExhaustion(turn: Turn): void {
  const { step: steps, window, sessionId, options, repeats } = turn;
  const text =
    `工具步数预算已耗尽，已执行 ${steps} 步。任务进度、产物与聊天历史均已保留；` +
    `回复「继续」即可从当前进度获得新的 ${window.size} 步窗口。`;
  raise(turn, 'agent/notification', {
    notification: {
      id: `budget-exhausted-${options.toolMeta?.taskId || sessionId}-${steps}`,
      kind: 'budget_exhausted',
      pending: false,
      timestamp: new Date(turn.now()).toISOString(),
      steps,
      windowSize: window.size,
      text,
      content: `[系统] ${text}`,
      continuation: { ...repeats },
    },
  });
}
