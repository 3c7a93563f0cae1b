import { until } from '@vueuse/core';
import { computed, reactive, ref, type ShallowRef, shallowRef } from 'vue';
import type { RenderStatus } from '../../../server/shared/records/appBridge.ts';
import type { VerificationResult } from '../../../server/shared/records/apps.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import type { Container } from './useContainer.ts';

const WARNING_MS = 6000;
/** The canvas draws a page anew once it is saved, and then says how that went. */
const DRAWING_MS = 5000;

/** Tries out whether the app can be handed on. */
export function useVerification(container: Container, drawn: ShallowRef<Partial<RenderStatus> | null>) {
  const { toast } = useToast();
  const isRunning = ref(false);
  const own = shallowRef<VerificationResult | null>(null);

  async function verify(): Promise<void> {
    if (isRunning.value) return;
    if ((!container.id || container.isDirty) && !(await container.save())) return;
    isRunning.value = true;
    try {
      await until(drawn).toBeTruthy({ timeout: container.draft?.kind === 'none' ? 0 : DRAWING_MS });
      const { verification } = await api.verifyApp(container.id!, drawn.value ?? undefined);
      own.value = verification;
      if (verification.ready) toast.success(t('apps.editor.verifyReady'));
      else toast.warn(t('apps.editor.verifyIncomplete'), WARNING_MS);
    } finally {
      isRunning.value = false;
    }
  }

  /** Of the state that is stored now. */
  const result = computed(() => (container.isDirty ? null : (own.value ?? container.stored?.verification)));
  return reactive({ isRunning, result, verify });
}
