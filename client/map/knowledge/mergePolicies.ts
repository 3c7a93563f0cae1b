import type { SavedPolicy } from '../../shared/api/map.ts';

interface Versions {
  /** What both started from. */
  base: SavedPolicy[];
  mine: SavedPolicy[];
  theirs: SavedPolicy[];
}

/** Brings together what two have said about the knowledge of a node; where both have changed a policy, mine stays. */
export function mergePolicies({ base, mine, theirs }: Versions): SavedPolicy[] {
  const kept = mine.flatMap(policy => {
    const isMine = !isSame(policy, find(base, policy));
    const stored = isMine ? policy : find(theirs, policy);
    return stored ? [stored] : [];
  });
  const added = theirs.filter(policy => !find(base, policy) && !find(mine, policy));
  return [...kept, ...added].map(({ dataRefId, mode, query }) => ({ dataRefId, mode, query }));
}

const find = (policies: SavedPolicy[], { dataRefId }: SavedPolicy) =>
  policies.find(other => other.dataRefId === dataRefId);

const isSame = (one: SavedPolicy, other?: SavedPolicy) =>
  one.mode === other?.mode && (one.query ?? '') === (other.query ?? '');
