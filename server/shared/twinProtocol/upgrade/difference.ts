/*
 * Compares two keyed lists and shapes what differs into change records. Each `Pair` from
 * `differences` goes to `changeOf`, which tells the kind of change from the side that is absent.
 */
import type { UpgradeChange, UpgradeIssue } from '../../records/twinShell.ts';
import { canonicalStringify } from '../canonical.ts';

export interface Findings {
  changes: UpgradeChange[];
  issues: UpgradeIssue[];
}

/**
 * `blocking` comes last, so no detail can turn it off.
 */
export const blocking = (code: string, details: Record<string, unknown>): UpgradeIssue => ({
  code,
  ...details,
  blocking: true,
});

export interface Pair<Item> {
  key: string;
  before?: Item;
  after?: Item;
}

/** What differs between two lists: first the items of the old one, in its order, then the new ones. */
export function differences<Item extends { key: string }>(
  before: Item[] | null | undefined,
  after: Item[] | null | undefined,
): Pair<Item>[] {
  // A missing list becomes an empty map. Of items that share a key, the last one wins.
  const [old, next] = [before, after].map(list => new Map(list?.map(item => [item.key, item])));
  // Old keys a, b and new keys c, a give a, b, c, as a set keeps the first place of a key.
  return [...new Set([...old!.keys(), ...next!.keys()])]
    .map(key => ({ key, before: old!.get(key), after: next!.get(key) }))
    .filter(
      pair =>
        !pair.before || !pair.after || canonicalStringify(pair.before) !== canonicalStringify(pair.after),
    );
}

export const changeOf = (
  objectType: UpgradeChange['objectType'],
  { key, before, after }: Pair<{ key: string }>,
  place: { tableKey?: string } = {},
): UpgradeChange => ({
  type: !before ? 'added' : !after ? 'removed' : 'changed',
  objectType,
  key,
  ...place,
  ...(before && { before }),
  ...(after && { after }),
});
