/*
 * Judges the facts about work on a row, from the request through a claim with a lease to its end.
 * A request is stored under the id of the fact that asked for it, a claim under the key of the
 * row, so a row has one claim at most. Later facts find their request by `requestId` and must name
 * the same row. An end writes the request and, if it was claimed, removes the claim. Nothing is
 * written here: the functions read through `state` and return changes, or throw.
 */
import type { AcceptedFact, TwinActor, TwinRequest } from '../../records/twins.ts';
import { canonicalStringify } from '../canonical.ts';
import { fail } from '../protocolError.ts';
import type { RecordChange, TwinState } from './judgeFact.ts';
import { rowAt } from './rows.ts';

type ExecutionFact = AcceptedFact<
  | 'execution.requested'
  | 'execution.claimed'
  | 'execution.completed'
  | 'execution.failed'
  | 'execution.cancelled'
>;

export function judgeExecution(state: TwinState, fact: ExecutionFact): RecordChange[] {
  if (fact.type === 'execution.requested') return [newRequest(state, fact)];
  // A request that isn't there gives undefined, which differs from the row's key too, so both an
  // unknown request and one of another row end in the same code.
  const request = state('requests', fact.payload.requestId);
  if (request?.entityKey !== fact.entityKey) fail('EXECUTION_REQUEST_NOT_FOUND');
  if (fact.type === 'execution.claimed') return claim(state, fact, request);
  const end = endOf(fact);
  // Has to come before the claim is checked: the first telling already removed the claim, so a
  // repeat would otherwise be refused as lost.
  if (isRepeated(request, end)) return [];
  const holds = holdsClaim(state, fact);
  switch (fact.type) {
    case 'execution.completed':
    case 'execution.failed':
      if (request.status !== 'claimed' || !holds) fail('EXECUTION_CLAIM_LOST');
      break;
    case 'execution.cancelled': {
      // While nobody has claimed the request, its asker may take it back. From the claim on, only
      // the holder of a running claim can cancel, even if somebody else asked.
      const ownWish = request.status === 'requested' && sameActor(request.requestedBy, fact.actor);
      if (!ownWish && !(request.status === 'claimed' && holds)) fail('EXECUTION_NOT_CANCELLABLE');
    }
  }
  const ended = changed(request, end);
  // A change without a record removes it. An unclaimed request must leave the claim alone, since
  // the row's claim may belong to another request.
  return request.status === 'claimed' ? [ended, { collection: 'claims', key: fact.entityKey }] : [ended];
}

/**
 * The kind of actor is left out on purpose of the comparison: the same member on the same instance
 * counts as one, whether as user or agent.
 */
const sameActor = (one: TwinActor | undefined, other: TwinActor): boolean =>
  one?.memberId === other.memberId && one.instanceId === other.instanceId;

const changed = (request: TwinRequest, end: Partial<TwinRequest>): RecordChange => ({
  collection: 'requests',
  key: request.requestId,
  record: { ...request, ...end },
});

function newRequest(state: TwinState, fact: AcceptedFact<'execution.requested'>): RecordChange {
  const { factId: key, entityKey, shellReleaseId, actor, payload } = fact;
  // The row itself isn't looked at when work is requested, only when it is claimed.
  if (state('requests', key)) fail('EXECUTION_REQUEST_EXISTS');
  const { actionKey, capabilityKey = null, input = {}, idempotent } = payload;
  const asked = { actionKey, capabilityKey, input, idempotent, shellReleaseId, requestedBy: actor };
  return {
    collection: 'requests',
    key,
    record: { requestId: key, entityKey, status: 'requested', ...asked },
  };
}

/** Nobody works at a row that somebody else works at, and nobody repeats by chance what may happen only once. */
function claim(
  state: TwinState,
  fact: AcceptedFact<'execution.claimed'>,
  request: TwinRequest,
): RecordChange[] {
  // `claimed` is allowed because no fact marks the end of a lease: the request keeps that status
  // after its time is up and must be claimable again.
  if (!['requested', 'claimed'].includes(request.status)) fail('EXECUTION_NOT_CLAIMABLE');
  // Called only for its refusal, if the row is gone or has another version than the claimant saw.
  rowAt(state, fact);
  const { requestId, leaseUntil } = fact.payload;
  if (!isLive({ leaseUntil }, fact)) fail('EXECUTION_LEASE_EXPIRED');
  const earlier = state('claims', fact.entityKey);
  if (earlier && isLive(earlier, fact)) fail('EXECUTION_ALREADY_CLAIMED');
  // A claim that has run out is still in the state, and its work may have been done in part. So a
  // request that isn't idempotent is refused rather than started on top of it.
  if (earlier && !request.idempotent) fail('EXECUTION_REVIEW_REQUIRED');
  const record = { requestId, actor: fact.actor, leaseUntil };
  return [{ collection: 'claims', key: fact.entityKey, record }, changed(request, { status: 'claimed' })];
}

/**
 * The end itself is outside: a lease until 10:05:00 is live at 10:04:59.999 and over at 10:05:00.
 * The clock is `receivedAt`, not the time the writer gives.
 */
const isLive = ({ leaseUntil }: { leaseUntil: string }, { receivedAt }: AcceptedFact): boolean =>
  Date.parse(leaseUntil) > Date.parse(receivedAt);

function holdsClaim(state: TwinState, fact: Exclude<ExecutionFact, AcceptedFact<'execution.requested'>>) {
  const claim = state('claims', fact.entityKey);
  const named = claim?.requestId === fact.payload.requestId;
  return named && sameActor(claim.actor, fact.actor) && isLive(claim, fact);
}

type EndFact = AcceptedFact<'execution.completed' | 'execution.failed' | 'execution.cancelled'>;

function endOf({ type, actor, payload }: EndFact): Partial<TwinRequest> {
  switch (type) {
    case 'execution.completed':
      return { status: 'completed', completedBy: actor, resultFactIds: payload.resultFactIds };
    case 'execution.failed': {
      const { error, resultFactIds } = payload;
      return { status: 'failed', failedBy: actor, error, resultFactIds };
    }
    case 'execution.cancelled':
      return { status: 'cancelled', cancelledBy: actor, cancellationReason: payload.reason ?? '' };
  }
}

/** An end that is told again, as its writer never heard that it had arrived. */
function isRepeated(request: TwinRequest, end: Partial<TwinRequest>): boolean {
  // Each kind of end sets just one of these, so the first that is there names who ended it.
  const by = (one: Partial<TwinRequest>) => one.completedBy ?? one.failedBy ?? one.cancelledBy;
  // The defaults let a stored request be compared with a new end whose kind lacks some members.
  // Status is part of the text, so a failure never repeats a completion.
  const words = ({ status, error = '', resultFactIds = [], cancellationReason = '' }: Partial<TwinRequest>) =>
    canonicalStringify({ status, error, resultFactIds, cancellationReason });
  return words(request) === words(end) && sameActor(by(request), by(end)!);
}
