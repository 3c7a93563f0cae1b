import type { OutboxItem } from '../../../models/twins/outbox.ts';
import type { TwinFact, TwinValues } from '../../../shared/records/twins.ts';

/**
 * How far a change of this device is. `sent`: the company has it, and will hand it out. `next`: it may go out.
 * `stopped`: it isn't to go out as it is, and waits until the user has decided. So does its row, but not if the member may
 * merely not do it, and nothing else. `refused`: the company won't have it for another reason; all that isn't out waits, as
 * it may build on it. `waiting`: behind one of these two.
 */
export type Standing = 'sent' | 'next' | 'stopped' | 'refused' | 'waiting';

/** What the company says to a change of something that isn't as its writer has seen it. */
export const TOO_LATE = 'BASE_VERSION_CONFLICT';
/** What earlier versions say of changes during which somebody else has registered. */
export const MEMBER_CHANGED = 'MEMBER_CHANGED';

/** By fact. Whoever sends, shows or counts what waits asks here. */
export function standings(items: OutboxItem[]): Map<string, Standing> {
  const isAllHeld = items.some(item => item.status === 'conflict' && !isAlone(item));
  const stopped = new Set<string>();
  const found = new Map<string, Standing>();
  for (const item of items) {
    const { factId, fact, status } = item;
    const keys = keysOf(fact);
    let standing: Standing;
    if (status === 'accepted') standing = 'sent';
    else if (status === 'conflict') standing = isAlone(item) ? 'stopped' : 'refused';
    else standing = isAllHeld || (needsRow(fact) && keys.some(key => stopped.has(key))) ? 'waiting' : 'next';
    found.set(factId, standing);
    if (!needsRow(fact) || standing === 'sent' || standing === 'next') continue;
    // What a stopped change was to make isn't there either.
    for (const key of keys) if (!item.isForbidden || isMadeBy(fact, key)) stopped.add(key);
  }
  return found;
}

const isAlone = ({ fact, error, isForbidden }: OutboxItem): boolean =>
  isForbidden ||
  error === MEMBER_CHANGED ||
  (error === TOO_LATE && /^(row|knowledge|artifact)\./.test(fact.type));

/** Whether a fact tells how some work has ended. */
export const endsWork = ({ type }: Pick<TwinFact, 'type'>): boolean =>
  /^execution\.(completed|failed|cancelled)$/.test(type);

/** The end of some work is told whatever has become of its row, or the row would never be free for other work. */
const needsRow = ({ type }: TwinFact): boolean =>
  !type.startsWith('execution.') || type === 'execution.requested';

/** All that a fact changes or makes: a row that moves on may have another one follow. */
export const keysOf = (fact: TwinFact): string[] => [fact.entityKey, spawnOf(fact)?.key ?? []].flat();

/** What a fact writes into a row; null if it deletes it. */
export function writtenBy(fact: TwinFact, key: string): TwinValues | null {
  if (fact.entityKey !== key) return spawnOf(fact)?.values ?? null;
  if (fact.type === 'row.transitioned') return fact.payload.set;
  return fact.type === 'row.created' || fact.type === 'row.values_updated' ? fact.payload.values : null;
}

export const isMadeBy = (fact: TwinFact, key: string): boolean =>
  fact.type === 'row.created' ? fact.entityKey === key : spawnOf(fact)?.key === key;

function spawnOf(fact: TwinFact): { key: string; values: TwinValues } | null {
  const spawn = fact.type === 'row.transitioned' && fact.payload.spawn;
  return spawn ? { key: `${spawn.tableKey}:${spawn.rowKey}`, values: spawn.values } : null;
}
