import { reactive, ref, shallowRef } from 'vue';
import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { api, isMissing } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { sharedRead } from '../../shared/live/sharedRead.ts';
import { whileShown } from '../../shared/live/whileShown.ts';
import { useToast } from '../../shared/toast.ts';

export type OpenCard = ReturnType<typeof useOpenCard>;

/**
 * The card in the drawer, as it is now: others may change it while the user looks at it. Where the user has written in
 * it, it stays open whatever becomes of it.
 */
export function useOpenCard(isWritten: () => boolean) {
  const { toast } = useToast();
  const id = ref<string | null>(null);
  /** Null until it is read. */
  const card = shallowRef<Plandeck | null>(null);
  /** Whether others have deleted it since. */
  const isGone = ref(false);
  /** Counts the cards that have come and gone, also those that another one replaced under the same id. */
  const turn = ref(0);

  const read = sharedRead(
    async () => {
      const wanted = id.value;
      return { wanted, card: wanted ? await api.getPlandeck(wanted) : null };
    },
    answer => {
      if (answer.wanted !== id.value) return;
      card.value = answer.card;
      isGone.value = false;
    },
  );

  async function open(wanted: string): Promise<void> {
    if (wanted !== id.value) card.value = null;
    id.value = wanted;
    isGone.value = false;
    turn.value++;
    try {
      await read();
    } catch (error) {
      if (id.value === wanted) close();
      throw error;
    }
  }

  function close(): void {
    id.value = null;
    card.value = null;
    isGone.value = false;
    turn.value++;
  }

  function lose(): void {
    if (isGone.value) return;
    if (isWritten()) isGone.value = true;
    else close();
    toast.success(t('plandeck.toast.deleteSuccess'));
  }

  /** Unless the card is gone, a failed read changes nothing. */
  async function refresh(): Promise<void> {
    await read().catch(error => {
      if (isMissing(error)) lose();
    });
  }

  /** For the live events, which tell of every card. */
  const ifOpen = (action: () => unknown) => (event: { id: string }) =>
    void (event.id === id.value && action());
  whileShown(() => {
    return sseBus.follow(
      {
        plandeck_updated: ifOpen(refresh),
        // Another card under the same id, unless the page has read it already.
        plandeck_created: ifOpen(async () => {
          const before = JSON.stringify(card.value);
          await refresh();
          if (JSON.stringify(card.value) === before) return;
          if (isWritten()) toast.info(t('plandeck.toast.replaced'));
          else turn.value++;
        }),
        plandeck_deleted: ifOpen(lose),
      },
      { onReconnected: refresh },
    );
  });

  return reactive({ id, card, isGone, turn, open, close, refresh });
}
