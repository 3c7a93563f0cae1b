import { runTransaction } from '../../../models/db.ts';
import { countFilled } from '../../../models/mapTables/counts.ts';
import * as fields from '../../../models/mapTables/fields.ts';
import { removeStates } from '../../../models/mapTables/rows.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { TableField } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { FIELD_TYPES } from '../../../shared/rules/tables/fieldValues.ts';
import { findOptionFault, normalizeOptions } from '../../../shared/rules/tables/selectOptions.ts';
import { gone } from '../gone.ts';
import { announceStructure } from './changes.ts';
import { renameStates } from './renameStates.ts';
import { requireTable } from './rows.ts';

type Given = Record<string, unknown>;

/** Adds a field as a `FieldSpec` describes it. */
export function addField(tableId: string, given: Given, actor?: string): string {
  requireTable(tableId);
  const id = fields.addField(tableId, readFieldSpec(given, tableId));
  announceStructure(tableId, actor);
  return id;
}

/** A field's type and the table that it names stay what they are. */
export function updateField(id: string, changes: Given, actor?: string): void {
  const field = fields.getField(id);
  if (!field) throw gone(`field not found: ${id}`);
  runTransaction(() => changeField(field, changes));
  announceStructure(field.table_id, actor);
}

/** How many rows would lose a value with the field. */
export function countValues(id: string): number {
  const field = fields.getField(id);
  return field ? countFilled(field) : 0;
}

/** What the rows hold in the field stays in them, where nobody finds it any more. */
export function deleteField(id: string, actor?: string): void {
  const field = fields.getField(id);
  fields.deleteField(id);
  announceStructure(field?.table_id ?? null, actor);
}

/** A field as somebody wants to have it in a table; one that can't be made is refused. */
export function readFieldSpec(
  given: unknown,
  tableId: string,
  isTable = (id: string) => getTable(id) !== null,
): fields.NewField {
  const refusal = (text: string) => new Refusal(400, text);
  if (!isRecord(given)) throw refusal('invalid field');
  const { name, options, refTableId, required } = given;
  if (typeof name !== 'string' || !name.trim()) throw refusal('field name required');
  const type = FIELD_TYPES.find(each => each === (given.type || 'text'));
  if (!type) throw refusal(`unknown field type: ${given.type}`);
  const fault = type === 'select' && findOptionFault(options);
  if (fault) throw refusal(fault);
  if (type === 'relation') {
    if (!refTableId) throw refusal('relation field requires refTableId');
    if (refTableId === tableId) throw refusal('relation field cannot reference its own table');
    if (!isTable(String(refTableId))) throw refusal(`ref table not found: ${refTableId}`);
  }
  return {
    name: name.trim(),
    type,
    options: type === 'select' ? normalizeOptions(options) : null,
    ref_table_id: type === 'relation' ? String(refTableId) : null,
    required: Boolean(required),
  };
}

/**
 * What is absent stays. Rows in a state that gets another name go with it, and those in one that is gone may keep it. To be called
 * in a transaction.
 */
export function changeField(field: TableField, changes: Given, keepsLostStates = true): void {
  const refusal = (text: string) => new Refusal(400, text);
  const { name = null, options = null, required = null, renamedOptions = null } = changes;
  if (name !== null && (typeof name !== 'string' || !name.trim())) throw refusal('field name required');
  if (options !== null && field.type !== 'select') throw refusal('options only apply to select fields');
  const fault = options !== null && findOptionFault(options);
  if (fault) throw refusal(fault);
  const states = options === null ? field.options : normalizeOptions(options);
  fields.changeField(field.id, {
    name: name?.trim(),
    options: options === null ? null : states,
    required: required === null ? null : Boolean(required),
  });
  const isState = (value: unknown) => states?.some(option => option.value === value) ?? false;
  const names = renamedOptions ?? {};
  if (!isRecord(names) || !Object.values(names).every(isState)) {
    throw refusal('renamedOptions must name the new options by the old ones');
  }
  if (!keepsLostStates) {
    // Another state may have got its name.
    const isKept = (state: string) =>
      Object.hasOwn(names, state) || (isState(state) && !Object.values(names).includes(state));
    const lost = (field.options ?? []).map(({ value }) => value).filter(state => !isKept(state));
    if (lost.length > 0) removeStates(field.id, lost);
  }
  renameStates(field, fields.listFields(field.table_id), names as Record<string, string>);
}
