import type { ListedRequest } from '../../shared/api/teamTwins.ts';

/** Whether somebody has taken the work and not told its end in time; `now` is the company's time. */
export function isLeft({ status, requestId, claim, isRowGone }: ListedRequest, now: number): boolean {
  const isHeld = claim?.requestId === requestId && Date.parse(claim.leaseUntil) > now;
  return status === 'claimed' && !isHeld && !isRowGone;
}

/** Whether the same is already asked for again. */
export const isAskedAgain = (left: ListedRequest, requests: ListedRequest[], now: number): boolean =>
  requests.some(other => {
    const isOpen = other.status === 'requested' || (other.status === 'claimed' && !isLeft(other, now));
    return isOpen && other.entityKey === left.entityKey && other.actionKey === left.actionKey;
  });
