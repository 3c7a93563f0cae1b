import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { BusinessTable, TableRow } from '../../../server/shared/records/tables.ts';
import { api } from '../../shared/api/index.ts';
import { translate } from '../../shared/i18n.ts';
import { sseBus } from '../../shared/liveEvents.ts';
import { useToast } from '../../shared/toast.ts';
import { loaded } from '../loaded.ts';

const ROW_PAGE_SIZE = 200;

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
  const rows = shallowRef<TableRow[]>([]);
  let opened = 0;

  async function fetchTables(nodeId: string): Promise<void> {
    if (nodeId === currentNodeId.value) await nodeTables.load();
    else currentNodeId.value = nodeId;
  }

  /** Answers whether the table is open now. */
  async function openTable(id: string): Promise<boolean> {
    closeTable();
    const own = opened;
    try {
      const [{ table }, page] = await Promise.all([
        api.getMapTable(id),
        api.getMapTableRows(id, { limit: ROW_PAGE_SIZE }),
      ]);
      if (own !== opened) return false;
      currentTable.value = table;
      rows.value = page.rows;
      void fetchTables(table.node_id);
      return true;
    } catch (error) {
      if (own === opened) toast.error((error as Error).message || translate('table.loadFailed'));
      return false;
    }
  }

  function closeTable(): void {
    opened++;
    currentTable.value = null;
    rows.value = [];
  }

  let release = () => {};

  function connectSSE(): void {
    release();
    release = sseBus.follow({ table_updated: () => void nodeTables.load() });
  }

  const cleanupSSE = () => release();

  return {
    tables,
    nodeTables,
    currentNodeId,
    currentTable,
    rows,
    fetchTables,
    openTable,
    closeTable,
    connectSSE,
    cleanupSSE,
  };
});
