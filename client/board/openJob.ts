import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import type { StepSummary } from '../../server/shared/records/jobs.ts';
import { api } from '../shared/api/index.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { sharedRead } from '../shared/live/sharedRead.ts';
import { whileShown } from '../shared/live/whileShown.ts';
import { useBoardStore } from '../shared/stores/board.ts';

export type DetailTab = 'info' | 'timeline' | 'history' | 'step';

/** The job that the user looks at. */
export const useOpenJob = defineStore('openJob', () => {
  const board = useBoardStore();
  const id = ref<string | null>(null);
  const job = computed(() => board.jobs.find(job => job.id === id.value));
  /** Null until they are read. */
  const steps = ref<StepSummary[] | null>(null);
  /** Why the steps could not be read; empty when they could. */
  const failure = ref('');
  const tab = ref<DetailTab>('timeline');
  const stepId = ref<string | null>(null);
  /** The run whose record is shown. */
  const runId = ref<string | null>(null);
  /** The steps whose history is shown. */
  const unfolded = ref(new Set<string>());

  const readSteps = sharedRead(
    async () => {
      const jobId = id.value;
      return { jobId, steps: jobId ? ((await api.getJobSteps(jobId)).steps ?? []) : null };
    },
    answer => {
      if (answer.jobId !== id.value) return;
      steps.value = answer.steps;
      failure.value = '';
    },
  );

  async function refresh(): Promise<void> {
    await readSteps().catch(error => {
      failure.value = (error as Error).message;
    });
  }

  /** Null closes the job. */
  function open(jobId: string | null, view: DetailTab = 'info'): Promise<void> {
    if (jobId !== id.value) steps.value = null;
    id.value = jobId;
    stepId.value = null;
    runId.value = null;
    tab.value = view;
    return refresh();
  }

  function showStep(step: string): void {
    stepId.value = step;
    runId.value = null;
    tab.value = 'step';
  }

  function showTab(chosen: DetailTab): void {
    if (chosen !== 'step') stepId.value = null;
    runId.value = null;
    tab.value = chosen;
  }

  return { id, job, steps, failure, tab, stepId, runId, unfolded, refresh, open, showStep, showTab };
});

const EVENTS = [
  'job_updated',
  'step_updated',
  'workflow_started',
  'workflow_step_advanced',
  'workflow_completed',
  'workflow_error',
] as const;

/** Reads something about the open job whenever it may have changed, as long as the calling component is shown. */
export function keepFresh(read: () => unknown): void {
  const open = useOpenJob();
  const onEvent = ({ jobId }: { jobId: string }) => void (jobId === open.id && read());
  whileShown(() => {
    read();
    return sseBus.follow(Object.fromEntries(EVENTS.map(event => [event, onEvent])), { onReconnected: read });
  });
}
