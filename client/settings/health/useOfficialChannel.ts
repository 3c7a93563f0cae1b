import { ref, shallowRef } from 'vue';
import type { OfficialChannelStatus } from '../../../server/shared/records/officialChannel.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { whileShown } from '../../shared/live/whileShown.ts';
import { useSettingsStore } from '../../shared/stores/settings/index.ts';
import { useToast } from '../../shared/toast.ts';

/** Visits share it: while the company server is silent, each would keep one of the few connections of the page. */
let quietSync: ReturnType<typeof api.syncToken> | null = null;

function syncQuietly(): ReturnType<typeof api.syncToken> {
  quietSync ??= api.syncToken().finally(() => {
    quietSync = null;
  });
  return quietSync;
}

/** How the company's official models stand here, and what the user can do about it. */
export function useOfficialChannel() {
  const settings = useSettingsStore();
  const { toast } = useToast();
  const status = shallowRef<OfficialChannelStatus | null>(null);
  /** What the user has started. */
  const busy = ref<'sync' | 'bind' | null>(null);

  async function take(answer: Promise<{ token: OfficialChannelStatus }>): Promise<void> {
    status.value = (await answer).token;
  }

  /** With the company server, which may also offer other models now. */
  async function exchange(answer: Promise<{ token: OfficialChannelStatus }>): Promise<void> {
    await take(answer);
    void settings.fetchCrewaiConfig();
  }

  /** What is known here shows at once. That there is no company server is no failure of the user's. */
  whileShown(() => {
    const log = (error: Error) => console.warn('[Settings] syncToken error:', error.message);
    void take(api.getTokenStatus())
      .catch(log)
      .then(() => exchange(syncQuietly()))
      .catch(log);
    // A key may be bound in another window, or a company join that one.
    return sseBus.follow({ official_models_updated: () => void take(api.getTokenStatus()).catch(log) });
  });

  async function whileBusy(action: 'sync' | 'bind', work: () => Promise<void>): Promise<void> {
    if (busy.value) return;
    busy.value = action;
    await work().finally(() => {
      busy.value = null;
    });
  }

  const sync = () =>
    whileBusy('sync', async () => {
      try {
        await exchange(api.syncToken());
      } catch (error) {
        await take(api.getTokenStatus()).catch(() => {});
        throw error;
      }
      if (status.value?.token_unavailable) toast.error(t('settings.token.unavailable'));
      else toast.success(t('settings.token.synced'));
    });

  const bind = (key: string) =>
    whileBusy('bind', async () => {
      await exchange(api.bindTokenKey(key));
      toast.success(t('settings.token.boundToast'));
    });

  return { status, busy, sync, bind };
}
