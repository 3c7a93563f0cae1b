import { until, useEventListener } from '@vueuse/core';
import { computed, onScopeDispose, reactive, ref, type ShallowRef } from 'vue';
import type { PageStatus } from '../../../server/shared/records/apps.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { useToast } from '../../shared/toast.ts';
import { loaded } from '../loaded.ts';
import { endingOf } from './endingOf.ts';
import type { Container } from './useContainer.ts';

const WARNING_MS = 6000;
/** The programs that serve a page may take half a minute to start, and then it is heard out. */
const LOADING_MS = 45_000;

/** What the canvas says of the page as it is saved; null until that is there. */
export type PageEvidence = Partial<PageStatus> | null;

/** Tries out whether the app can be handed on, and follows whether that still holds. */
export function useVerification(container: Container, seen: ShallowRef<PageEvidence>) {
  const { toast } = useToast();
  const isRunning = ref(false);
  /** Counts how often the canvas was asked to show the saved page anew. */
  const looks = ref(0);

  // A draft has no proof; once it is saved, that of the app before it no longer counts.
  const proof = loaded(() => (container.isDirty ? null : container.id), api.getAppProof);
  const look = () => void (proof.content.value?.stale === false && proof.loadSoon());
  onScopeDispose(
    sseBus.follow({
      app_updated: ({ appId }) => void (appId === container.id && proof.loadSoon()),
      job_updated: ({ jobId }) => void (jobId === container.id && proof.loadSoon()),
      // Its package also brings these, and agents may write into its files.
      step_updated: look,
      plandeck_updated: look,
      agent_updated: look,
      crew_updated: look,
      agent_status: look,
    }),
  );
  // Other programs may have done so, too.
  useEventListener(window, 'focus', look);

  const isClosed = ref(false);
  onScopeDispose(() => {
    isClosed.value = true;
  });
  /** Whoever goes on writing, or has left, has another app in mind. */
  const isAway = () => isClosed.value || container.isDirty;

  async function verify(): Promise<void> {
    if (isRunning.value) return;
    if ((!container.id || container.isDirty) && !(await container.save())) return;
    isRunning.value = true;
    try {
      const revision = container.stored?.authoringRevision;
      if (container.draft?.kind !== 'none') {
        seen.value = null;
        looks.value += 1;
        await until(() => seen.value !== null || isAway()).toBe(true, { timeout: LOADING_MS });
      }
      if (isAway()) return;
      const { verification } = await api.verifyApp(container.id!, seen.value ?? undefined, revision);
      await proof.load();
      if (verification.ready) toast.success(t('apps.editor.verifyReady'));
      else toast.warn(endingOf(verification) || t('apps.editor.verifyIncomplete'), WARNING_MS);
    } finally {
      isRunning.value = false;
    }
  }

  return reactive({ isRunning, looks, result: computed(() => proof.content.value), verify });
}
