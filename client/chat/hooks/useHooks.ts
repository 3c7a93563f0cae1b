import { onBeforeUnmount, reactive, ref } from 'vue';
import type { DeliveryMode, Hook, HookFire } from '../../../server/shared/records/hooks.ts';
import { isSameAgent } from '../../../server/shared/rules/agentId.ts';
import { isSpent } from '../../../server/shared/rules/triggers.ts';
import { api } from '../../shared/api/index.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { sharedRead } from '../../shared/live/sharedRead.ts';
import type { ChatSession } from '../store/records.ts';

export type Hooks = ReturnType<typeof useHooks>;

/** What wakes the agents; it goes on while nobody looks at it. */
export function useHooks() {
  /** The newest first; null until they are read. */
  const list = ref<Hook[] | null>(null);
  /** Why something could not be read or done; empty when it could. */
  const failure = ref('');
  /** The trigger whose firings are shown. */
  const openId = ref<string | null>(null);
  /** The newest first; null until they are read. */
  const fires = ref<HookFire[] | null>(null);
  const firesFailure = ref('');

  const read = sharedRead(
    () => api.getHooks(),
    answer => {
      list.value = answer.hooks ?? [];
    },
  );
  const readFires = sharedRead(
    async () => {
      const id = openId.value;
      return { id, fires: id ? ((await api.getHookFires(id)).fires ?? []) : null };
    },
    answer => {
      if (answer.id !== openId.value) return;
      fires.value = answer.fires;
      firesFailure.value = '';
    },
  );

  /** Clears what failed before; the triggers of the last time stay. */
  async function refresh(): Promise<void> {
    failure.value = '';
    await read().catch(tell);
  }

  const refreshFires = () =>
    readFires().catch(error => {
      firesFailure.value = (error as Error).message;
    });

  const tell = (error: unknown) => {
    failure.value = (error as Error).message;
  };

  /** Reading again must not wipe away why it failed. */
  async function act(work: () => Promise<unknown>): Promise<void> {
    const error = await work().then(
      () => null,
      error => error,
    );
    await refresh();
    if (error) tell(error);
  }

  const toggle = ({ id, enabled }: Hook) => act(() => (enabled ? api.pauseHook(id) : api.resumeHook(id)));
  const deliver = ({ id }: Hook, mode: DeliveryMode) => act(() => api.updateHookDeliveryMode(id, mode));

  async function remove({ id }: Hook): Promise<void> {
    await act(() => api.deleteHook(id));
    if (!list.value?.some(hook => hook.id === openId.value)) openId.value = null;
  }

  async function retry({ id }: Hook, fire: HookFire): Promise<void> {
    await act(() => api.retryHookFire(id, fire.id));
    await refreshFires();
  }

  function open(id: string | null): void {
    openId.value = id;
    fires.value = null;
    void refreshFires();
  }

  void refresh();
  const release = sseBus.follow(
    {
      hook_created: refresh,
      hook_updated: refresh,
      hook_deleted: refresh,
      hook_fired: ({ hookId }) => {
        void refresh();
        if (hookId === openId.value) void refreshFires();
      },
      // The turn of a firing has ended.
      agent_status: ({ agentId, status }) => {
        const hook = list.value?.find(({ id }) => id === openId.value);
        if (status === 'idle' && isSameAgent(hook?.agentId, agentId)) void refreshFires();
      },
    },
    { onReconnected: refresh },
  );
  onBeforeUnmount(release);

  return reactive({
    list,
    failure,
    openId,
    fires,
    firesFailure,
    refresh,
    toggle,
    deliver,
    remove,
    retry,
    open,
  });
}

/** Those that wake somebody in a conversation. */
export function hooksOf(hooks: Hook[], { type, agentId, agentIds }: ChatSession): Hook[] {
  const ids = type === 'p2p' ? [agentId] : agentIds;
  return hooks.filter(hook => ids.some(id => isSameAgent(id, hook.agentId)));
}

export const isActive = (hook: Hook): boolean => hook.enabled && !isSpent(hook);
