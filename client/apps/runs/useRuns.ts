/*
 * Keeps the run list of one workflow and the run on show in step with the backend. Changes arrive
 * in two ways: live events reload both, and a timer reloads the shown run while it is running. A
 * fresh list picks a run to show when the current one isn't in it, and a shown run that stops
 * running reloads the list in turn. Starting a run goes through the same list before the new run
 * is shown.
 */
import { useIntervalFn } from '@vueuse/core';
import { computed, onScopeDispose, reactive, shallowRef, watch } from 'vue';
import type { AppRecord } from '../../../server/shared/records/apps.ts';
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { useToast } from '../../shared/toast.ts';
import { areAppsShown, loaded } from '../loaded.ts';
import { cancelRun } from './cancelRun.ts';

const POLL_MS = 2000;

/** The runs of one workflow of an app, and the one of them that is shown. */
export function useRuns(app: () => AppRecord, alias: () => string) {
  const { toast } = useToast();
  const workflow = () => `${app().id} ${alias()}`;
  const list = loaded(workflow, async () => (await api.listAppRuns(app().id, alias())).runs ?? []);

  // The choice carries its workflow, so switching app or alias empties the id at once and a run of
  // the former workflow isn't asked for under the new one.
  const chosen = shallowRef({ workflow: '', id: '' });
  const id = computed(() => (chosen.value.workflow === workflow() ? chosen.value.id : ''));
  const show = (runId: string) => {
    chosen.value = { workflow: workflow(), id: runId };
  };
  const run = loaded(
    () => id.value || null,
    runId => api.getAppRun(app().id, runId, alias()),
  );

  // What runs is what the user wants to see; otherwise the newest result.
  watch(list.content, runs => {
    // A shown run that is still listed stays. With none shown, a completed r3 before a running r2
    // gives r2; an empty list gives an empty id.
    if (!runs || runs.some(run => run.id === id.value)) return;
    show((runs.find(isRunning) ?? runs[0])?.id ?? '');
  });

  const listed = computed(() => list.content.value?.find(run => run.id === id.value));
  const status = computed(() => run.content.value?.status ?? listed.value?.status ?? '');
  const isFollowing = computed(() => status.value === 'running');
  useIntervalFn(() => {
    if (isFollowing.value && areAppsShown.value) void run.load();
  }, POLL_MS);
  watch([id, status], ([nowId, now], [beforeId, before]) => {
    // Only the same run leaving the running state counts; another run being shown, or a status
    // that is empty for the moment, is no ending.
    if (nowId !== beforeId || before !== 'running' || !now) return;
    void list.load();
    if (now === 'failed') toast.error(t('apps.toast.runFailed'));
  });

  /** Events name the job that runs, which may be a copy that the page doesn't know. */
  const reload = () => {
    list.loadSoon();
    run.loadSoon();
  };
  onScopeDispose(
    sseBus.follow({ workflow_started: reload, workflow_completed: reload, workflow_error: reload }),
  );

  async function start(inputs: Record<string, string>): Promise<void> {
    // The user may switch workflow during either wait, so the key is compared after each; a late
    // answer must not change what is shown for another workflow.
    const own = workflow();
    try {
      const { runId } = await api.runApp(app().id, { inputs, workflow: alias() || undefined });
      if (own !== workflow()) return;
      await list.load();
      // Shown after the list has loaded, because the watcher above leaves an older run in place as
      // long as it is listed.
      if (own === workflow() && runId) show(runId);
    } catch (error) {
      toast.error(t('apps.toast.startFailed', { msg: (error as Error).message }));
    }
  }

  const cancel = () => cancelRun(app().id, alias());

  return reactive({
    list: list.content,
    id,
    listed,
    shown: run.content,
    /** Why the shown run couldn't be read. */
    failure: run.failure,
    reload: run.load,
    status,
    isFollowing,
    isBusy: computed(() => isFollowing.value || Boolean(list.content.value?.some(isRunning))),
    show,
    start,
    cancel,
  });
}

export type Runs = ReturnType<typeof useRuns>;

const isRunning = ({ status }: { status: string }) => status === 'running';
