/*
 * Checks the values that a caller gives for a row and turns them into the form that facts carry,
 * keyed by the field's logical key. Each value is read by the type of its field, and the first one
 * that doesn't fit ends the call with a refusal, so a caller gets all values or none. Related rows
 * change from ids to keys on the way, the reverse of what happens when rows are read.
 */
import { isRecord } from '../../../../shared/isRecord.ts';
import type { FieldValue, RowValues, TableField } from '../../../../shared/records/tables.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { isSameNumber, readFieldValue } from '../../../../shared/rules/tables/fieldValues.ts';
import { readTeamId } from '../../../../shared/rules/tables/teamId.ts';
import type { TeamTable } from './tables.ts';

/** By the keys of the fields. */
type Values = Record<string, FieldValue>;

/** What a fact tells of the values that are given for a row, which may hold some already; null empties a field. */
export function readValues(table: TeamTable, given: unknown, stored: RowValues = {}): Values {
  if (!isRecord(given)) throw new Refusal(400, 'values must be an object');
  const read = Object.entries(given).map(([name, value]): [string, FieldValue] => {
    const field = fieldOf(table, name);
    if (!field) throw new Refusal(400, `unknown field: ${name}`);
    const held = stored[field.id];
    // A number that counts as the same keeps its stored form and isn't read again. `stored` is
    // keyed by field id, while the result is keyed by logical key.
    return [field.logicalKey!, isSameNumber(held, value) ? held! : readValue(table, field, value)];
  });
  // If a field is named by both its id and its key, the later entry wins.
  return Object.fromEntries(read);
}

/** The same for a row that is new. */
export function readNewValues(table: TeamTable, given: unknown): Values {
  const values = readValues(table, given);
  // Missing and emptied values both fail here, but 0 and false count as given.
  const missing = table.fields.find(
    ({ logicalKey, required }) => required && (values[logicalKey!] ?? null) === null,
  );
  if (missing) throw new Refusal(400, `field "${missing.name}" is required`);
  // A new row has nothing to empty, so nulls are left out of its fact.
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== null));
}

/** Whoever writes may name a field by its id or by its key. */
export const fieldOf = ({ fields }: TeamTable, name: string): TableField | undefined =>
  fields.find(({ id, logicalKey }) => id === name || logicalKey === name);

function readValue(table: TeamTable, field: TableField, value: unknown): FieldValue {
  if (value === null || value === undefined || value === '') return null;
  if (field.type === 'file') return readFile(field, value);
  if (field.type === 'relation') return readRelation(table, field, String(value));
  const reading = readFieldValue(field, value);
  if ('fault' in reading) throw new Refusal(400, reading.fault);
  return reading.value;
}

/** A path means nothing on another computer. */
function readFile({ name }: TableField, value: unknown): FieldValue {
  if (!isRecord(value) || !value.artifactId || !value.sha256) {
    throw new Refusal(400, `field "${name}" requires a shared artifact descriptor, not a local path`);
  }
  // Only these three properties are taken over; whatever else the descriptor holds is dropped.
  const { artifactId, sha256, name: fileName } = value;
  return { artifactId: String(artifactId), sha256: String(sha256), name: fileName ? String(fileName) : null };
}

function readRelation({ twin, view }: TeamTable, field: TableField, id: string): string {
  const { twinId, keys } = readTeamId('row', id) ?? {};
  // The row must be of the same twin and of the table that the field points to. For a field on
  // `customers`, the keys `customers` and `7` pass and give `customers:7`.
  if (twinId !== twin.id || keys?.length !== 2 || keys[0] !== field.refTableKey) {
    throw new Refusal(400, `field "${field.name}" has an invalid related row`);
  }
  const key = keys.join(':');
  // A row whose creation was refused has no entity and can't be referred to.
  const row = view.find('entities', key);
  if (!row || row.deleted) throw new Refusal(400, `field "${field.name}": related row not found`);
  return key;
}
