import { defineStore } from 'pinia';
import { ref } from 'vue';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';
import { useOpenJob } from '../openJob.ts';

export type Help = 'retry' | 'skip' | 'complete';

const HELPS = {
  retry: { run: api.retryStep, done: 'stepRetried', failed: 'retryFailedMsg' },
  skip: { run: api.skipStep, done: 'stepSkipped', failed: 'skipFailedMsg' },
  complete: { run: api.completeStep, done: 'stepCompleted', failed: 'opFailedMsg' },
};

/** Helps a run along. That can take minutes, while the user looks at something else. */
export const useRecovery = defineStore('recovery', () => {
  const { toast } = useToast();
  const open = useOpenJob();
  const running = ref<{ jobId: string; stepId: string; help: Help } | null>(null);
  /** What is being written for the next try of a step. It stays while the user looks something up. */
  const note = ref<{ stepId: string; text: string } | null>(null);

  /** False when it failed; the user has heard why. */
  async function help(kind: Help, jobId: string, stepId: string, text?: string): Promise<boolean> {
    const { run, done, failed } = HELPS[kind];
    running.value = { jobId, stepId, help: kind };
    try {
      await run(jobId, stepId, text);
      toast.success(t(`board.toast.${done}`));
      return true;
    } catch (error) {
      toast.error(t(`board.toast.${failed}`, { msg: (error as Error).message }));
      return false;
    } finally {
      running.value = null;
      void open.refresh();
    }
  }

  async function retry(jobId: string, stepId: string): Promise<void> {
    const isDone = await help('retry', jobId, stepId, note.value?.text || undefined);
    if (isDone && note.value?.stepId === stepId) note.value = null;
  }

  return { running, note, help, retry };
});
