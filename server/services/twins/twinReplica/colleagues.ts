import { listRowFacts } from '../../../models/twins/facts.ts';
import {
  changeOutboxFact,
  listOutbox,
  type OutboxItem,
  removeFromOutbox,
} from '../../../models/twins/outbox.ts';
import type { TwinFact } from '../../../shared/records/twins.ts';
import { canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { identity } from '../identity.ts';
import { type Meeting, meet } from './meeting.ts';
import type { TwinRecords } from './records.ts';
import { takeRefusal } from './refusals.ts';
import { isMadeBy, keysOf, TOO_LATE, writtenBy } from './standing.ts';
import { requireTwin } from './twins.ts';

type Seen = Pick<Meeting, 'version' | 'seen' | 'news'>;

const isOfRow = ({ type }: TwinFact): boolean => type.startsWith('row.');

/** What this device has written, or had seen, is no news. */
function take(row: Seen, fact: TwinFact, key: string, isKnown: boolean): void {
  const values = writtenBy(fact, key) ?? {};
  if (isKnown) row.seen = { ...row.seen, ...values };
  else row.news = new Set([...(row.news ?? []), ...Object.keys(values)]);
}

/** The rows that this device has changed and the team doesn't know yet, while news of them is taken over. */
export class RowsAtWork {
  readonly #rows = new Map<string, Seen>();

  constructor(twinId: string, records?: TwinRecords) {
    for (const { fact } of listOutbox(twinId)) {
      for (const key of isOfRow(fact) ? keysOf(fact) : []) {
        const { version = 0, values = {} } = records?.find('entities', key) ?? {};
        this.#rows.set(key, { version, seen: values });
      }
    }
  }

  /** Takes note of a fact that is new here, or of one of this device that has come back. */
  note(fact: TwinFact, isOwn: boolean): void {
    for (const key of isOfRow(fact) ? keysOf(fact) : []) {
      const row = this.#rows.get(key);
      if (row) take(row, fact, key, isOwn);
    }
  }

  /** Fits what waits to the rows as they are now; `isAll` when the company has forgotten something of them. */
  settle(twinId: string, records: TwinRecords, isAll = false): void {
    const changed = [...this.#rows].filter(([, { news }]) => isAll || news);
    if (changed.length === 0) return;
    const items = listOutbox(twinId);
    for (const [key, row] of changed) settle(key, row, records, items);
  }
}

/** The same for a row that others have changed since one of its versions; answers whether anything waits otherwise now. */
export function settleSince(twinId: string, key: string, version: number): boolean {
  const { memberId, instanceId } = identity() ?? {};
  const row: Seen = { version, seen: {} };
  for (const fact of listRowFacts(twinId, key)) {
    const isLater = fact.entityKey === key && (fact.baseVersion ?? 0) >= version;
    const isOwn = fact.actor.memberId === memberId && fact.actor.instanceId === instanceId;
    take(row, fact, key, isOwn || !isLater);
  }
  return settle(key, row, requireTwin(twinId).records, listOutbox(twinId));
}

/** Fits what was made behind a change to what is there without it. */
export function settleAfter(fact: TwinFact): void {
  const { twinId, type, baseVersion = 0 } = fact;
  if (!/^(row|knowledge|artifact)\./.test(type)) return;
  const { records } = requireTwin(twinId);
  for (const key of keysOf(fact)) {
    const behind = listOutbox(twinId).filter(item => item.fact.entityKey === key);
    if (behind.length === 0) continue;
    if (isMadeBy(fact, key) && !records.find('entities', key)) {
      for (const { factId } of behind) removeFromOutbox(twinId, factId);
    } else if (isOfRow(fact)) settleSince(twinId, key, baseVersion);
    else for (const item of behind) if (item.status === 'pending') takeRefusal(item, TOO_LATE);
  }
}

function settle(key: string, row: Seen, records: TwinRecords, waiting: OutboxItem[]): boolean {
  const items = waiting.filter(({ fact }) => isOfRow(fact) && keysOf(fact).includes(key));
  const met = meet({ ...row, key, now: records.find('entities', key) }, items);
  for (const { item, fact, isLate, lateFields } of met) {
    changeOutboxFact(fact, canonicalStringify(fact));
    if (isLate) takeRefusal({ ...item, fact }, TOO_LATE, { lateFields });
  }
  return met.length > 0;
}
