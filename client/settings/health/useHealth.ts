import { useIntervalFn } from '@vueuse/core';
import { ref, shallowRef } from 'vue';
import type { HealthReport } from '../../../server/shared/records/health.ts';
import { whileShown } from '../../shared/live/whileShown.ts';

const POLL_MS = 5000;
/** A busy backend may take its time with an answer or two. */
const MAX_UNANSWERED = 2;

/** The state of the backend, read again every five seconds while the calling screen is shown. */
export function useHealth() {
  /** The last one stays when the backend doesn't answer any more. */
  const report = shallowRef<HealthReport | null>(null);
  const isAway = ref(false);
  let unanswered = 0;

  async function read(): Promise<void> {
    if (++unanswered > MAX_UNANSWERED) isAway.value = true;
    try {
      const response = await fetch('/health/detailed');
      if (!response.ok) return;
      report.value = await response.json();
      unanswered = 0;
      isAway.value = false;
    } catch (error) {
      console.warn('[Settings] Failed to fetch health:', error);
      isAway.value = true;
    }
  }

  const { pause, resume } = useIntervalFn(read, POLL_MS, { immediate: false });
  whileShown(() => {
    unanswered = 0;
    void read();
    resume();
    return pause;
  });
  return { report, isAway };
}
