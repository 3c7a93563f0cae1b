/*
 * Turns the ids of team tables into the table's definition, fields and view, which the other
 * modules here work with, and into the description that own tables share. An id is read into a
 * twin and a table key, and the definition is looked up in the twin's current shell. Ids are built
 * from keys on each call, so nothing has to be stored to find a table again. `requireTable` throws
 * where `openTable` answers null.
 */
import type { BusinessTable, TableField } from '../../../../shared/records/tables.ts';
import type { ShellField, ShellTable } from '../../../../shared/records/twinShell.ts';
import { readTeamId, teamId } from '../../../../shared/rules/tables/teamId.ts';
import {
  getTwin,
  type ProjectionView,
  projectionView,
  publicReplica,
  readTwins,
  type Twin,
} from '../../../twins/index.ts';
import { gone } from '../../gone.ts';
import { visibleRows } from './visible.ts';

/** A table of a release, and what this device knows of its rows. */
export interface TeamTable {
  twin: Twin;
  /**
   * As the release states it, with keys in place of this device's ids.
   */
  definition: ShellTable;
  /**
   * The same fields with ids built for this device, in the order of the release.
   */
  fields: TableField[];
  /**
   * Gives both the entities and the states of changes that still wait.
   */
  view: ProjectionView;
}

export function openTable(id: string): TeamTable | null {
  const { twinId, keys } = readTeamId('table', id) ?? {};
  // A table id carries exactly one key, unlike a row id, which carries two.
  return keys?.length === 1 ? findTable(twinId!, keys[0]!) : null;
}

export function requireTable(id: string): TeamTable {
  const table = openTable(id);
  if (!table) throw gone(`table not found: ${id}`);
  return table;
}

export function findTable(twinId: string, tableKey: string): TeamTable | null {
  const twin = getTwin(twinId);
  const definition = twin?.shell?.definition.tables?.find(({ key }) => key === tableKey);
  // A twin without a shell has no definition either, so its tables count as not found.
  if (!twin || !definition) return null;
  return { twin, definition, fields: fieldsOf(twin, definition), view: projectionView(twinId) };
}

export function getTable(id: string): BusinessTable | null {
  const table = openTable(id);
  return table && describe(table);
}

/** Those of all shared businesses, also of closed ones, which can still be read. */
export function listTables({ nodeId, businessId }: { nodeId?: string | null; businessId?: string | null }) {
  const all = readTwins(twin => {
    const view = projectionView(twin.id);
    const definitions = twin.shell?.definition.tables ?? [];
    return definitions.map(definition =>
      describe({ twin, definition, fields: fieldsOf(twin, definition), view }),
    );
  });
  // With both given, one match is enough: the result is a union, not an intersection.
  if (!nodeId && !businessId) return all;
  return all.filter(
    table => (nodeId && table.node_id === nodeId) || (businessId && table.business_id === businessId),
  );
}

function describe({ twin, definition, fields, view }: TeamTable): BusinessTable {
  const { key, nodeKey, businessKey, name, icon } = definition;
  // `indexOf` below compares by identity, so `definition` must be the very object from this list;
  // a copy would get -1 as its place.
  const { businesses = [], tables = [] } = twin.shell!.definition;
  // A table that names no business belongs to the first one of the release, if there is one.
  const owner = businessKey ?? businesses[0]?.key;
  return {
    id: teamId(twin.id, 'table', key),
    logicalKey: key,
    // Null for one that belongs to no node, which only the screens of own tables don't expect.
    node_id: (nodeKey ? teamId(twin.id, 'node', nodeKey) : null) as string,
    business_id: owner ? teamId(twin.id, 'business', owner) : null,
    name,
    icon: icon ?? null,
    sort: tables.indexOf(definition),
    scope: 'team',
    teamTwinId: twin.id,
    syncStatus: publicReplica(twin).syncStatus,
    fields,
    row_count: visibleRows(view, key).filter(({ entity }) => entity).length,
  };
}

function fieldsOf(twin: Twin, { key: tableKey, fields }: ShellTable): TableField[] {
  return fields.map((field, sort) => {
    // Options may be plain texts or objects: `['new', 'done']` becomes `[{ value: 'new' }, {
    // value: 'done' }]`. Anything but a list gives null, and a field without a type counts as
    // text.
    const { key, name, type, options, required } = field;
    const target = targetOf(field);
    return {
      id: teamId(twin.id, 'field', tableKey, key),
      table_id: teamId(twin.id, 'table', tableKey),
      logicalKey: key,
      refTableKey: target,
      name,
      type: type ?? 'text',
      options: Array.isArray(options)
        ? options.map(option => (typeof option === 'string' ? { value: option } : option))
        : null,
      ref_table_id: target && teamId(twin.id, 'table', target),
      required: Boolean(required),
      sort,
      scope: 'team',
      teamTwinId: twin.id,
    };
  });
}

/** Some releases call it otherwise. */
const targetOf = ({ refTableKey, refTableId }: ShellField & { refTableId?: string }): string | null =>
  refTableKey ?? refTableId ?? null;
