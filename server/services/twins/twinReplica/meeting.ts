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
  /** The fields in which it is too late; null when nothing of it can go out. */
  lateFields: string[] | null;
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
      const isWhole = now?.deleted || version === 0 || (news && !values);
      const lateFields = isWhole || !values ? null : Object.keys(values).filter(isUnknown);
      if (isWhole || lateFields?.length) {
        met.push({ item, fact: { ...fact, baseVersion: known || 1 }, isLate: true, lateFields });
        continue;
      }
      if (fact.baseVersion !== version)
        met.push({ item, fact: { ...fact, baseVersion: version }, isLate: false, lateFields: null });
    }
    version++;
  }
  return met;

  /** Whether somebody has written a value there that the writer of these hasn't seen. */
  function isUnknown(field: string): boolean {
    const text = textOf(now?.values, field);
    const isOwn = own.some(values => Object.hasOwn(values, field) && textOf(values, field) === text);
    return Boolean(news?.has(field)) && textOf(seen, field) !== text && !isOwn;
  }
}

/** What of a refused change can go out without the fields in which a colleague was faster; null for nothing. */
export function withoutLate({ fact, lateFields }: Pick<OutboxItem, 'fact' | 'lateFields'>): TwinFact | null {
  // A row that moves on and the one that follows from it are changed together or not at all.
  if (!lateFields || (fact.type === 'row.transitioned' && fact.payload.spawn)) return null;
  const written = Object.entries(writtenBy(fact, fact.entityKey) ?? {});
  const rest = written.filter(([field]) => !lateFields.includes(field));
  if (rest.length === 0) return null;
  const values = Object.fromEntries(rest);
  return { ...fact, payload: fact.type === 'row.transitioned' ? { set: values } : { values } } as TwinFact;
}

const textOf = (values: TwinValues = {}, field: string): string =>
  canonicalStringify(Object.hasOwn(values, field) ? (values[field] ?? null) : null);
