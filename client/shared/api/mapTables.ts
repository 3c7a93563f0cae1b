import type { TableMapping } from '../../../server/shared/records/map.ts';
import type {
  BusinessTable,
  SavedField,
  TableCounts,
  TableRow,
} from '../../../server/shared/records/tables.ts';
import type { SentFact } from '../../../server/shared/records/twinReplica.ts';
import { request, url } from './request.ts';

type Values = Record<string, unknown>;
/** What became of a change of a team's row. */
type Sent = Partial<Pick<SentFact, 'factId' | 'syncStatus' | 'error'>>;

export interface RowQuery {
  /** A null finds the rows without a value. */
  filters?: Values;
  q?: string;
  /** A field's id, `created_at` or `updated_at`, then a colon and `asc` or `desc`. */
  sort?: string;
  /** A select field: the rows come state by state. */
  group?: string;
  limit?: number;
  offset?: number;
}

/** Work on the rows of a team's table; this is kept with none of its nodes. */
interface TeamBatch extends TableMapping {
  capabilityKey: string;
  rowIds: string[];
}

/** The business tables and their rows. */
export const mapTablesApi = {
  /** Every table, when nothing is named. */
  getMapTables: ({ nodeId, businessId }: { nodeId?: string; businessId?: string } = {}) => {
    const query = new URLSearchParams({ ...(nodeId && { nodeId }), ...(businessId && { businessId }) });
    return request<{ tables: BusinessTable[] }>('GET', `/api/map/tables?${query}`);
  },
  getMapTable: (id: string) => request<{ table: BusinessTable }>('GET', url`/api/map/tables/${id}`),
  createMapTable: (table: { nodeId: string; name: string; fields: SavedField[] }) =>
    request<{ id: string; wiring: { errors: { error: string }[] } | null }>('POST', '/api/map/tables', table),
  updateMapTable: (id: string, change: { name: string; fields: SavedField[] }) =>
    request('PATCH', url`/api/map/tables/${id}`, change),
  deleteMapTable: (id: string) => request('DELETE', url`/api/map/tables/${id}`),
  /** Of the rows alone in which a text stands, if there is one. */
  getMapTableCounts: (id: string, q = '') =>
    request<TableCounts>('GET', url`/api/map/tables/${id}/aggregate?q=${q}`),

  /** How many rows have a value in a field. */
  getMapFieldUse: (id: string) => request<{ rows: number }>('GET', url`/api/map/fields/${id}/use`),

  getMapTableRows: (
    tableId: string,
    { filters = {}, q, sort, group, limit = 200, offset = 0 }: RowQuery = {},
  ) => {
    const query = new URLSearchParams({
      ...(Object.keys(filters).length > 0 && { filters: JSON.stringify(filters) }),
      ...(q && { q }),
      ...(sort && { sort }),
      ...(group && { group }),
      limit: String(limit),
      ...(offset > 0 && { offset: String(offset) }),
    });
    return request<{ rows: TableRow[] }>('GET', `${url`/api/map/tables/${tableId}/rows`}?${query}`);
  },
  /** What every row of a table is called, by its id, the oldest first. */
  getMapRowTitles: (tableId: string) =>
    request<{ titles: Record<string, string> }>('GET', url`/api/map/tables/${tableId}/titles`),
  /** Rows as the team has them, also deleted ones, and those that only this device has. */
  getSharedRowsById: (tableId: string, ids: string[]) =>
    request<{ rows: TableRow[] }>(
      'GET',
      `${url`/api/map/tables/${tableId}/rows`}?shared=1&ids=${ids.join(',')}`,
    ),
  /** Those of these rows that are there, 200 at most. */
  getMapTableRowsById: (tableId: string, ids: string[]) =>
    request<{ rows: TableRow[] }>('GET', `${url`/api/map/tables/${tableId}/rows`}?ids=${ids.join(',')}`),
  getMapRow: (id: string) => request<{ row: TableRow }>('GET', url`/api/map/rows/${id}`),
  createMapTableRow: (tableId: string, values: Values) =>
    request<{ id: string } & Sent>('POST', url`/api/map/tables/${tableId}/rows`, { values }),
  updateMapTableRow: (id: string, values: Values) =>
    request<{ warnings: string[] } & Sent>('PATCH', url`/api/map/rows/${id}`, { values }),
  deleteMapTableRow: (id: string) => request<Sent>('DELETE', url`/api/map/rows/${id}`),
  batchUpdateMapRows: (tableId: string, rowIds: string[], values: Values) =>
    request<{ updated: number; pending?: number; conflicts?: number; isForbidden?: true }>(
      'POST',
      url`/api/map/tables/${tableId}/rows/batch-update`,
      {
        rowIds,
        values,
      },
    ),

  /** The address of a file that a row names. */
  mapFileUrl: (path: string) => url`/api/map/files?path=${path}`,

  updateMapMountTableConfig: (mountId: string, mapping: TableMapping & { tableId: string }) =>
    request('PUT', url`/api/map/mounts/${mountId}/table-config`, mapping),
  runMapTableBatch: (
    tableId: string,
    batch: { mountId: string; rowIds: string[]; returnToAgentId?: string } | TeamBatch,
  ) => request<{ batchId: string; total: number }>('POST', url`/api/map/tables/${tableId}/run-batch`, batch),
};
