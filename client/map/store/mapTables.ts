import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import type { BusinessTable } from '../../../server/shared/records/tables.ts';
import type { RowLink } from '../../../server/shared/rules/tables/rowLink.ts';
import { isTeamId, readTeamId } from '../../../server/shared/rules/tables/teamId.ts';
import { api, isMissing } from '../../shared/api/index.ts';
import { translate } from '../../shared/i18n.ts';
import { liveConnection } from '../../shared/live/liveConnection.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { paced } from '../../shared/live/paced.ts';
import { useToast } from '../../shared/toast.ts';
import { type AnyTableChange, onAnyTable } from '../anyTable.ts';
import { isMapShown, loaded } from '../loaded.ts';
import { openRows } from './openRows.ts';
import { ROW_PAGE_SIZE } from './rowList.ts';

const PAUSE_MS = 300;

/** The business tables of the node in hand, and at most one open table with the rows that are loaded of it. */
export const useMapTablesStore = defineStore('mapTables', () => {
  const { toast } = useToast();
  const currentNodeId = ref<string | null>(null);
  const nodeTables = loaded(
    () => currentNodeId.value,
    async nodeId => (await api.getMapTables({ nodeId })).tables,
  );
  const tables = computed(() => nodeTables.content.value ?? []);

  const currentTable = shallowRef<BusinessTable | null>(null);
  const openingId = ref<string | null>(null);
  const pendingRowId = ref<string | null>(null);
  const { main, follow, refreshTitles, ...rowsOfTable } = openRows(currentTable);
  /** Counts the openings and closings: answers to earlier questions don't matter any more. */
  let opened = 0;
  /** Counts the questions about the open table itself. */
  let asked = 0;
  /** The open table has changed while it was just being read, or hidden. */
  let isMissed = false;

  async function fetchTables(nodeId: string): Promise<void> {
    if (nodeId === currentNodeId.value) await nodeTables.load();
    else currentNodeId.value = nodeId;
  }

  /** Answers whether the table is open now. The one before it is shown until then. */
  async function openTable(id: string): Promise<boolean> {
    const own = ++opened;
    openingId.value = id;
    isMissed = false;
    try {
      const [{ table }, { rows }] = await Promise.all([
        api.getMapTable(id),
        api.getMapTableRows(id, { limit: ROW_PAGE_SIZE }),
      ]);
      if (own !== opened) return false;
      openingId.value = null;
      currentTable.value = table;
      rowsOfTable.start(rows);
      void fetchTables(table.node_id);
      if (isMissed) refreshSoon();
      return true;
    } catch (error) {
      if (own !== opened) return false;
      closeTable();
      toast.error((error as Error).message || translate('table.loadFailed'));
      return false;
    }
  }

  /** Opens a row in its table; whoever shows the table takes and empties `pendingRowId`. */
  async function openRow({ tableId, rowId }: RowLink): Promise<boolean> {
    const isOpen = await openTable(tableId);
    if (isOpen) pendingRowId.value = rowId;
    return isOpen;
  }

  function closeTable(): void {
    opened++;
    openingId.value = null;
    currentTable.value = null;
    rowsOfTable.start([]);
  }

  async function readTable(): Promise<void> {
    // The table that is being opened takes the place of this one, maybe before the answer comes.
    if (openingId.value) {
      isMissed = true;
      return;
    }
    const own = opened;
    const question = ++asked;
    const id = currentTable.value?.id;
    if (!id) return;
    try {
      const { table } = await api.getMapTable(id);
      if (own === opened && question === asked) currentTable.value = table;
    } catch (error) {
      if (own !== opened) return;
      if (isMissing(error)) {
        closeTable();
        // It isn't an error of the row that may be open, which would take it back.
        toast.warn(translate('table.gone'));
      } else console.error('[MapTables] Failed to refresh current table:', error);
    }
  }

  /** Reads anew what is shown of the open table; the user stays where they are. */
  async function refreshCurrent(): Promise<void> {
    isMissed = false;
    await readTable();
    if (currentTable.value) await rowsOfTable.reload();
  }

  const countSoon = paced(readTable, PAUSE_MS);
  const refreshSoon = paced(refreshCurrent, PAUSE_MS);

  function onTableUpdated({ tableId, nodeId, rowId, action }: AnyTableChange): void {
    const isCounted = !/^row_(updated|values_updated|transition)/.test(action);
    if (isCounted && (!nodeId || nodeId === currentNodeId.value)) nodeTables.loadSoon();
    if (tableId) refreshTitles(tableId);
    if (tableId === openingId.value) isMissed = true;
    const isMore = mayAddRow(tableId, action);
    if (tableId !== currentTable.value?.id && !isMore) return;
    if (!isMapShown.value) isMissed = true;
    else if (!rowId || isMore) refreshSoon();
    else {
      if (isCounted) countSoon();
      // A team's row stays until the team knows that it is gone.
      follow(rowId, action === 'row_deleted' && !isTeamId('row', rowId));
    }
  }

  /** Where a team's row moves on, another may begin, in any table of the business. */
  function mayAddRow(tableId: string | null, action: string): boolean {
    const twinId = currentTable.value?.teamTwinId;
    const isMove = twinId && action.startsWith('row_transition');
    return Boolean(isMove && readTeamId('table', tableId)?.twinId === twinId);
  }

  watch(isMapShown, isShown => {
    if (isShown && isMissed) refreshSoon();
  });

  const connection = liveConnection(() =>
    sseBus.follow(onAnyTable(onTableUpdated), { onReconnected: refreshSoon }),
  );

  return {
    tables,
    nodeTables,
    currentNodeId,
    fetchTables,

    currentTable,
    loading: computed(() => openingId.value !== null),
    openTable,
    openRow,
    pendingRowId,
    closeTable,
    refreshCurrent,

    rows: main.rows,
    rowsLoading: main.isLoading,
    rowsFailure: main.failure,
    hasMore: main.hasMore,
    fetchRows: ({ append = false } = {}) => (append ? main.loadMore() : main.load()),
    ...rowsOfTable,

    ...connection,
  };
});
