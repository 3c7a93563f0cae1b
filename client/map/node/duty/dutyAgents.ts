import { defineStore } from 'pinia';
import { reactive, ref } from 'vue';
import type { MapMount, NodeEntry } from '../../../../server/shared/records/map.ts';
import { translate as t } from '../../../shared/i18n.ts';
import { useCatalogueStore } from '../../store/catalogue.ts';
import { useMapStore } from '../../store/map.ts';
import { addMount } from '../mounting.ts';

/** Stands before the id of an agent who isn't at the node yet. */
export const NEW_AGENT = 'agent:';

/** Who takes over the results of each node, as the user has decided since the page was opened. */
export const useDutyAgents = defineStore('dutyAgents', () => {
  const map = useMapStore();
  const catalogue = useCatalogueStore();
  /** The mount of the agent, by node. */
  const chosen = reactive(new Map<string, string>());
  const isChanging = ref(false);

  const findAgent = (id?: string) => catalogue.agents?.find(({ pureId }) => pureId === id);
  const agentOf = (mount?: MapMount) => findAgent(mount?.item_id);
  const agentMounts = (node: NodeEntry) => node.mounts.filter(({ item_type: type }) => type === 'agent');

  /** None when the agent has left the node, or has been deleted. */
  function mountOf(node: NodeEntry): MapMount | undefined {
    const mount = agentMounts(node).find(({ id }) => id === chosen.get(node.id));
    return mount && agentOf(mount) ? mount : undefined;
  }

  /** The mount of an agent, an agent to be mounted, or nobody. */
  async function choose(nodeId: string, choice: string): Promise<void> {
    if (!choice.startsWith(NEW_AGENT)) {
      if (choice) chosen.set(nodeId, choice);
      else chosen.delete(nodeId);
      return;
    }
    const agent = findAgent(choice.slice(NEW_AGENT.length));
    if (!agent || isChanging.value) return;
    isChanging.value = true;
    try {
      const mountId = await addMount(nodeId, 'agent', { id: agent.pureId, name: agent.name });
      await map.tree.load();
      chosen.set(nodeId, mountId);
    } finally {
      isChanging.value = false;
    }
  }

  /** How the agent is called at the node, and what its own name is. */
  function labelOf(mount: MapMount): string {
    const name = agentOf(mount)?.name;
    if (!name) return t('map.node.duty.gone');
    const { alias } = mount;
    return alias && alias !== name ? t('map.node.duty.named', { alias, name }) : name;
  }

  return { isChanging, findAgent, agentOf, agentMounts, mountOf, choose, labelOf };
});
