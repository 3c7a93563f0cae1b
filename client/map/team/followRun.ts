import type { TeamMember } from '../../../server/shared/records/twinReplica.ts';
import { api } from '../../shared/api/index.ts';
import { isRefusedWith, RequestError, textOfCode } from '../../shared/api/request.ts';
import type { ListedRequest } from '../../shared/api/teamTwins.ts';
import { translate as t } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { faultText } from '../../shared/names/runFaults.ts';
import { useToast } from '../../shared/toast.ts';
import { dutyState } from './duty.ts';

interface News {
  requestId: string | null;
  action: string;
  detail: { error?: string };
}

/** Hears from now on how far this device is with the team's work; `first` is about what has been told since, too. */
function hear(twinId: string) {
  const heard: News[] = [];
  const waiting: (() => void)[] = [];
  const stop = sseBus.follow({
    twin_execution_changed(news) {
      if (!('action' in news) || news.twinId !== twinId) return;
      heard.push(news);
      for (const look of waiting) look();
    },
  });
  const first = (isMeant: (news: News) => boolean) =>
    new Promise<News>(resolve => {
      const look = () => {
        const found = heard.find(isMeant);
        if (found) resolve(found);
      };
      waiting.push(look);
      look();
    });
  const tellEndOf = async (requestId: string) => {
    tellEnd(await first(news => news.requestId === requestId && news.action !== 'claimed'));
    stop();
  };
  return { first, tellEndOf, stop };
}

/**
 * Has this device do what was asked for. The work may take hours, and browsers keep few connections: once the request is
 * this device's, live events tell the rest.
 */
export async function startRun(
  twinId: string,
  requestId: string,
  { isOnDuty = false, news = hear(twinId) } = {},
): Promise<void> {
  const waiting = new AbortController();
  void news.first(({ requestId: id }) => id === requestId).then(() => waiting.abort());
  void news.tellEndOf(requestId);
  try {
    await api.runTeamTwinExecution(twinId, requestId, waiting.signal);
  } catch (error) {
    const isBegun = error instanceof RequestError && error.data?.runnerStarted === true;
    // A device on duty may have begun, or be done, by itself.
    const isTaken = isOnDuty && isRefusedWith(error, 'EXECUTION_NOT_CLAIMABLE');
    if (waiting.signal.aborted || isBegun || isTaken) return;
    news.stop();
    throw error;
  }
}

/**
 * Has work done that somebody has taken and never ended. What was to be done only once needs a request of its own, in which the
 * user says that it may be done again.
 */
export async function repeatWork(twinId: string, left: ListedRequest, member: TeamMember): Promise<void> {
  const { rowId, capabilityKey, actionKey, input } = left;
  const isMeant = (each: { capabilityKey: string }) => each.capabilityKey === capabilityKey;
  const { responsibilities } = await api.getTeamTwinExecutions(twinId);
  const isOnDuty = dutyState(responsibilities.find(isMeant), member) === 'thisDevice';
  if (left.idempotent) return startRun(twinId, left.requestId, { isOnDuty });
  const { bindings } = await api.getTeamTwinBindings(twinId);
  const news = hear(twinId);
  const again = { rowId, capabilityKey, actionKey, input, idempotent: true };
  const asked = await api.requestTeamTwinExecution(twinId, again).catch(error => {
    news.stop();
    throw error;
  });
  const { requestId, syncStatus, error, isForbidden } = asked;
  if (syncStatus === 'conflict') {
    news.stop();
    throw new Error(textOfCode(isForbidden ? 'CHANGE_FORBIDDEN' : error) ?? error ?? '');
  }
  if (bindings.some(isMeant) && syncStatus !== 'pending')
    await startRun(twinId, requestId, { isOnDuty, news });
  // It is for whoever is on duty.
  else news.stop();
}

function tellEnd({ action, detail: { error } }: News): void {
  const { toast } = useToast();
  if (action === 'completed') toast.success(t('mapSharing.team.executionStarted'));
  if (action === 'failed')
    toast.error(
      t('mapSharing.team.executionFailed', { message: textOfCode(error) ?? faultText(error ?? '') }),
    );
}
