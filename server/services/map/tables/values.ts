import { getRow } from '../../../models/mapTables/rows.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { BusinessTable, RowValues } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { isSameNumber, readFieldValue } from '../../../shared/rules/tables/fieldValues.ts';

/**
 * What a row keeps of the values that are given for it, by field id; null empties a field. Whoever hands back all that it holds
 * writes no new numbers.
 */
export function readValues(
  { fields }: Pick<BusinessTable, 'fields'>,
  given: unknown,
  stored: RowValues = {},
): RowValues {
  if (!isRecord(given)) throw new Refusal(400, 'values must be an object');
  const read: RowValues = {};
  for (const [id, value] of Object.entries(given)) {
    const field = fields.find(each => each.id === id);
    if (!field) throw new Refusal(400, `unknown field: ${id}`);
    const reading = isSameNumber(stored[id], value) ? { value: stored[id]! } : readFieldValue(field, value);
    if ('fault' in reading) throw new Refusal(400, reading.fault);
    const isRelation = field.type === 'relation' && reading.value !== null;
    if (isRelation && getRow(String(reading.value))?.table_id !== field.ref_table_id) {
      throw new Refusal(400, `field "${field.name}": related row not found: ${reading.value}`);
    }
    read[id] = reading.value;
  }
  return read;
}

/** The same for a row that is new. */
export function readNewValues(table: Pick<BusinessTable, 'fields'>, given: unknown): RowValues {
  const values = readValues(table, given);
  const missing = table.fields.find(({ id, required }) => required && (values[id] ?? null) === null);
  if (missing) throw new Refusal(400, `field "${missing.name}" is required`);
  return values;
}
