import { useIntervalFn } from '@vueuse/core';
import { ref } from 'vue';
import type { HealthStatus } from '../../server/shared/records/health.ts';
import { api } from '../shared/api/index.ts';

const INTERVAL_MS = 10_000;

export type ShownHealth = HealthStatus | 'unknown';

/** The health and the brand of the backend, read again every ten seconds. */
export function useBackendStatus() {
  const health = ref<ShownHealth>('unknown');
  const brand = ref({ title: document.title, iconUrl: '' });

  async function checkHealth(): Promise<void> {
    try {
      // A backend that hangs isn't healthy either, and what waits for it would hold up the page's other requests.
      const response = await fetch('/health/detailed', { signal: AbortSignal.timeout(INTERVAL_MS) });
      health.value = response.ok ? ((await response.json()).status ?? 'unknown') : 'unhealthy';
    } catch {
      health.value = 'unhealthy';
    }
  }

  async function readBrand(): Promise<void> {
    // A brand that can't be read stays as it was.
    const answer = await api.getBranding().catch(() => undefined);
    if (!answer) return;
    brand.value = { title: answer.title || brand.value.title, iconUrl: answer.iconUrl ?? '' };
    document.title = brand.value.title;
  }

  const read = () => {
    void checkHealth();
    void readBrand();
  };
  useIntervalFn(read, INTERVAL_MS);
  return { health, brand, read };
}
