import type { AcceptedFact } from '../../shared/records/twins.ts';
import { queryGet, queryRun } from '../db.ts';

/** Keeps a fact under its number, whatever was there. */
export function storeConfirmedFact({ twinId, factId, seq }: FactNames, text: string): void {
  queryRun(
    'INSERT OR REPLACE INTO twin_confirmed_facts (twin_id, fact_id, seq, fact_json) VALUES (?, ?, ?, ?)',
    [twinId, factId, seq, text],
  );
}

type FactNames = Pick<AcceptedFact, 'twinId' | 'factId' | 'seq'>;

export function removeFactsAfter(twinId: string, seq: number): void {
  queryRun('DELETE FROM twin_confirmed_facts WHERE twin_id = ? AND seq > ?', [twinId, seq]);
}

export function findConfirmedFact(twinId: string, factId: string): AcceptedFact | null {
  const found = queryGet<{ fact_json: string }>(
    'SELECT fact_json FROM twin_confirmed_facts WHERE twin_id = ? AND fact_id = ?',
    [twinId, factId],
  );
  return found && JSON.parse(found.fact_json);
}

/** Whether another device has changed a row since a fact. */
export const hasForeignChange = (
  twinId: string,
  entityKey: string,
  since: number,
  instanceId: string,
): boolean =>
  queryGet(
    `SELECT 1 FROM twin_confirmed_facts WHERE twin_id = ? AND seq > ?
      AND fact_json ->> '$.entityKey' = ? AND fact_json ->> '$.type' GLOB 'row.*'
      AND fact_json ->> '$.actor.instanceId' <> ? LIMIT 1`,
    [twinId, since, entityKey, instanceId],
  ) !== null;
