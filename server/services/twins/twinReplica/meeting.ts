import type { OutboxItem } from '../../../models/twins/outbox.ts';
import type { TwinFact, TwinRow, TwinValues } from '../../../shared/records/twins.ts';
import { canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { isMadeBy, writtenBy } from './standing.ts';

/** What a row was to who changed it here, and what it is now. */
export interface Meeting {
  key: string;
  /** The version that this device knew, */
  version: number;
  /** and its values. */
  seen: TwinValues;
  now?: TwinRow;
  /** The fields that others have written since, if they have changed it at all. */
  news?: Set<string>;
}

/** A change that must go out otherwise than it was made, or not at all. */
interface Met {
  item: OutboxItem;
  fact: TwinFact;
  isLate: boolean;
}

/**
 * What becomes of the changes of a row that aren't out yet when a colleague has changed it, too. They go out on the row as
 * it is now; one that would replace a value that its writer hasn't seen is too late, and so is a deletion.
 */
export function meet({ key, version: known, seen, now, news }: Meeting, items: OutboxItem[]): Met[] {
  const met: Met[] = [];
  const own: TwinValues[] = [];
  let version = now?.version ?? 0;
  for (const item of items) {
    const { fact, status } = item;
    const values = writtenBy(fact, key);
    if (values) own.push(values);
    if (status === 'conflict') continue;
    if (status === 'pending' && !isMadeBy(fact, key)) {
      const isLate = now?.deleted || version === 0 || (news && !(values && isKnown(values)));
      if (isLate) {
        met.push({ item, fact: { ...fact, baseVersion: known || 1 }, isLate });
        continue;
      }
      if (fact.baseVersion !== version)
        met.push({ item, fact: { ...fact, baseVersion: version }, isLate: false });
    }
    version++;
  }
  return met;

  function isKnown(changes: TwinValues): boolean {
    return Object.keys(changes).every(field => {
      const text = textOf(now?.values, field);
      return (
        !news?.has(field) ||
        textOf(seen, field) === text ||
        own.some(values => Object.hasOwn(values, field) && textOf(values, field) === text)
      );
    });
  }
}

const textOf = (values: TwinValues = {}, field: string): string =>
  canonicalStringify(Object.hasOwn(values, field) ? (values[field] ?? null) : null);
