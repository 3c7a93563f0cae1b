/*
 * Judges the facts about rows and returns the rows as they then stand. A creation only needs a
 * free key; every other fact first passes `rowAt`, so it must name the version it builds on, and
 * raises it by one. `executions.ts` uses `rowAt` as well, to tie a claim to the version of the
 * row.
 */
import type { AcceptedFact, TwinRow, TwinValues } from '../../records/twins.ts';
import { fail } from '../protocolError.ts';
import { birth, nextVersion } from './birth.ts';
import type { RecordChange, TwinState } from './judgeFact.ts';

type RowFact = AcceptedFact<'row.created' | 'row.values_updated' | 'row.transitioned' | 'row.deleted'>;

export function judgeRow(state: TwinState, fact: RowFact): RecordChange[] {
  if (fact.type === 'row.created') return [newRow(state, fact, fact.entityKey, fact.payload.values)];
  const before = rowAt(state, fact);
  const row = { ...before, ...nextVersion(before, fact) };
  const change = (record: TwinRow): RecordChange => ({ collection: 'entities', key: row.key, record });
  switch (fact.type) {
    case 'row.deleted':
      // The row is only marked. Its values stay readable and its key stays taken.
      return [change({ ...row, deleted: true })];
    case 'row.values_updated':
      return [change({ ...row, values: merged(row.values, fact.payload.values) })];
    case 'row.transitioned': {
      const { set, spawn } = fact.payload;
      const moved = change({ ...row, values: merged(row.values, set) });
      // Both rows are returned together. If the key of the new one is taken, `newRow` throws and
      // the move of the first is lost with it.
      return spawn
        ? [moved, newRow(state, fact, `${spawn.tableKey}:${spawn.rowKey}`, spawn.values)]
        : [moved];
    }
  }
}

/** The row that a fact is about, if it is still as the writer has seen it. */
export function rowAt(state: TwinState, { entityKey, baseVersion }: AcceptedFact): TwinRow {
  const row = state('entities', entityKey);
  if (!row || row.deleted || row.version !== baseVersion) fail('BASE_VERSION_CONFLICT');
  return row;
}

function newRow(state: TwinState, fact: RowFact, key: string, values: TwinValues): RecordChange {
  if (state('entities', key)) fail('ENTITY_ALREADY_EXISTS');
  // Undoes the joining above: `bills:r1` gives the table `bills` and the row `r1`.
  const [tableKey, rowKey] = key.split(':') as [string, string];
  const record = { key, tableKey, rowKey, deleted: false, values, ...birth(fact) };
  return { collection: 'entities', key, record };
}

/**
 * A null among the changes removes the field: `{ title: 'Chairs', note: null }` with `{ title:
 * null, count: 2 }` becomes `{ note: null, count: 2 }`. Fields that aren't named stay as they are.
 * New rows don't pass through here, so their nulls are stored.
 */
function merged(values: TwinValues, changes: TwinValues): TwinValues {
  const kept = Object.entries(values).filter(([field]) => !Object.hasOwn(changes, field));
  const written = Object.entries(changes).filter(([, value]) => value !== null);
  return Object.fromEntries([...kept, ...written]);
}
