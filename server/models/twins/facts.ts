/*
 * Keeps the confirmed facts of each twin in one SQLite table, where the JSON text of a fact stands
 * beside its twin_id, fact_id and seq. Questions about ids and numbers use these columns;
 * questions about what a fact says read it out of fact_json. Whole facts are parsed anew at each
 * call, and lists of them come in the order of seq, while the list of bare ids has no order.
 */
import type { AcceptedFact } from '../../shared/records/twins.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';

/** Keeps a fact under its number, whatever was there. */
export function storeConfirmedFact({ twinId, factId, seq }: FactNames, text: string): void {
  // The text goes in as it is handed over: nothing here checks that it agrees with the three names
  // beside it.
  queryRun(
    'INSERT OR REPLACE INTO twin_confirmed_facts (twin_id, fact_id, seq, fact_json) VALUES (?, ?, ?, ?)',
    [twinId, factId, seq, text],
  );
}

type FactNames = Pick<AcceptedFact, 'twinId' | 'factId' | 'seq'>;

/**
 * The fact at seq itself stays: after a call with 7, the facts up to 7 are left and those from 8
 * on are gone.
 */
export function removeFactsAfter(twinId: string, seq: number): void {
  queryRun('DELETE FROM twin_confirmed_facts WHERE twin_id = ? AND seq > ?', [twinId, seq]);
}

export function findConfirmedFact(twinId: string, factId: string): AcceptedFact | null {
  const found = queryGet<{ fact_json: string }>(
    'SELECT fact_json FROM twin_confirmed_facts WHERE twin_id = ? AND fact_id = ?',
    [twinId, factId],
  );
  // A fact that isn't there comes back as null, since && passes on the null of queryGet instead of
  // parsing it.
  return found && JSON.parse(found.fact_json);
}

export const listFactIds = (twinId: string): string[] =>
  queryAll<{ fact_id: string }>('SELECT fact_id FROM twin_confirmed_facts WHERE twin_id = ?', [twinId]).map(
    ({ fact_id }) => fact_id,
  );

/**
 * The ids travel as one JSON array, so a single placeholder serves for however many there are.
 * Unknown ids are left out and an id given twice yields one fact, so the answer can be shorter
 * than ids and doesn't follow their order.
 */
export const readFacts = (twinId: string, ids: string[]): AcceptedFact[] =>
  queryAll<{ fact_json: string }>(
    `SELECT fact_json FROM twin_confirmed_facts
      WHERE twin_id = ? AND fact_id IN (SELECT value FROM json_each(?)) ORDER BY seq`,
    [twinId, JSON.stringify(ids)],
  ).map(({ fact_json }) => JSON.parse(fact_json));

export const listFactsAfter = (twinId: string, seq: number): AcceptedFact[] =>
  queryAll<{ fact_json: string }>(
    'SELECT fact_json FROM twin_confirmed_facts WHERE twin_id = ? AND seq > ? ORDER BY seq',
    [twinId, seq],
  ).map(({ fact_json }) => JSON.parse(fact_json));

/** All that has happened to a row, as far as it has changed it. */
export const listRowFacts = (twinId: string, key: string): AcceptedFact[] => {
  // From 'orders:r1' come 'orders' and 'r1', needed apart because a spawned row is named by two
  // separate fields.
  const [tableKey, rowKey] = key.split(':');
  // The instr test is a plain text search that rules out facts without the row's key. It can't
  // decide alone, as the same characters may stand elsewhere in the text, so the JSON conditions
  // settle whether the fact is about the row or has spawned it.
  return queryAll<{ fact_json: string }>(
    `SELECT fact_json FROM twin_confirmed_facts WHERE twin_id = ? AND instr(fact_json, ?) > 0
      AND fact_json ->> '$.type' GLOB 'row.*'
      AND (fact_json ->> '$.entityKey' = ? OR (fact_json ->> '$.payload.spawn.tableKey' = ?
        AND fact_json ->> '$.payload.spawn.rowKey' = ?))
      ORDER BY seq`,
    [twinId, rowKey, key, tableKey, rowKey],
  ).map(({ fact_json }) => JSON.parse(fact_json));
};

/** When some work was last taken by anybody, by the company's clock. */
export const claimedAt = (twinId: string, requestId: string): string | null =>
  queryGet<{ time: string }>(
    `SELECT fact_json ->> '$.receivedAt' AS time FROM twin_confirmed_facts
      WHERE twin_id = ? AND instr(fact_json, ?) > 0 AND fact_json ->> '$.type' = 'execution.claimed'
      ORDER BY seq DESC LIMIT 1`,
    [twinId, requestId],
  )?.time ?? null;

/** The number of a fact names another one when the company has gone back to an earlier state. */
export const isFactAt = (twinId: string, seq: number, factId: unknown): boolean =>
  queryGet('SELECT 1 FROM twin_confirmed_facts WHERE twin_id = ? AND seq = ? AND fact_id = ?', [
    twinId,
    seq,
    factId,
  ]) !== null;
