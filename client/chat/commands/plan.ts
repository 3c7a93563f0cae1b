/*
 * Asks the agent for a plan in a fixed form, between [PLAN] marks, so that its answer can be told
 * apart from ordinary text. Without a requirement the user only sees how the command is used.
 */
import { STEPS_STAND_ALONE } from '../../../server/shared/rules/messages/planning.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import { planningAgentOf } from '../proposals/plan.ts';
import type { Command } from './command.ts';

const LINE = '─'.repeat(32);

/** The agent answers with a plan, which the page offers to turn into a job. */
export const plan: Command = {
  key: 'plan',
  texts: 'plan',
  run: ({ session, rest, ask }) => {
    if (rest) return ask(promptFor(rest, planningAgentOf(session)));
    useToast().toast.info(t('chat.slash.planUsage'));
  },
};

/**
 * The example is serialised from an object, so the agent is shown valid JSON, and both of its
 * steps already carry the planning agent's id.
 */
function promptFor(requirement: string, agent: string): string {
  const step = (n: number) => ({ title: `步骤${n}标题`, description: `步骤${n}描述`, agent });
  const example = { title: '计划标题', description: '计划描述', steps: [step(1), step(2)] };
  return `请为以下需求制定一个详细的执行计划。

用户需求：${requirement}

请先分析需求，再把它拆成具体的步骤，为每个步骤写明标题、描述和执行的 Agent。需要审核某一步的产出时，在它后面单独加一个审核步骤，并写上 "stepType": "review"：产出被驳回时会重做那一步。第一步不能是审核步骤。计划使用用户的语言。

${STEPS_STAND_ALONE}

${LINE}
⚠️  重要：你的回复必须严格遵循以下格式，不要添加任何额外解释文字：

[PLAN]
${JSON.stringify(example, null, 2)}
[/PLAN]

${LINE}

请确保步骤具体、可执行。不要在 [PLAN] 标记外添加任何其他内容。`;
}
