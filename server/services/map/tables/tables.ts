import { broadcast } from '../../../events/sse.ts';
import { runTransaction } from '../../../models/db.ts';
import { businessOfNode } from '../../../models/map/nodes.ts';
import { describeChange } from '../../../models/mapTables/describeChange.ts';
import * as fields from '../../../models/mapTables/fields.ts';
import * as tables from '../../../models/mapTables/tables.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { WiringResult } from '../../../shared/records/map.ts';
import type { BusinessTable } from '../../../shared/records/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { gone } from '../gone.ts';
import { autoWireTable, tryWiring } from '../wiring/index.ts';
import { announce, announceStructure } from './changes.ts';
import { changeField, readFieldSpec } from './fields.ts';
import { assertTableDeletable } from './references.ts';
import { requireTable } from './rows.ts';

interface NewTable {
  nodeId: string;
  name: string;
  icon?: string | null;
  /** Each as a `FieldSpec` describes it. */
  fields?: unknown[] | null;
}

/** Has the agents on duty at the node woken by it, too. */
export function createTable(
  { nodeId, name, icon, fields: specs }: NewTable,
  actor?: string,
): { id: string; wiring: WiringResult | null } {
  const businessId = businessOfNode(nodeId);
  if (!businessId) throw gone(`node not found: ${nodeId}`);
  const id = runTransaction(() => {
    const table = { node_id: nodeId, business_id: businessId, name, icon: icon || null };
    const newId = tables.addTable(table);
    for (const spec of specs ?? []) fields.addField(newId, readFieldSpec(spec, newId));
    return newId;
  });
  announce(id, { action: 'table_changed', actor });
  // From here on: nobody is to be woken by an empty table.
  return { id, wiring: tryWiring('autoWireTable', () => autoWireTable(id)) };
}

export function updateTable(id: string, changes: { name?: string | null; icon?: string | null }): void {
  if ((changes.name ?? null) !== null) assertName(changes.name);
  tables.changeTable(id, changes);
  announceStructure(id);
}

/** Saves a whole table as it was designed: fields that aren't listed go, those without an id are new. */
export function updateTableSchema(
  id: string,
  { name, fields: given }: { name: unknown; fields: unknown },
): void {
  const table = requireTable(id);
  assertName(name);
  if (!Array.isArray(given)) throw new Refusal(400, 'fields must be an array');
  const specs = given.map(spec => readSavedField(table, spec));
  const kept = specs.flatMap(({ stored }) => stored?.id ?? []);
  const double = kept.find((fieldId, index) => kept.indexOf(fieldId) !== index);
  if (double) throw new Refusal(400, `duplicate field id: ${double}`);
  runTransaction(() => {
    tables.changeTable(id, { name });
    for (const field of table.fields) if (!kept.includes(field.id)) fields.deleteField(field.id);
    for (const { stored, field, changes } of specs) {
      if (stored) changeField(stored, changes, false);
      else fields.addField(id, field);
    }
  });
  announceStructure(id);
}

/** One that is there already keeps its type, and the table that it names. */
function readSavedField(table: BusinessTable, given: unknown) {
  const changes = isRecord(given) ? given : {};
  const stored = table.fields.find(({ id }) => id === changes.id);
  if (changes.id && !stored) throw gone(`field not found in table: ${changes.id}`);
  const fixed = stored && { type: stored.type, refTableId: stored.ref_table_id };
  const field = readFieldSpec(fixed ? { ...changes, ...fixed } : given, table.id);
  return { stored, field, changes };
}

/** A table that something names stays. */
export function deleteTable(id: string, actor?: string): void {
  // Afterwards nobody knows what it was called.
  const change = describeChange(id, { action: 'table_changed', actor });
  assertTableDeletable(id);
  tables.deleteTable(id);
  broadcast('table_updated', change);
}

function assertName(name: unknown): asserts name is string {
  if (typeof name !== 'string' || !name.trim()) throw new Refusal(400, 'table name required');
}
