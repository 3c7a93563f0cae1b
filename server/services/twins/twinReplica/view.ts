/*
 * Lays the changes in the outbox over the records that the team has agreed on, and keeps the two
 * apart. The constructor takes the items in their order: standings tells how far each is, and #add
 * either replays it into #changed or marks its entity as in conflict or blocked. Lookups prefer
 * what is in #changed, and as a replay judges through the same lookup, a later change builds on
 * the earlier ones.
 */
import { listOutbox, type OutboxItem } from '../../../models/twins/outbox.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { WaitingState } from '../../../shared/records/twinReplica.ts';
import type { AcceptedFact, TwinProjection } from '../../../shared/records/twins.ts';
import {
  type Collection,
  judgeFact,
  TwinProtocolError,
  type TwinState,
} from '../../../shared/twinProtocol/index.ts';
import { type Standing, standings, writtenBy } from './standing.ts';
import { requireTwin, type Twin } from './twins.ts';

const WAITING = 'WAITING_FOR_CONFLICT_RESOLUTION';

type RecordIn<Of extends Collection> = TwinProjection[Of][string];

/** What a business looks like on this device: what the team has agreed on, and over it what waits to go out. */
export class ProjectionView {
  readonly twin: Twin;
  /** By what they are about; all else is in step with the team. */
  readonly states = new Map<string, WaitingState>();
  readonly #changed = new Map<Collection, Map<string, object>>();

  constructor(twin: Twin, waiting: OutboxItem[]) {
    this.twin = twin;
    // All items go in, even those left out below: a refused execution can hold back a row too.
    const found = standings(waiting);
    for (const item of waiting) {
      if (/^(row|knowledge|artifact)\./.test(item.fact.type)) this.#add(item, found.get(item.factId)!);
    }
  }

  readonly find: TwinState = <Of extends Collection>(collection: Of, key: string) =>
    (this.#changed.get(collection)?.get(key) as RecordIn<Of> | undefined) ??
    this.twin.records.find(collection, key);

  /** All records of a kind. */
  list<Of extends Collection>(collection: Of): RecordIn<Of>[] {
    const confirmed = this.twin.records.all(collection);
    const changed = this.#changed.get(collection) as typeof confirmed | undefined;
    // A Map keeps the place of a key that it already has, so a changed record stays where the
    // confirmed one was and a new one comes last.
    return [...(changed ? new Map([...confirmed, ...changed]) : confirmed).values()];
  }

  #add({ fact, error, lateFields }: OutboxItem, standing: Standing): void {
    const { entityKey } = fact;
    const before = this.states.get(entityKey);
    const set = (status: WaitingState['status'], reason: string | null) => {
      // Later values win: { a: 1 } and then { a: 2, b: 3 } leave a as 2 and b as 3.
      const refused = status === 'pending' ? {} : { ...before?.refused, ...writtenBy(fact, entityKey) };
      const late = [...(before?.lateFields ?? []), ...(lateFields ?? [])];
      this.states.set(entityKey, { status, error: reason, fact, refused, lateFields: late });
    };
    if (standing === 'stopped' || standing === 'refused') set('conflict', error);
    // What was written into other fields since stays in view beside it.
    else if (before?.status === 'conflict') {
      this.states.set(entityKey, {
        ...before,
        refused: { ...before.refused, ...writtenBy(fact, entityKey) },
      });
    } else if (before?.status === 'blocked') set('blocked', WAITING);
    else {
      // The state becomes 'pending' only after the replay, so a fact that judgeFact throws on ends
      // as 'blocked', and so do later ones about the same entity, which aren't replayed any more.
      try {
        this.#replay({
          ...fact,
          companyId: this.twin.companyId,
          seq: 0,
          receivedAt: fact.occurredAt,
          contentHash: '',
        });
        set('pending', null);
      } catch (reason) {
        const code = reason instanceof TwinProtocolError ? reason.code : messageOf(reason);
        // The row may be one that a refused change was to make.
        set('blocked', standing === 'waiting' ? WAITING : code);
      }
    }
  }

  #replay(fact: AcceptedFact): void {
    for (const { collection, key, record } of judgeFact(this.find, fact)) {
      const changed = this.#changed.get(collection) ?? new Map<string, object>();
      if (record) this.#changed.set(collection, changed.set(key, record));
    }
  }
}

/**
 * Each call reads the outbox again; a view that is kept doesn't notice items added later.
 */
export function projectionView(twinId: string): ProjectionView {
  return new ProjectionView(requireTwin(twinId), listOutbox(twinId));
}
