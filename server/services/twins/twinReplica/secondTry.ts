import { runTransaction } from '../../../models/db.ts';
import { listOutbox, type OutboxItem, setOutboxStatus } from '../../../models/twins/outbox.ts';
import { identity } from '../identity.ts';
import { settleSince } from './colleagues.ts';
import { awaitingAnswer } from './refusals.ts';

/** The businesses whose refused changes have been tried again since the start, by member. */
const retried = new Set<string>();

/**
 * Lets refused changes go out once more after a start, with all else that `send` sends. Earlier versions took a server that
 * was starting for a refusal, and whatever a colleague wrote into the same row; then nothing went out any more. They also
 * held back what a member had left when somebody else registered.
 */
export async function withRefused(twinId: string, send: () => Promise<void>): Promise<void> {
  const key = `${identity()?.memberId}:${twinId}`;
  const refused = retried.has(key) ? [] : listRefused(twinId);
  retried.add(key);
  // The user has heard of them before.
  const ids = refused.map(({ factId }) => factId);
  await awaitingAnswer(ids, () => {
    if (refused.length > 0) runTransaction(() => release(twinId, refused));
    return send();
  });
}

const listRefused = (twinId: string): OutboxItem[] =>
  listOutbox(twinId).filter(({ status }) => status === 'conflict');

/** What would still replace a value of a colleague is stopped again at once. */
function release(twinId: string, refused: OutboxItem[]): void {
  const versions = new Map<string, number>();
  for (const { factId, fact } of refused) {
    const { type, entityKey, baseVersion } = fact;
    setOutboxStatus(twinId, factId, 'pending');
    if (type.startsWith('row.') && baseVersion && !versions.has(entityKey)) {
      versions.set(entityKey, baseVersion);
    }
  }
  for (const [key, version] of versions) settleSince(twinId, key, version);
}
