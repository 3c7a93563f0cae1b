import type { RowValues, TableRow } from '../../../../shared/records/tables.ts';
import type { TwinValues } from '../../../../shared/records/twins.ts';
import { readTeamId, teamId } from '../../../../shared/rules/tables/teamId.ts';
import { findTable, openTable, type TeamTable } from './tables.ts';
import { isDeletion, type VisibleRow, visibleRow } from './visible.ts';

/** A row with the table that it belongs to. */
export function openRow(id: string): { table: TeamTable; row: VisibleRow } | null {
  const { twinId, keys } = readTeamId('row', id) ?? {};
  const table = keys?.length === 2 ? findTable(twinId!, keys[0]!) : null;
  const row = table && visibleRow(table.view, keys!.join(':'));
  return row && { table: table!, row };
}

export function getRow(id: string): TableRow | null {
  const found = openRow(id);
  return found && describeRow(found.table, found.row);
}

/** Those of these rows that are there, for whoever shows some of a table. */
export function readRows(tableId: string, ids: string[]): TableRow[] {
  const table = openTable(tableId);
  return ids.flatMap(id => {
    const { twinId, keys = [] } = readTeamId('row', id) ?? {};
    const isOfTable = table?.twin.id === twinId && table?.definition.key === keys[0];
    const row = isOfTable ? visibleRow(table!.view, keys.join(':')) : null;
    return row ? [describeRow(table!, row)] : [];
  });
}

/** The same as the team has them, also deleted ones; what is only on this device as the user sees it. */
export function readSharedRows(tableId: string, ids: string[]): TableRow[] {
  const table = openTable(tableId);
  const entities = table?.twin.records.all('entities');
  return ids.flatMap(id => {
    const key = readTeamId('row', id)?.keys.join(':') ?? '';
    const entity = entities?.get(key);
    if (!table || entity?.tableKey !== table.definition.key) return readRows(tableId, [id]);
    return { ...describeRow(table, { key, entity }), ...(entity.deleted && { isDeleted: true }) };
  });
}

export function describeRow(table: TeamTable, row: VisibleRow): TableRow {
  const { key, entity, waiting } = row;
  const { twin, definition } = table;
  const { actor, occurredAt } = waiting?.fact ?? {};
  return {
    id: teamId(twin.id, 'row', key),
    table_id: teamId(twin.id, 'table', definition.key),
    values: shownValues(table, row),
    confirmedValues: toOwnIds(table, entity?.values ?? {}),
    created_by: entity?.createdBy.memberId ?? actor?.memberId ?? null,
    updated_by: entity?.updatedBy.memberId ?? actor?.memberId ?? null,
    created_at: entity?.createdAt ?? occurredAt!,
    updated_at: entity?.updatedAt ?? occurredAt!,
    version: entity?.version ?? 0,
    scope: 'team',
    teamTwinId: twin.id,
    syncStatus: waiting?.status ?? 'synced',
    syncError: waiting?.error ?? null,
    ...(waiting?.lateFields.length && {
      lateFields: [...new Set(waiting.lateFields)].map(key => teamId(twin.id, 'field', definition.key, key)),
    }),
    pendingDelete: isDeletion(waiting),
  };
}

/** What the user has written stands there, also when the team won't have it. */
export function shownValues(table: TeamTable, { entity, waiting }: VisibleRow): RowValues {
  const values = toOwnIds(table, entity?.values ?? {});
  if (!waiting || waiting.status === 'pending') return values;
  return { ...values, ...toOwnIds(table, waiting.refused) };
}

/** Facts name fields and rows by keys, this device by ids. What a release has left out stays with the team. */
function toOwnIds({ twin, definition, fields }: TeamTable, values: TwinValues): RowValues {
  const converted = Object.entries(values).flatMap(([key, value]) => {
    const field = fields.find(({ logicalKey }) => logicalKey === key);
    if (!field) return [];
    const isRow = field.type === 'relation' && typeof value === 'string' && value.includes(':');
    return [[teamId(twin.id, 'field', definition.key, key), isRow ? teamId(twin.id, 'row', value) : value]];
  });
  return Object.fromEntries(converted);
}
