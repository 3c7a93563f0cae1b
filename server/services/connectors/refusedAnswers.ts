/** What is noted of an answer that the platform refuses for a reason that may pass. */
export interface RefusedAnswer {
  /** Since when it is refused, although people's messages come. */
  refusedSince?: string;
}

const LONGEST_MS = 60 * 60_000;

/**
 * Whether an answer that is refused once more has waited long enough: others wait behind it, and it may be this one that
 * the platform can't take. While no messages come either, it is the connection.
 */
export function hasWaitedInVain(answer: RefusedAnswer, isReceiving: boolean): boolean {
  const since = Date.parse(answer.refusedSince ?? '');
  if (!isReceiving) delete answer.refusedSince;
  else if (since <= Date.now()) return Date.now() - since >= LONGEST_MS;
  else answer.refusedSince = new Date().toISOString();
  return false;
}
