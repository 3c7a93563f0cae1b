/*
 * Joins each knowledge page and artifact of a twin's projection with its sync state, found in the
 * view's states under `knowledge:<key>` or `artifact:<artifactId>`, and returns both lists oldest
 * first.
 */
import type { TwinArtifact, TwinKnowledge } from '../../../shared/records/twins.ts';
import { projectionView } from '../twinReplica/index.ts';

export { downloadArtifact, publishArtifact, withdrawArtifact } from './artifacts.ts';
export { publishKnowledge, reviseKnowledge, withdrawKnowledge } from './knowledge.ts';

/** What a team knows and which files it shares, also what was withdrawn. */
export function listResources(twinId: string) {
  const view = projectionView(twinId);
  const withState = <Entry extends TwinKnowledge | TwinArtifact>(entry: Entry, key: string) => {
    // An entry that has no state under its key counts as 'synced', with a null error.
    const waiting = view.states.get(key);
    return { ...entry, syncStatus: waiting?.status ?? 'synced', syncError: waiting?.error ?? null };
  };
  return {
    knowledge: view
      .list('knowledge')
      .map(entry => withState(entry, `knowledge:${entry.key}`))
      .sort((one, other) => compare(one.updatedAt, other.updatedAt)),
    artifacts: view
      .list('artifacts')
      .map(entry => withState(entry, `artifact:${entry.artifactId}`))
      .sort((one, other) => compare(one.createdAt, other.createdAt)),
  };
}

/**
 * Compares by code units, not by locale; equal strings give 0, so they keep the view's order.
 */
const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
