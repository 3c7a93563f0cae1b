import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { useToast } from '../../shared/toast.ts';

/**
 * Has this device do what was asked for. The work may take hours, and browsers keep few connections: once the request is
 * this device's, live events tell the rest.
 */
export async function startRun(twinId: string, requestId: string): Promise<void> {
  const waiting = new AbortController();
  const stop = sseBus.follow({
    twin_execution_changed(news) {
      if (!('action' in news) || news.twinId !== twinId || news.requestId !== requestId) return;
      if (news.action === 'claimed') waiting.abort();
      else {
        stop();
        tellEnd(news.action, news.detail as { error?: string });
      }
    },
  });
  try {
    await api.runTeamTwinExecution(twinId, requestId, waiting.signal);
  } catch (error) {
    if (waiting.signal.aborted) return;
    stop();
    throw error;
  }
}

function tellEnd(action: string, { error }: { error?: string }): void {
  const { toast } = useToast();
  if (action === 'completed') toast.success(t('mapSharing.team.executionStarted'));
  if (action === 'failed') toast.error(t('mapSharing.team.executionFailed', { message: error ?? '' }));
}
