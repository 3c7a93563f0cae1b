/*
 * Has the agent create, follow or change a card, called Plandeck in the prompts. Running and
 * changing put the card's content into the prompt, and both go through `withCard`, which keeps
 * long content out of it. Creating and changing also list the agents that the board knows, as a
 * card must name them by their full ids.
 */
import { MAX_MESSAGE_LENGTH } from '../../../server/shared/rules/messages/chatMessage.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import PickerModal from '../../shared/dialogs/PickerModal.vue';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import { useToast } from '../../shared/toast.ts';
import type { ChatSession } from '../store/records.ts';
import { type Command, idAndRequest } from './command.ts';

/** The agent makes a card. */
export const ec: Command = {
  key: 'ec',
  texts: 'ec',
  run: ({ session, rest, ask }) =>
    ask(`请帮我创建一个 Plandeck，主题是：${rest}

请调用 create_plandeck 工具来创建此卡片。
id 建议格式：ec-简短主题词（小写，短横线连接）。
请根据主题设计合适的 id、name、category、tags、resources、workflow 和 conventions。${listAgents(session)}`),
};

/** The agent works by a card. */
export const ecrun: Command = {
  key: 'ecrun',
  texts: 'ecrun',
  offersChoice: true,
  run: async ({ ask }) => {
    const cards = usePlandecksStore();
    // Right after a reload.
    if (!cards.isRead) await cards.fetchPlandecks();
    const { plandecks: items } = cards;
    const { toast } = useToast();
    if (items.length === 0) {
      toast.info(t('chat.slash.noRunnablePlandecks'));
      return;
    }
    const card = await openDialog(PickerModal, { title: t('chat.picker.selectPlandeck'), items });
    if (!card) return;
    try {
      const { markdown = '' } = await api.getPlandeckMd(card.id);
      // The chat shows only the short "/ecrun" line with the card's name, while the agent gets the
      // whole content.
      const prompt = withCard(card.id, markdown, content => `请按照以下 Plandeck 执行：\n\n${content}`);
      await ask(prompt, `/ecrun ${card.name}`);
    } catch (error) {
      // Covers the reading of the card as well as the sending of the prompt.
      toast.error(t('chat.errors.runFailed', { msg: (error as Error).message }));
    }
  },
};

/** The agent changes a card; what it proposes instead becomes of that card, too. */
export const ecModify: Command = {
  key: 'ec-modify',
  texts: 'ecModify',
  run: async ({ session, input, ask }) => {
    const { id, request } = idAndRequest(input);
    if (!id) {
      useToast().toast.info(t('chat.slash.ecModifyUsage'));
      return;
    }
    // A card that can't be read is treated like an empty one: the prompt says that the content
    // could not be had, and the request still goes out.
    const { markdown } = await api.getPlandeckMd(id).catch(() => ({ markdown: '' }));
    const promptWith = (content: string) => `请帮我修改 Plandeck [${id}]，修改需求：${request}

现有内容：
${content}

请调用 update_plandeck 工具完成修改，只传入需要修改的字段。${listAgents(session)}`;
    return ask(withCard(id, markdown || '（无法获取）', promptWith));
  },
};

/** A card that is too long for a message is read by the agent itself. */
function withCard(id: string, markdown: string, promptWith: (content: string) => string): string {
  // Builds the prompt in full first, since the limit applies to the text around the card, too. If
  // it is too long, the same text is built again with a hint in place of the content, naming the
  // tool and the card's id.
  const prompt = promptWith(markdown);
  if (prompt.length <= MAX_MESSAGE_LENGTH) return prompt;
  return promptWith(`（内容较长，请先调用 list_agent_plandecks 工具读取，plandeck_id 为 ${id}）`);
}

/** Which agents a card can be given to. */
function listAgents({ agentId }: ChatSession): string {
  // Without agents the whole section is left out, so the prompt doesn't demand a choice from an
  // empty list.
  const { agents } = useBoardStore();
  if (agents.length === 0) return '';
  return `

【可用 Agent 列表】（调用 create_plandeck / update_plandeck 时，agent 字段必须从以下列表中选择完整 ID，不要手写）：
${agents.map(({ id, name }) => `- ${id}${name ? `（${name}）` : ''}`).join('\n')}

当前会话 Agent: ${agentId}`;
}
