import { listActions } from '../../../models/stepActions.ts';
import type { ExecutionContext, JobStep } from '../../../shared/records/jobs.ts';
import { describeActions } from '../../../shared/rules/messages/toolActions.ts';
import { windowOf } from '../../llm/index.ts';
import { block } from '../stepNotes.ts';
import { talkSince } from './talk.ts';

/** The share of an agent's window that each of the two lists may take, */
const WINDOW_SHARE = 0.1;
/** and that of what the rest of the prompt leaves. */
const LEFT_SHARE = 0.25;

const TELL_RESULTS = '后面的步骤看不到这段对话：其中属于这一步的成果，请完整写进这次的回复，再附上完成标记。';

/**
 * What an agent that is given a step again must know, as it remembers nothing: what has been changed for it in this run,
 * and what the user has said to the agent since. Empty for the first time.
 */
export function doneBefore(
  step: JobStep,
  context: ExecutionContext | null,
  agentId: string,
  leftTokens: number,
): string {
  // A character takes a token at most.
  const room = Math.min(windowOf(agentId) * WINDOW_SHARE, leftTokens * LEFT_SHARE);
  const actions = describeActions(listActions(step), room);
  const since = context?.begunAt?.[step.id];
  const talk = since && talkSince({ since, resumedAt: context.resumedAt }, step, agentId, room);
  return [
    talk &&
      block(
        '这一步开始之后，用户与你的对话（用户的答复以此为准，其中已经做完的事不要再做）：',
        `${talk}\n\n${TELL_RESULTS}`,
      ),
    actions &&
      block(
        '本次运行中已经为这一步执行过的操作（按先后顺序）：',
        `${actions}\n\n这些操作不要重复执行，请在此基础上继续。结果未知的操作，先核实是否已经生效；只有确实没有生效，或者上文的意见明确要求时，才再次执行。`,
      ),
  ]
    .filter(Boolean)
    .join('');
}
