import type { TwinClaim, TwinRequest, TwinResponsibility } from '../../../shared/records/twins.ts';
import type { Identity } from '../identity.ts';

type Member = Pick<Identity, 'memberId' | 'instanceId'>;

const isBy = (one: Member | undefined, other: Member | null): boolean =>
  one?.memberId === other?.memberId && one?.instanceId === other?.instanceId;

const isOver = ({ leaseUntil }: TwinClaim): boolean => Date.parse(leaseUntil) <= Date.now();

/** Whether anybody may take the request now. */
export function isClaimable({ status, idempotent }: TwinRequest, claim: TwinClaim | undefined): boolean {
  return (
    status === 'requested' || (status === 'claimed' && idempotent && claim !== undefined && isOver(claim))
  );
}

/** Whether this device has taken the request and may still end it. */
export function isHeldBy(member: Member | null, request: TwinRequest, claim: TwinClaim | undefined): boolean {
  const isMeant = request.status === 'claimed' && claim?.requestId === request.requestId;
  return isMeant && isBy(claim.actor, member) && !isOver(claim);
}

/** A duty counts for who took it on themselves: nobody puts the agents of others to work. */
export const isOnDuty = (member: Member | null, duty: TwinResponsibility | undefined): boolean =>
  isBy(duty, member) && duty?.assignedBy.memberId === member?.memberId;

export const isAskedBy = (member: Member | null, { requestedBy }: TwinRequest): boolean =>
  isBy(requestedBy, member);
