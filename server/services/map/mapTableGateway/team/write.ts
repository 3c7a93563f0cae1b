/*
 * Turns each change to team rows into a fact and hands it to the twin's queue. Every function
 * first opens the row or table and reads the values, then enqueues, and only then announces, so a
 * refused value leaves nothing behind and a failed enqueue is never announced. Changes to a row
 * that exists carry the version they were based on. Single and bulk updates share `planUpdate`,
 * which writes nothing itself.
 */
import { randomUUID } from 'node:crypto';
import type { TableRow } from '../../../../shared/records/tables.ts';
import type { SentFact } from '../../../../shared/records/twinReplica.ts';
import type { TwinRow, TwinValues } from '../../../../shared/records/twins.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { isFieldRefused } from '../../../../shared/rules/tables/refusedValues.ts';
import { stateWarnings } from '../../../../shared/rules/tables/tableStates.ts';
import { teamId } from '../../../../shared/rules/tables/teamId.ts';
import { enqueue, enqueueAll, type FactInput } from '../../../twins/index.ts';
import { gone } from '../../gone.ts';
import { announce } from './announce.ts';
import { describeRow, getRow, openRow } from './rows.ts';
import { openTable, requireTable, type TeamTable } from './tables.ts';
import { fieldOf, readNewValues, readValues } from './values.ts';

type Values = Record<string, unknown>;

export async function createRow(tableId: string, given: Values, actor?: string): Promise<SentFact> {
  const table = requireTable(tableId);
  const values = readNewValues(table, given);
  // Rows are found by this shape, the table's key and then the row's own: `openRow` wants exactly
  // two keys, and `visibleRows` matches the beginning.
  const key = `${table.definition.key}:${randomUUID()}`;
  const sent = await enqueue(table.twin.id, {
    ...{ type: 'row.created', entityKey: key, payload: { values } },
    actorKind: kindOf(actor),
  });
  const id = teamId(table.twin.id, 'row', key);
  announce(tableId, { action: 'row_created', rowId: id, values: given, ...(actor && { actor }) });
  return { ...sent, id };
}

/** Changes some values; answers what is unusual about that. */
export async function updateRow(
  id: string,
  given: Values,
  actor = 'user',
): Promise<SentFact & { warnings: string[] }> {
  // Planned before anything is sent, because the announcement needs the values as they stood
  // before the change.
  const change = planUpdate(id, given, actor);
  const sent = await enqueue(change.twinId, change.fact);
  announceUpdate(change.before, given, actor);
  return { ...sent, warnings: change.warnings };
}

function planUpdate(id: string, given: Values, actor: string) {
  const { table, entity, row } = changeable(id);
  // The shown values serve as the stored ones, so a number the user sees stays as it is when it is
  // given back unchanged.
  const values = readValues(table, given, row.values);
  const fact: FactInput = {
    ...{ type: 'row.values_updated', entityKey: entity.key, payload: { values } },
    ...{ baseVersion: entity.version, actorKind: kindOf(actor) },
  };
  return { twinId: table.twin.id, fact, before: row, warnings: warningsOf(table, entity, values) };
}

const announceUpdate = (
  { id: rowId, table_id, values: previousValues }: TableRow,
  values: Values,
  actor: string,
) => announce(table_id, { action: 'row_updated', rowId, values, previousValues, actor });

export async function deleteRow(id: string, actor?: string): Promise<SentFact> {
  const { table, entity, row } = changeable(id);
  // The payload is empty, since the key and the version say all that a deletion needs.
  const sent = await enqueue(table.twin.id, {
    ...{ type: 'row.deleted', entityKey: entity.key, payload: {} },
    ...{ baseVersion: entity.version, actorKind: kindOf(actor) },
  });
  announce(row.table_id, { action: 'row_deleted', rowId: id, ...(actor && { actor }) });
  return sent;
}

/** Changes a row and makes the one that follows from it, in one fact. */
export async function transitionRow(
  id: string,
  { set = {}, spawn }: { set?: Values | null; spawn?: { tableId: string; values?: Values | null } | null },
  actor = 'user',
): Promise<SentFact & { spawnedId: string | null; warnings: string[] }> {
  const { table, entity, row } = changeable(id);
  const values = readValues(table, set ?? {}, row.values);
  // Both rows are read before the one fact is sent, so a spawned row that is refused leaves the
  // first unchanged too.
  const spawned = spawn ? planSpawn(table, id, spawn) : null;
  const sent = await enqueue(table.twin.id, {
    ...{ type: 'row.transitioned', entityKey: entity.key, payload: { set: values, spawn: spawned } },
    ...{ baseVersion: entity.version, actorKind: kindOf(actor) },
  });
  const change = { rowId: id, values: set ?? {}, previousValues: row.values, actor };
  announce(row.table_id, { action: 'row_transition', ...change });
  // The fact names the new row by two separate keys, and its id is built from the same two.
  const spawnedId = spawned && teamId(table.twin.id, 'row', spawned.tableKey, spawned.rowKey);
  return { ...sent, spawnedId, warnings: warningsOf(table, entity, values) };
}

