import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { MapMount, NodeEntry } from '../../../../server/shared/records/map.ts';
import { translate as t } from '../../../shared/i18n.ts';
import { readStored, writeEntry } from '../../../shared/platform/storage.ts';
import { mountInfo } from '../../mountInfo.ts';
import { useCatalogueStore } from '../../store/catalogue.ts';
import { useMapStore } from '../../store/map.ts';
import { addMount } from '../mounting.ts';

/** Stands before the id of an agent who isn't at the node yet. */
export const NEW_AGENT = 'agent:';
const KEY = 'vantrel.dutyAgents';

/** Who takes over the results of each node, as the user has decided in this browser. */
export const useDutyAgents = defineStore('dutyAgents', () => {
  const map = useMapStore();
  const catalogue = useCatalogueStore();
  /** The mount of the agent, by node. */
  const chosen = ref(readStored<string>(KEY));
  const isChanging = ref(false);

  const findAgent = (id?: string) => catalogue.agents?.find(({ pureId }) => pureId === id);
  const agentOf = (mount?: MapMount) => findAgent(mount?.item_id);
  /** Nobody is gone while the agents haven't been read. */
  const isGone = (mount: MapMount) => Boolean(catalogue.agents && !agentOf(mount));
  const agentMounts = (node: NodeEntry) => node.mounts.filter(({ item_type: type }) => type === 'agent');

  /** None when the agent has left the node, or has been deleted. */
  function mountOf(node: NodeEntry): MapMount | undefined {
    const mount = agentMounts(node).find(({ id }) => id === chosen.value[node.id]);
    return mount && !isGone(mount) ? mount : undefined;
  }

  function keep(nodeId: string, mountId: string): void {
    chosen.value[nodeId] = mountId;
    writeEntry(KEY, nodeId, mountId || undefined);
  }

  /** The mount of an agent, an agent to be mounted, or nobody. */
  async function choose(nodeId: string, choice: string): Promise<void> {
    if (!choice.startsWith(NEW_AGENT)) return keep(nodeId, choice);
    const agent = findAgent(choice.slice(NEW_AGENT.length));
    if (!agent || isChanging.value) return;
    isChanging.value = true;
    try {
      const mountId = await addMount(nodeId, 'agent', { id: agent.pureId, name: agent.name });
      await map.tree.load();
      keep(nodeId, mountId);
    } finally {
      isChanging.value = false;
    }
  }

  /** How the agent is called at the node, and what its own name is. */
  function labelOf(mount: MapMount): string {
    const name = agentOf(mount)?.name;
    if (!name) return isGone(mount) ? t('map.node.duty.gone') : mountInfo(mount, catalogue).name;
    const { alias } = mount;
    return alias && alias !== name ? t('map.node.duty.named', { alias, name }) : name;
  }

  return { isChanging, findAgent, agentOf, isGone, agentMounts, mountOf, choose, labelOf };
});
