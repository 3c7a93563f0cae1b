/*
 * Holds the contract of one node, keeps it up to date and saves changes to it. It is read again
 * after table events and whenever the content of the map's tree is replaced. Saving runs through
 * change, which does the work first and then reads the flow and the contract anew.
 */
import { onScopeDispose, ref, watch } from 'vue';
import type { NodeContract } from '../../../../server/shared/records/map.ts';
import { api } from '../../../shared/api/index.ts';
import { translate as t } from '../../../shared/i18n.ts';
import { sseBus } from '../../../shared/live/liveEvents.ts';
import { useToast } from '../../../shared/toast.ts';
import { onAnyTable } from '../../anyTable.ts';
import { changeContract } from '../../changeNode.ts';
import { loaded } from '../../loaded.ts';
import { useMapStore } from '../../store/map.ts';

/** What a node takes and gives, as it stands now. */
export function useContract(nodeId: string) {
  const { toast } = useToast();
  const map = useMapStore();
  const isSaving = ref(false);
  const { content, failure, load, loadSoon } = loaded(() => nodeId, api.getMapNodeContract);
  // The subscription must end with the scope, or events would go on loading a contract that nobody
  // shows.
  onScopeDispose(sseBus.follow(onAnyTable(loadSoon)));
  // Only then is it known whether the node is still there.
  watch(() => map.tree.content, loadSoon);

  /** A failure is the caller's to tell. */
  async function change(work: () => Promise<unknown>): Promise<void> {
    isSaving.value = true;
    try {
      await work();
      // The flow isn't waited for, but the contract is: isSaving falls only once the new contract
      // has been read.
      void map.flow.load();
      await load();
    } finally {
      // Also runs when the work throws; the error then goes on to the caller and nothing is read
      // again.
      isSaving.value = false;
    }
  }

  const save = (changed: (contract: NodeContract) => NodeContract) =>
    change(async () => {
      const { wiring } = await changeContract(nodeId, changed);
      const [first] = wiring.errors;
      // Wiring errors are told but not thrown, so change still reads the contract again. The
      // message gives their number and the text of the first.
      if (!first) return;
      const n = wiring.errors.length;
      toast.error(t('map.node.contract.wiringFailed', { n, error: first.error }));
    });

  return { content, failure, load, isSaving, change, save };
}
