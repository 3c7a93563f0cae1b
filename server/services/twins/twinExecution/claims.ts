import { claimedAt } from '../../../models/twins/facts.ts';
import type { TwinClaim, TwinRequest, TwinResponsibility } from '../../../shared/records/twins.ts';
import { companyNow } from '../companyTime.ts';
import type { Identity } from '../identity.ts';
import type { Twin } from '../twinReplica/index.ts';

type Member = Pick<Identity, 'memberId' | 'instanceId'>;

export const isBy = (one: Member | undefined, other: Member | null): boolean =>
  one?.memberId === other?.memberId && one?.instanceId === other?.instanceId;

export const isOver = ({ leaseUntil }: TwinClaim): boolean => Date.parse(leaseUntil) <= companyNow();

/** A job may take ninety minutes. */
export const LEASE_MS = 95 * 60_000;
/** What may be done only once isn't taken over by others, so its end may be long in coming. */
export const SINGLE_LEASE_MS = 24 * 60 * 60_000;

/** Whether work has been under way for longer than any may take: whoever has begun it doesn't come back. */
export function isAbandoned(twinId: string, { requestId }: TwinClaim): boolean {
  const begunAt = claimedAt(twinId, requestId);
  return begunAt !== null && companyNow() - Date.parse(begunAt) > LEASE_MS;
}

/** Whether anybody may take the request now. */
export const isClaimable = ({ status, idempotent }: TwinRequest, claim: TwinClaim | undefined): boolean =>
  status === 'requested' || (status === 'claimed' && idempotent && (!claim || isOver(claim)));

/**
 * Whether a request was taken by somebody who never told its end, and this device has worked at the row since. The work isn't
 * done a second time then: it is only told that nothing more comes of it.
 */
export function isLeftBehind(member: Member | null, request: TwinRequest, { records }: Twin): boolean {
  const { status, idempotent, entityKey, requestId } = request;
  if (status !== 'claimed' || idempotent || records.find('claims', entityKey)) return false;
  if (records.find('entities', entityKey)?.deleted !== false) return false;
  return [...records.all('requests').values()].some(other => {
    const { completedBy, failedBy, cancelledBy } = other;
    const isSameRow = other.entityKey === entityKey && other.requestId !== requestId;
    return isSameRow && isBy(completedBy ?? failedBy ?? cancelledBy, member);
  });
}

/** Whether this device has taken the request and may still end it. */
export function isHeldBy(member: Member | null, request: TwinRequest, claim: TwinClaim | undefined): boolean {
  const isMeant = request.status === 'claimed' && claim?.requestId === request.requestId;
  return isMeant && isBy(claim.actor, member) && !isOver(claim);
}

/** A duty counts for who took it on themselves: nobody puts the agents of others to work. */
export const isOnDuty = (member: Member | null, duty: TwinResponsibility | undefined): boolean =>
  duty !== undefined && isBy(duty, member) && duty.assignedBy.memberId === member?.memberId;

export const isAskedBy = (member: Member | null, { requestedBy }: TwinRequest): boolean =>
  isBy(requestedBy, member);
