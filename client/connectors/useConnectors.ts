import { storeToRefs } from 'pinia';
import { reactive } from 'vue';
import { useI18n } from 'vue-i18n';
import type { ConnectorStatus } from '../../server/shared/records/connectors.ts';
import { isRefusedWith, Unreachable } from '../shared/api/index.ts';
import { whileShown } from '../shared/live/whileShown.ts';
import { useConnectorsStore } from '../shared/stores/connectors.ts';
import { useToast } from '../shared/toast.ts';

export type Connectors = ReturnType<typeof useConnectors>;

/** What the user does with the connectors. */
export function useConnectors() {
  const { t } = useI18n();
  const { toast } = useToast();
  const store = useConnectorsStore();
  const { load, take, noteLoss } = store;
  /** What is under way: an install takes minutes, and neither other connectors nor their messages wait for it. */
  const busy = reactive(new Set<string>());

  whileShown(() => {
    void load();
    return () => {};
  });

  /**
   * Does something, once at a time, and shows what came of it; answers whether it went well. `name`: the connector, or what
   * of it can be done beside everything else.
   */
  async function act(
    name: string,
    work: () => Promise<Partial<ConnectorStatus>>,
    success = '',
  ): Promise<boolean> {
    if (busy.has(name)) return false;
    busy.add(name);
    try {
      const answer = await work();
      if (answer.id) take(answer);
      else await load();
      if (success) toast.success(success);
      return true;
    } catch (error) {
      if (error instanceof Unreachable) noteLoss();
      // The user has given it up.
      if (!isRefusedWith(error, 'CONNECTOR_LOGIN_CANCELLED'))
        toast.error(t('connectors.actionFailed', { error: (error as Error).message }));
      return false;
    } finally {
      busy.delete(name);
    }
  }

  return { ...storeToRefs(store), busy, load, take, act };
}