function planSpawn(
  { twin, definition }: TeamTable,
  origin: string,
  spawn: { tableId: string; values?: Values | null },
) {
  const target = openTable(spawn.tableId);
  // One fact goes to one twin, so both tables must be in it. An id that opens no table is refused
  // here as well.
  if (target?.twin.id !== twin.id) throw new Refusal(400, 'target table not found in this team twin');
  // A copy, so that the link back isn't written into the caller's object.
  const given = { ...spawn.values };
  // The first relation that points to the origin's table becomes the link back; further ones stay
  // as they were given.
  const back = target.fields.find(
    ({ type, refTableKey }) => type === 'relation' && refTableKey === definition.key,
  );
  if (back) given[back.id] ??= origin;
  return { tableKey: target.definition.key, rowKey: randomUUID(), values: readNewValues(target, given) };
}

/** Gives several rows the same values; what isn't in the table is passed over. */
export async function updateRows(tableId: string, rowIds: unknown[], given: Values, actor = 'user') {
  const table = requireTable(tableId);
  // Names that fit no field drop out here, but `planUpdate` still refuses them.
  const fieldIds = Object.keys(given).flatMap(name => fieldOf(table, name)?.id ?? []);
  const changes: ReturnType<typeof planUpdate>[] = [];
  let refusal: unknown;
  let stopped = 0;
  // An id given twice counts once, or the row would get two facts based on the same version.
  for (const id of new Set(rowIds.map(String))) {
    const row = getRow(id);
    // Passes over rows that are gone as well as those of other tables.
    if (row?.table_id !== tableId) continue;
    // A colleague's value stands there, and the user has still to decide about it.
    if (fieldIds.some(fieldId => isFieldRefused(row, fieldId))) {
      stopped++;
      continue;
    }
    try {
      changes.push(planUpdate(id, given, actor));
    } catch (error) {
      // Stops at the first refusal but keeps it for later. If the third of five rows is refused,
      // the first two are still sent and announced, then the error is thrown, and the last two are
      // never tried.
      refusal = error;
      break;
    }
  }
  const facts = changes.map(({ fact }) => fact);
  // The answer doesn't name them, so nobody could settle one that is refused.
  const sent = await enqueueAll(table.twin.id, facts, { isSettled: true });
  // Confirmed values are announced as the previous ones here, where a single update announces the
  // shown ones.
  for (const { before } of changes) {
    announceUpdate({ ...before, values: before.confirmedValues! }, given, actor);
  }
  if (refusal) throw refusal;
  const count = (...states: SentFact['syncStatus'][]) =>
    sent.filter(({ syncStatus }) => states.includes(syncStatus)).length;
  // Rows passed over for a refused value count as conflicts. Answers of synced, accepted, pending
  // and conflict with one such row give 2 updated, 1 pending and 2 conflicts.
  return {
    updated: count('synced', 'accepted'),
    pending: count('pending'),
    conflicts: count('conflict') + stopped,
    ...(sent.some(({ isForbidden }) => isForbidden) && { isForbidden: true as const }),
  };
}

/** A row that the team knows. One that was refused, or is being deleted, takes no changes. */
function changeable(id: string): { table: TeamTable; entity: TwinRow; row: TableRow } {
  const found = openRow(id);
  if (!found) throw gone(`row not found: ${id}`);
  const { table, row } = found;
  // A refused creation has no entity, and a deletion that waits may still show its deleted one;
  // neither has a version to build on.
  if (!row.entity || row.entity.deleted) {
    throw new Refusal(400, 'row is deleted or has a conflict requiring resolution');
  }
  return { table, entity: row.entity, row: describeRow(table, row) };
}

function warningsOf({ fields }: TeamTable, { values }: TwinRow, changes: TwinValues): string[] {
  // Entities and changes are keyed by logical key, so the fields must carry that as their id to be
  // matched. The changes are laid over the team's values, not over refused ones.
  const byKey = fields.map(field => ({ ...field, id: field.logicalKey! }));
  return stateWarnings(byKey, values, { ...values, ...changes }, () => '跳过了主路径状态');
}

/**
 * `agent:7` gives `agent`; any other actor, or none, counts as the user.
 */
const kindOf = (actor?: string) => (actor?.startsWith('agent:') ? 'agent' : 'user');
