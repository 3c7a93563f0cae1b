/*
 * Lets the user pick a node of the business map and has the agent carry out its work. The map is
 * read anew on each run and flattened into one list, whose entries serve the picker and the prompt
 * alike. The chat shows a short line with the names of business and node instead of the long
 * prompt.
 */
import type { BusinessEntry } from '../../../server/shared/records/map.ts';
import { api } from '../../shared/api/index.ts';
import { openDialog } from '../../shared/dialogs/index.ts';
import PickerModal from '../../shared/dialogs/PickerModal.vue';
import { translate as t } from '../../shared/i18n.ts';
import { businessNodes } from '../../shared/names/businessNodes.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useToast } from '../../shared/toast.ts';
import type { Command } from './command.ts';

/** The agent does the work of a node of the business map. */
export const twin: Command = {
  key: 'twin',
  texts: 'twin',
  isThere: () => useSettingsStore().isFeatureEnabled('businessMap'),
  // Needs the exact word, so "/twins" means nothing here.
  isMeant: input => input === '/twin',
  offersChoice: true,
  run: async ({ ask }) => {
    const { toast } = useToast();
    // The failure is told here and leaves `tree` undefined, which ends the command on the next
    // line.
    const tree = await api.getMap().catch((error: Error) => {
      toast.error(t('chat.slash.loadFailed', { msg: error.message }));
    });
    if (!tree) return;
    const items = flattenMapNodes(tree.businesses);
    if (items.length === 0) return toast.info(t('chat.slash.noTwinNodes'));
    const picked = await openDialog(PickerModal, { title: t('chat.picker.selectTwinNode'), items });
    // Looks the choice up in the own list, which holds the business and pipeline that the prompt
    // needs. A closed picker has no id, finds nothing and ends the command.
    const item = items.find(({ id }) => id === picked?.id);
    if (!item) return;
    return ask(
      promptFor(item),
      t('chat.slash.twinLaunch', { business: item.businessName, node: item.nodeName }),
    );
  },
};

/**
 * Derived from the function below, so a field added there is known to the prompt as well.
 */
type NodeItem = ReturnType<typeof flattenMapNodes>[number];

/** Every node of the map, as it is offered where one is chosen. */
const flattenMapNodes = (businesses: BusinessEntry[]) =>
  businesses.flatMap(businessNodes).map(({ business, pipeline, node }) => ({
    id: node.id,
    businessId: business.id,
    nodeId: node.id,
    businessName: business.name,
    pipelineName: pipeline.name,
    nodeName: node.name,
    name: `${business.name} / ${node.name}`,
    description: [pipeline.name, node.description].filter(Boolean).join(' · '),
  }));

/**
 * Gives names along with the ids of business and node, as names alone need not be unique.
 */
const promptFor = ({ businessName, businessId, pipelineName, nodeName, nodeId }: NodeItem): string =>
  `【业务孪生执行】
本次消息是明确的业务孪生执行请求，不是普通聊天。
业务：${businessName}（businessId: ${businessId}）
链路：${pipelineName}
环节：${nodeName}（nodeId: ${nodeId}）
任务：开始执行此环节。

请先读取该环节的职责、输入产出契约和挂载能力，再执行当前环节需要完成的工作。按环节契约将业务产出回写业务表，并根据实际结果推进业务状态；不要只运行外部程序或只汇报过程就结束。如果当前信息不足，请明确说明缺少什么。`;
