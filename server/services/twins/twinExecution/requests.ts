import { findConfirmedFact } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { SentFact } from '../../../shared/records/twinReplica.ts';
import type { SeenRow, TwinClaim, TwinRequest, TwinResponsibility } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { companyNow } from '../companyTime.ts';
import { identity } from '../identity.ts';
import { enqueue, enqueueAll, type FactInput, outbox, requireTwin } from '../twinReplica/index.ts';
import { seenOf } from './beginning.ts';
import { capabilityOf } from './capabilities.ts';
import { isAskedBy, isHeldBy } from './claims.ts';
import type { Collaborators } from './collaborators.ts';
import { CANCELLED } from './settle.ts';

/** Work that is asked for at a row. */
export interface RequestOptions {
  capabilityKey?: unknown;
  actionKey?: unknown;
  /** Whether it does no harm if it is done twice. */
  idempotent?: unknown;
  input?: unknown;
}

export type Requested = Pick<SentFact, 'syncStatus' | 'error' | 'isForbidden'> & {
  requestId: string;
  entityKey: string;
};

/** Tells the team what is to be done at a row; nothing is done by that alone. */
export async function requestWork(
  twinId: string,
  rowId: string,
  { capabilityKey, actionKey, idempotent = false, input = {} }: RequestOptions,
  { getRow }: Collaborators['tables'],
  { requestId, seen }: { requestId?: string; seen?: SeenRow } = {},
): Promise<Requested> {
  const { key } = capabilityOf(twinId, String(capabilityKey ?? ''));
  const row = getRow(rowId);
  if (row?.teamTwinId !== twinId) {
    throw new Refusal(400, '团队业务行不存在', { code: 'TEAM_ROW_MISSING' });
  }
  if (typeof idempotent !== 'boolean' || !isRecord(input)) {
    throw new Refusal(400, '执行参数无效', { code: 'INVALID_EXECUTION_OPTIONS' });
  }
  const entityKey = rowId.slice(teamId(twinId, 'row', '').length);
  const asked = { actionKey: String(actionKey || key), capabilityKey: key, idempotent, input };
  const payload = { ...asked, seen: seen ?? seenOf(twinId, entityKey) };
  const baseVersion = row.version || undefined;
  const fact: FactInput = { type: 'execution.requested', entityKey, baseVersion, payload, factId: requestId };
  // Nothing could be decided about one that the company won't have.
  const [sent] = await enqueueAll(twinId, [fact], { isSettled: true });
  const { factId, syncStatus, error, isForbidden } = sent!;
  return { requestId: factId, entityKey, syncStatus, error, ...(isForbidden && { isForbidden }) };
}

type Listed = Partial<TwinRequest> & {
  requestId: string;
  rowId: string;
  claim: TwinClaim | null;
  /** Null when this device came later and has heard only how things stood then. */
  requestedAt: string | null;
  /** The row has been deleted, and nothing comes of it any more. */
  isRowGone?: true;
  /** Whether the end of the work is on its way. */
  settlementSyncStatus: SentFact['syncStatus'] | null;
  /** Only of a request that the team doesn't know yet. */
  syncStatus?: SentFact['syncStatus'];
};

/** All that was ever asked for, and who does what; `now` is the company's time, by which claims run out. */
export function listWork(twinId: string): {
  requests: Listed[];
  responsibilities: TwinResponsibility[];
  now: string;
} {
  const { records } = requireTwin(twinId);
  const waiting = outbox(twinId);
  const own = waiting.flatMap(({ factId, fact, status }) => {
    if (fact.type !== 'execution.requested' || records.find('requests', factId)) return [];
    const { actionKey, capabilityKey = null, input = {}, idempotent } = fact.payload;
    const asked = { actionKey, capabilityKey, input, idempotent, requestedBy: fact.actor };
    return [
      {
        requestId: factId,
        entityKey: fact.entityKey,
        ...asked,
        status: 'requested' as const,
        requestedAt: fact.occurredAt,
        syncStatus: status,
      },
    ];
  });
  const settlementOf = (requestId: string) =>
    waiting.find(({ fact }) => {
      const isNamed = (fact.payload as { requestId?: string }).requestId === requestId;
      return fact.type.startsWith('execution.') && isNamed;
    });
  const confirmed = [...records.all('requests').values()].map(request => ({
    ...request,
    requestedAt: findConfirmedFact(twinId, request.requestId)?.receivedAt ?? null,
  }));
  const requests = [...confirmed, ...own].map(request => ({
    ...request,
    rowId: teamId(twinId, 'row', request.entityKey),
    claim: records.find('claims', request.entityKey) ?? null,
    ...(records.find('entities', request.entityKey)?.deleted && { isRowGone: true as const }),
    settlementSyncStatus: settlementOf(request.requestId)?.status ?? null,
  }));
  return {
    requests: requests.sort((one, other) => (one.requestId < other.requestId ? -1 : 1)),
    responsibilities: [...records.all('responsibilities').values()],
    now: new Date(companyNow()).toISOString(),
  };
}

/** Says whose device does by itself what is asked of a capability. It counts once that member has said so, too. */
export async function assignDuty(
  twinId: string,
  capabilityKey: string,
  memberId: string,
  instanceId: string,
) {
  capabilityOf(twinId, capabilityKey);
  const { factId, syncStatus, error } = await enqueue(twinId, {
    type: 'responsibility.assigned',
    entityKey: `capability:${capabilityKey}`,
    payload: { capabilityKey, memberId, instanceId },
  });
  return { factId, syncStatus, error };
}

/** Takes back what nobody works on yet, or what only this device may end. */
export async function cancelRequest(twinId: string, requestId: string) {
  const { records } = requireTwin(twinId);
  const request = records.find('requests', requestId);
  if (!request) throw new Refusal(404, '执行请求不存在', { code: 'EXECUTION_REQUEST_NOT_FOUND' });
  const member = identity();
  const isOwnWish = request.status === 'requested' && isAskedBy(member, request);
  if (!isOwnWish && !isHeldBy(member, request, records.find('claims', request.entityKey))) {
    throw new Refusal(409, '当前请求或认领状态不允许本机取消', { code: 'EXECUTION_NOT_CANCELLABLE' });
  }
  const payload = { requestId, reason: CANCELLED };
  const { entityKey } = request;
  const { syncStatus, error } = await enqueue(twinId, { type: 'execution.cancelled', entityKey, payload });
  return { success: syncStatus !== 'conflict', syncStatus, error };
}
