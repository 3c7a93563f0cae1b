/*
 * Stores the rows of tables, whose values are one JSON object by field id. Reading goes through
 * `asRows`, which parses them and drops those of deleted fields. `setRowValues` notes a change for
 * claims and writes before it stores it, while `removeStates` and `renameStates` edit the JSON of
 * many rows within SQL and call neither.
 */
import { randomUUID } from 'node:crypto';
import type { RowValues, TableRow } from '../../shared/records/tables.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';
import { readRecord } from '../jsonColumns.ts';
import { noteMove } from './claims.ts';
import { noteWrites } from './writes.ts';

export type RowRecord = Omit<TableRow, 'values'>;

export function getRow(id: string): TableRow | null {
  const record = queryGet<RowRecord>('SELECT * FROM map_table_rows WHERE id = ?', [id]);
  return record && asRows([record])[0]!;
}

export function addRow(tableId: string, values: RowValues, actor: string): string {
  const id = randomUUID();
  queryRun(
    'INSERT INTO map_table_rows (id, table_id, values_json, created_by, updated_by) VALUES (?, ?, ?, ?, ?)',
    [id, tableId, JSON.stringify(values), actor, actor],
  );
  return id;
}

export function setRowValues(id: string, values: RowValues, actor: string): void {
  // The new values replace the old object as a whole: a field that is missing from them is no
  // longer held.
  const text = JSON.stringify(values);
  // Both notes compare the new values with the stored ones, so they must come before the update;
  // after it they would find no difference.
  noteMove(id, text, actor);
  noteWrites(id, getRow(id)?.values ?? {}, values, actor);
  queryRun(
    `UPDATE map_table_rows SET values_json = ?, updated_by = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?`,
    [text, actor, id],
  );
}

export function deleteRow(id: string): void {
  queryRun('DELETE FROM map_table_rows WHERE id = ?', [id]);
}

/** With what the fields of their tables hold: what a deleted one has left is nobody's any more. */
export function asRows(records: RowRecord[]): TableRow[] {
  // One query serves all records, even if they come from several tables.
  const fields = queryAll<{ id: string }>(
    'SELECT id FROM map_table_fields WHERE table_id IN (SELECT value FROM json_each(?))',
    [JSON.stringify([...new Set(records.map(({ table_id }) => table_id))])],
  );
  const known = new Set(fields.map(({ id }) => id));
  return records.map(record => {
    const stored = Object.entries(readRecord<RowValues>(record.values_json ?? null) ?? {});
    const values = Object.fromEntries(stored.filter(([id]) => known.has(id)));
    // The text is written anew from the filtered values, so that both forms of a row agree.
    return { ...record, values_json: JSON.stringify(values), values };
  });
}

/** Leaves the rows in some states of a field without one. */
export function removeStates(fieldId: string, states: string[]): void {
  // The key itself is taken out, not set to null.
  queryRun(
    `UPDATE map_table_rows SET values_json = json_remove(values_json, ?) WHERE id IN
      (SELECT row_id FROM map_row_states WHERE field_id = ? AND state IN (SELECT value FROM json_each(?)))`,
    [`$."${fieldId}"`, fieldId, JSON.stringify(states)],
  );
}

/** Gives the rows in some states of a field the new names of these states. */
export function renameStates(
  { id, table_id: tableId }: { id: string; table_id: string },
  names: Record<string, string>,
): void {
  // Keys are the old names and values the new ones. Each row is changed once, from the state it
  // held before, so names can be swapped: with `{"A":"B","B":"A"}` a row in A ends in B and does
  // not turn back.
  const newNames = JSON.stringify(names);
  const path = `$."${id}"`;
  queryRun(
    `UPDATE map_table_rows SET values_json = json_set(values_json, ?,
        (SELECT value FROM json_each(?) WHERE key = json_extract(values_json, ?)))
      WHERE table_id = ? AND id IN (SELECT row_id FROM map_row_states
        WHERE field_id = ? AND state IN (SELECT key FROM json_each(?)))`,
    [path, newNames, path, tableId, id, newNames],
  );
}
