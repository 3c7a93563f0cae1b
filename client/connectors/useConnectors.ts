import { reactive, ref, shallowRef } from 'vue';
import { useI18n } from 'vue-i18n';
import type { ConnectorStatus } from '../../server/shared/records/connectors.ts';
import { api, Unreachable } from '../shared/api/index.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { sharedRead } from '../shared/live/sharedRead.ts';
import { whileShown } from '../shared/live/whileShown.ts';
import { useToast } from '../shared/toast.ts';

export type Connectors = ReturnType<typeof useConnectors>;

/** The connectors as the backend last told of them, and what the user does with them. */
export function useConnectors() {
  const { t } = useI18n();
  const { toast } = useToast();
  /** Null until the backend has answered. */
  const connectors = shallowRef<ConnectorStatus[] | null>(null);
  const failure = ref('');
  /** When the backend was last heard; null while it is there. */
  const awaySince = ref<Date | null>(null);
  let heardAt = new Date();
  /** An install takes minutes, and the other connectors go on meanwhile. */
  const busy = reactive(new Set<string>());

  /** News replaces what is shown, unless that is newer. */
  function take(news: Partial<ConnectorStatus>): void {
    heardAt = new Date();
    const known = connectors.value?.find(({ id }) => id === news.id);
    if (!known || !news.toldAt || news.toldAt < known.toldAt) return;
    connectors.value = connectors.value!.map(own => (own === known ? (news as ConnectorStatus) : own));
  }

  const read = sharedRead(api.getConnectors, answer => {
    connectors.value ??= answer.connectors;
    answer.connectors.forEach(take);
    failure.value = '';
    awaySince.value = null;
  });
  const load = () =>
    read().catch((error: Error) => {
      failure.value = error.message;
    });

  whileShown(() => {
    void load();
    return sseBus.follow(
      { connector_updated: take, system_ready: load },
      { onReconnected: load, onReconnect: noteLoss },
    );
  });

  function noteLoss(): void {
    awaySince.value ??= heardAt;
  }

  /** Does something with a connector and shows what came of it; answers whether it went well. */
  async function act(
    id: string,
    work: () => Promise<Partial<ConnectorStatus>>,
    success = '',
  ): Promise<boolean> {
    if (busy.has(id)) return false;
    busy.add(id);
    try {
      const answer = await work();
      if (answer.id) take(answer);
      else await load();
      if (success) toast.success(success);
      return true;
    } catch (error) {
      if (error instanceof Unreachable) noteLoss();
      toast.error(t('connectors.actionFailed', { error: (error as Error).message }));
      return false;
    } finally {
      busy.delete(id);
    }
  }

  return { connectors, failure, awaySince, busy, load, take, act };
}
