import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import { api } from '../api/index.ts';
import { sseBus } from '../liveEvents.ts';
import { sharedRead } from '../sharedRead.ts';

/** The execution templates, as every screen offers them. */
export const usePlandecksStore = defineStore('plandecks', () => {
  const plandecks = ref<PlandeckSummary[]>([]);
  /** Why they could not be read; empty when they could. */
  const failure = ref('');

  const read = sharedRead(api.getPlandecks, answer => {
    plandecks.value = answer.plandecks ?? [];
    failure.value = '';
  });

  /** A failed read keeps the old list. */
  async function fetchPlandecks(): Promise<void> {
    await read().catch(error => {
      failure.value = (error as Error).message;
    });
  }

  let release = () => {};

  function connectSSE(): void {
    release();
    release = sseBus.follow({
      plandeck_created: fetchPlandecks,
      plandeck_updated: fetchPlandecks,
      plandeck_deleted: ({ id }) => {
        plandecks.value = plandecks.value.filter(plandeck => plandeck.id !== id);
      },
    });
  }

  const cleanupSSE = () => release();

  return { plandecks, failure, fetchPlandecks, connectSSE, cleanupSSE };
});
