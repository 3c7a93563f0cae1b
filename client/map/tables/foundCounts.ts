import { type ShallowRef, watch } from 'vue';
import type { TableCounts } from '../../../server/shared/records/tables.ts';
import { api } from '../../shared/api/index.ts';
import { loaded } from '../loaded.ts';
import { useMapTablesStore } from '../store/mapTables.ts';
import { followTable } from './followTable.ts';

/** How many rows of the open table are in each state, of those that the search finds; null until that is known. */
export function useFoundCounts(tableId: () => string | null): Readonly<ShallowRef<TableCounts | null>> {
  const store = useMapTablesStore();
  const { content, load, loadSoon } = loaded(tableId, id => api.getMapTableCounts(id, store.query.q));
  watch(() => store.query.q, load);
  followTable(tableId, loadSoon);
  return content;
}
