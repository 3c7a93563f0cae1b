/*
 * Turns each change to a knowledge page into an event for the twin's queue, under the entity key
 * `knowledge:<key>` that the resource list also looks up. Revising and withdrawing first take the
 * version they build on from the projection; publishing sends none.
 */
import type { SentFact } from '../../../shared/records/twinReplica.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { enqueue, projectionView } from '../twinReplica/index.ts';

interface Page {
  title: string;
  content: string;
}

export const publishKnowledge = (twinId: string, key: string, payload: Page): Promise<SentFact> =>
  enqueue(twinId, { type: 'knowledge.published', entityKey: `knowledge:${key}`, payload });

export async function reviseKnowledge(twinId: string, key: string, payload: Page): Promise<SentFact> {
  // A refusal here rejects the promise before anything is enqueued.
  const baseVersion = versionOf(twinId, key);
  return enqueue(twinId, { type: 'knowledge.revised', entityKey: `knowledge:${key}`, baseVersion, payload });
}

export async function withdrawKnowledge(twinId: string, key: string, reason = ''): Promise<SentFact> {
  const baseVersion = versionOf(twinId, key);
  // An empty reason is left out, so the payload is then `{}`.
  const payload = { ...(reason && { reason }) };
  return enqueue(twinId, {
    type: 'knowledge.withdrawn',
    entityKey: `knowledge:${key}`,
    baseVersion,
    payload,
  });
}

/** With what this device has changed and not yet sent. */
function versionOf(twinId: string, key: string): number {
  const entry = projectionView(twinId).find('knowledge', key);
  // A withdrawn page can still be found, so its status decides too.
  if (entry?.status === 'published') return entry.version;
  throw new Refusal(400, '团队知识不存在或已撤回', { code: 'TEAM_KNOWLEDGE_GONE' });
}
