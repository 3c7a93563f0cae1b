import { useIntervalFn } from '@vueuse/core';
import { computed, ref, watch } from 'vue';
import type { ChatMessage } from '../store/records.ts';

/** How long a reply takes, counted while it is being written and then kept. */
export function useElapsed(message: ChatMessage) {
  const now = ref(Date.now());
  const wasStreaming = ref(false);
  const tick = () => {
    now.value = Date.now();
  };
  const { pause, resume } = useIntervalFn(tick, 1000, { immediate: false });
  watch(
    () => message.isStreaming,
    isStreaming => {
      if (isStreaming) wasStreaming.value = true;
      else pause();
      tick();
      if (isStreaming) resume();
    },
    { immediate: true },
  );

  const ms = computed(() => Math.max(0, now.value - Date.parse(message.timestamp)));
  const clock = computed(() => {
    const seconds = Math.floor(ms.value / 1000);
    return [Math.floor(seconds / 60), seconds % 60].map(part => String(part).padStart(2, '0')).join(':');
  });
  /** In seconds, as a reload will show it; nothing for a reply whose duration nobody has measured. */
  const duration = computed(() => {
    const isMeasured = wasStreaming.value && message.end !== 'cut-off';
    const taken = message.durationMs ?? (isMeasured ? ms.value : undefined);
    return taken === undefined ? '' : (taken / 1000).toFixed(1);
  });
  return { clock, duration };
}
