import { useEventListener } from '@vueuse/core';
import { onBeforeUnmount, shallowRef } from 'vue';
import type { ProgramStatus } from '../../../server/shared/records/appPrograms.ts';
import { api, type RequestError } from '../../shared/api/index.ts';
import { clientI18n, translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';

type State = Pick<ProgramStatus, 'status' | 'entryUrl' | 'error' | 'errorDetail' | 'awaitsUser'> &
  Partial<Pick<ProgramStatus, 'runId' | 'components'>>;

/** How one start of them goes. */
const COURSE = ['starting', 'running', 'error', 'stopping', 'stopped', 'not_applicable'];

/** Keeps the programs of an app running for as long as the calling component is there. */
export function usePrograms(appId: string, hasAny = () => true) {
  /** Names this page for the backend. */
  const clientId = `page-${Math.random().toString(36).slice(2)}`;
  const state = shallowRef<State | null>(null);
  let isGone = false;

  /** Answers and live events may overtake each other: nobody's page goes because its programs were about to start. */
  function take(news: ProgramStatus): void {
    const now = state.value;
    const isSameStart = now && news.runId && now.runId === news.runId;
    if (isSameStart && COURSE.indexOf(news.status) < COURSE.indexOf(now.status)) return;
    state.value = news;
  }

  /** `isAsked`: the user wants it. */
  async function ensure(isAsked = false): Promise<void> {
    if (!hasAny()) {
      state.value = null;
      return;
    }
    try {
      take((await api.ensureAppRuntime(appId, clientId, isAsked)).runtime);
    } catch (error) {
      const { data, message } = error as RequestError;
      const { error: reason = '', errorDetail = null, runId } = data?.runtime ?? {};
      state.value = { runId, status: 'error', entryUrl: null, error: reason || message, errorDetail };
    }
    // What is asked for when the page is left already would run for ever.
    if (isGone) release();
  }

  const release = () => void api.releaseAppRuntime(appId, clientId).catch(() => {});

  const stop = sseBus.follow(
    {
      app_runtime_updated: status => {
        if (status.appId === appId) take(status);
      },
    },
    {
      // After a restart of the backend they have ended; what the user had stopped stays so.
      onReconnected: () => {
        if (state.value?.status !== 'stopped') void ensure();
      },
    },
  );
  useEventListener(window, 'pagehide', release);
  onBeforeUnmount(() => {
    isGone = true;
    stop();
    release();
  });
  void ensure();

  return { state, ensure };
}

/** What the user can mend is told in words for them. */
export function programFault({ error, errorDetail }: State): string {
  const key = `apps.import.runtimeIssues.${errorDetail?.code}`;
  if (errorDetail?.code.startsWith('EXTERNAL_') && clientI18n.global.te(key)) return t(key);
  return error || t('apps.container.runtimeFailed');
}
