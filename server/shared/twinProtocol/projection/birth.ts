import type { AcceptedFact } from '../../records/twins.ts';

/** What every new record begins with, */
export const birth = ({ actor, receivedAt, shellReleaseId }: AcceptedFact) => ({
  version: 1,
  shellReleaseId,
  createdBy: actor,
  createdAt: receivedAt,
  updatedBy: actor,
  updatedAt: receivedAt,
});

/** and every change writes. */
export const nextVersion = (before: { version: number }, { actor, receivedAt }: AcceptedFact) => ({
  version: before.version + 1,
  updatedBy: actor,
  updatedAt: receivedAt,
});
