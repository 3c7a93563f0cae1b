import type { ListedRequest } from '../../shared/api/teamTwins.ts';

/** Whether somebody has taken the work and not told its end in time. */
export function isLeft({ status, requestId, claim }: ListedRequest, now = Date.now()): boolean {
  const isHeld = claim?.requestId === requestId && Date.parse(claim.leaseUntil) > now;
  return status === 'claimed' && !isHeld;
}

/** Whether the same is already asked for again. */
export const isAskedAgain = (left: ListedRequest, requests: ListedRequest[]): boolean =>
  requests.some(other => {
    const isOpen = other.status === 'requested' || (other.status === 'claimed' && !isLeft(other));
    return isOpen && other.entityKey === left.entityKey && other.actionKey === left.actionKey;
  });
