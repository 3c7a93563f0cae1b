import * as ownRows from '../../../models/mapTables/rows.ts';
import * as ownTables from '../../../models/mapTables/tables.ts';
import type { BusinessTable, TableCounts, TableRow } from '../../../shared/records/tables.ts';
import type { SentFact } from '../../../shared/records/twinReplica.ts';
import { isTeamId } from '../../../shared/rules/tables/teamId.ts';
import * as own from '../tables/index.ts';
import * as team from './team/index.ts';

// The one door to tables and their rows: the user's own ones are in the database, those of the team in this device's
// copies of shared businesses. What is written for the team answers whether the company has it already.

export { findInState } from './states.ts';

type Values = Record<string, unknown>;

/** Absent for the user's own rows. */
type Sent = Partial<Omit<SentFact, 'id'>>;

const isTeamTable = (id: string) => isTeamId('table', id);
const isTeamRow = (id: string) => isTeamId('row', id);

/** Those that were made at a node, or all of a business, or simply all, the user's own first. */
export function listTables(nodeId?: string | null, businessId?: string | null): BusinessTable[] {
  const isOwn = (nodeId && !isTeamId('node', nodeId)) || (businessId && !isTeamId('business', businessId));
  if (isOwn) return ownTables.listTables(nodeId, businessId);
  const shared = team.listTables({ nodeId, businessId });
  return nodeId || businessId ? shared : [...ownTables.listTables(), ...shared];
}

export const getTable = (id: string): BusinessTable | null =>
  isTeamTable(id) ? team.getTable(id) : ownTables.getTable(id);

export const getRow = (id: string): TableRow | null => (isTeamRow(id) ? team.getRow(id) : ownRows.getRow(id));

export const listRows = (tableId: string, request?: Parameters<typeof own.listRows>[1]): TableRow[] =>
  (isTeamTable(tableId) ? team : own).listRows(tableId, request);

export const readRows = (tableId: string, ids: string[]): TableRow[] =>
  (isTeamTable(tableId) ? team : own).readRows(tableId, ids);

/** Rows of the team as that has them, also those that it has deleted. */
export const readSharedRows = team.readSharedRows;

export const listTitles = (tableId: string): Record<string, string> =>
  (isTeamTable(tableId) ? team : own).listTitles(tableId);

export const aggregate = (tableId: string, text?: string): TableCounts =>
  (isTeamTable(tableId) ? team : own).aggregate(tableId, text);

export async function createRow(
  tableId: string,
  values: Values,
  actor?: string,
): Promise<{ id: string } & Sent> {
  if (isTeamTable(tableId)) return team.createRow(tableId, values, actor);
  return { id: own.createRow(tableId, values, actor) };
}

export async function updateRow(
  id: string,
  values: Values,
  actor?: string,
): Promise<{ warnings: string[] } & Sent> {
  return (isTeamRow(id) ? team : own).updateRow(id, values, actor);
}

export async function deleteRow(id: string, actor?: string): Promise<Sent> {
  if (isTeamRow(id)) return team.deleteRow(id, actor);
  own.deleteRow(id, actor);
  return {};
}

export async function transitionRow(
  id: string,
  move: Parameters<typeof own.transitionRow>[1],
  actor?: string,
): Promise<{ spawnedId: string | null; warnings: string[] } & Sent> {
  return (isTeamRow(id) ? team : own).transitionRow(id, move, actor);
}

export async function updateRows(
  tableId: string,
  rowIds: unknown[],
  values: Values,
  actor?: string,
): Promise<{ updated: number; pending?: number; conflicts?: number; isForbidden?: true }> {
  if (isTeamTable(tableId)) return team.updateRows(tableId, rowIds, values, actor);
  return { updated: own.updateRows(tableId, rowIds, values, actor) };
}
