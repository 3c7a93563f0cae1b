import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { Plandeck, PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import { nextPlandeckId } from '../../../server/shared/rules/plandeckId.ts';
import { api } from '../api/index.ts';
import type { NewPlandeck } from '../api/plandecks.ts';
import { liveConnection } from '../live/liveConnection.ts';
import { sseBus } from '../live/liveEvents.ts';
import { sharedRead } from '../live/sharedRead.ts';

/** The execution templates, as every screen offers them. */
export const usePlandecksStore = defineStore('plandecks', () => {
  const plandecks = ref<PlandeckSummary[]>([]);
  /** False until the backend has answered for the first time. */
  const isRead = ref(false);
  /** Why they could not be read; empty when they could. */
  const failure = ref('');

  const read = sharedRead(api.getPlandecks, answer => {
    plandecks.value = answer.plandecks ?? [];
    isRead.value = true;
    failure.value = '';
  });

  /** A failed read keeps the old list. */
  async function fetchPlandecks(): Promise<void> {
    await read().catch(error => {
      failure.value = (error as Error).message;
    });
  }

  // Failures of these are the caller's to tell.

  /** Agents and other windows make cards, too, and perhaps just now. */
  async function nextId(): Promise<string> {
    await read();
    return nextPlandeckId(plandecks.value.map(({ id }) => id));
  }

  async function createPlandeck(card: NewPlandeck): Promise<Plandeck> {
    const { plandeck } = await api.createPlandeck(card);
    await fetchPlandecks();
    return plandeck;
  }

  async function updatePlandeck(id: string, fields: Partial<Plandeck>): Promise<void> {
    await api.updatePlandeck(id, fields);
    await fetchPlandecks();
  }

  /** The text is kept as it is, and says what the card becomes. */
  async function updatePlandeckMd(id: string, markdown: string): Promise<void> {
    await api.updatePlandeckMd(id, markdown);
    await fetchPlandecks();
  }

  async function deletePlandeck(id: string): Promise<void> {
    await api.deletePlandeck(id);
    forget(id);
  }

  async function importPlandeck(markdown: string, replace = false): Promise<Plandeck> {
    const { plandeck } = await api.importPlandeck(markdown, replace);
    await fetchPlandecks();
    return plandeck;
  }

  function forget(id: string): void {
    plandecks.value = plandecks.value.filter(plandeck => plandeck.id !== id);
  }

  const { connectSSE, cleanupSSE } = liveConnection(() =>
    sseBus.follow({
      plandeck_created: fetchPlandecks,
      plandeck_updated: fetchPlandecks,
      plandeck_deleted: ({ id }) => {
        forget(id);
        // An answer that is on its way may still hold it.
        void fetchPlandecks();
      },
    }),
  );

  return {
    plandecks,
    isRead,
    failure,
    fetchPlandecks,
    nextId,
    createPlandeck,
    updatePlandeck,
    updatePlandeckMd,
    deletePlandeck,
    importPlandeck,
    connectSSE,
    cleanupSSE,
  };
});
