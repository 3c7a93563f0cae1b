import { api } from '../../shared/api/index.ts';
import { textOfCode } from '../../shared/api/request.ts';
import type { ListedRequest } from '../../shared/api/teamTwins.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { faultText } from '../../shared/names/runFaults.ts';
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

/**
 * Has work done that somebody has taken and never ended. What was to be done only once needs a request of its own, in which the
 * user says that it may be done again.
 */
export async function repeatWork(twinId: string, left: ListedRequest): Promise<void> {
  if (left.idempotent) return startRun(twinId, left.requestId);
  const { rowId, capabilityKey, actionKey, input } = left;
  const again = { rowId, capabilityKey, actionKey, input, idempotent: true };
  const { requestId, syncStatus } = await api.requestTeamTwinExecution(twinId, again);
  const { bindings } = await api.getTeamTwinBindings(twinId);
  const isDoneHere = bindings.some(binding => binding.capabilityKey === capabilityKey);
  // Else it is for whoever is on duty.
  if (isDoneHere && syncStatus !== 'pending') await startRun(twinId, requestId);
}

function tellEnd(action: string, { error }: { error?: string }): void {
  const { toast } = useToast();
  if (action === 'completed') toast.success(t('mapSharing.team.executionStarted'));
  if (action === 'failed')
    toast.error(
      t('mapSharing.team.executionFailed', { message: textOfCode(error) ?? faultText(error ?? '') }),
    );
}
