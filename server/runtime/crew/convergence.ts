/*
 * Has the manager of a crew close its discussion with a proposal, a plan block or a summary. The
 * mode picks an instruction, which follows the transcript as the newest message of a member turn,
 * and `speak` wraps that turn to store and report the answer. A `plan-final` answer without a
 * usable block is asked for once more.
 */
import { STEPS_STAND_ALONE } from '../../shared/rules/messages/planning.ts';
import type { RuntimeContext } from '../session/types.ts';
import { buildTranscript, speak } from './discussion.ts';
import { runMemberTurn } from './memberTurn.ts';
import { extractPlanBlock } from './planBlock.ts';
import { managerOf } from './roster.ts';
import type { ConvergenceMode, CrewOptions, MemberAnswer } from './types.ts';

const CONVERGE_INSTRUCTION = `讨论到此为止，请你（Manager）收敛讨论并给出方案建议。要求：
1. 视讨论为已经充分：明显的缺口由你自行判断补全，不要反问。
2. 优先复用已有的工作流（可用 list_jobs 查询），并注明来源 Job ID。
3. 用步骤清单清楚地呈现方案，每一步写明负责的成员（必须在花名册中）和任务。${STEPS_STAND_ALONE}
4. 不要输出 [PLAN] 方案块。整条消息使用用户的语言，并在末尾询问"需要我把这个方案制作成工作流吗？"（用户说英文时问"Shall I turn this plan into a workflow?"，说其他语言时用那种语言问），然后等待用户回答。`;

/**
 * The tags and the keys `title` and `steps` must match what `extractPlanBlock` looks for, or each
 * answer would count as having no plan.
 */
const FINALIZE_INSTRUCTION = `用户已确认要把方案制作成工作流。请把刚才的方案固化为方案块输出：
1. 先用一段通俗的话说明方案的思路。这段话和方案块里的文字都使用用户的语言。
2. 每个步骤包含 title、description 和 agent（负责成员的名字，必须在花名册中）。${STEPS_STAND_ALONE}
3. 需要审核某一步的产出时，在它后面加一个审核步骤，写上 "stepType":"review"，由另一位成员负责；被驳回的产出会回到前一步重做。第一步和最后一步不能是审核步骤。
4. 在消息末尾严格按以下格式输出方案块：
[PLAN]
{"title":"方案标题","description":"方案说明","steps":[{"title":"步骤标题","description":"步骤说明","agent":"成员名字"}]}
[/PLAN]`;

const SUMMARY_INSTRUCTION = `讨论到此为止，请你（Manager）对刚才的讨论做总结。要求：
1. 提炼每位成员的核心观点，指出共识与分歧。
2. 条理清楚、简明扼要，可以直接阅读，使用用户的语言。
3. 只做总结：除非用户明确要求，不要输出 [PLAN] 方案块，也不要设计工作流。`;

const INSTRUCTIONS: Record<ConvergenceMode, string> = {
  plan: CONVERGE_INSTRUCTION,
  'plan-final': FINALIZE_INSTRUCTION,
  summary: SUMMARY_INSTRUCTION,
};

const PLAN_MISSING =
  '\n\n[系统] 你上次的回复缺少合法的 [PLAN] 方案块（JSON 需含 title 和 steps 数组），请补充。';

/** Lets the manager bring the discussion to its end. */
export function runConvergence(
  ctx: RuntimeContext,
  options: CrewOptions,
  mode: ConvergenceMode,
): Promise<MemberAnswer> {
  const { crew, roster, sessionId } = options;
  const manager = managerOf(roster);
  const names = roster.map(({ name }) => name).join('、');
  const ask = (instruction: string) =>
    runMemberTurn(ctx, options, {
      member: manager,
      purpose: 'converge',
      crewName: crew.name,
      briefing: `\n\n你是这个团队的 Manager。花名册成员：${names}。`,
      messages: [...buildTranscript(ctx, sessionId), instruction],
    });

  // Both tries run within one `speak`, which stores an answer only when the turn is over. So a
  // first try without a block never reaches the transcript, and the second has to repeat the whole
  // instruction.
  return speak(ctx, options, manager, async () => {
    const answer = await ask(INSTRUCTIONS[mode]);
    // An interrupted answer counts as done, so that a cancel isn't followed by another request. A
    // failed one has an empty text, thus no plan, and is tried again.
    const isDone = mode !== 'plan-final' || answer.interrupted || extractPlanBlock(answer.text);
    return isDone ? answer : ask(FINALIZE_INSTRUCTION + PLAN_MISSING);
  });
}
