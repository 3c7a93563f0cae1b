import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import type { RowLink } from '../../../server/shared/rules/tables/rowLink.ts';
import { useMapStore } from './map.ts';
import { useMapTablesStore } from './mapTables.ts';

/** What is open beside a business or over it: one of its nodes, the hand-off between two of them, or a table. */
export const useMapPanelStore = defineStore('mapPanel', () => {
  const map = useMapStore();
  const tables = useMapTablesStore();
  const isOpen = ref(false);
  const chosenId = ref<string | null>(null);
  const handOffIds = ref<{ from: string; to: string } | null>(null);
  /** The node that the open table is looked at from. */
  const tableNodeId = ref<string | null>(null);

  /** The selected node and where it stands; nothing when it is gone. */
  const selected = computed(() => map.places.get(chosenId.value ?? ''));
  const selectedNodeId = computed(() => selected.value?.node.id);
  const handOff = computed(() => {
    const from = map.places.get(handOffIds.value?.from ?? '')?.node;
    const to = map.places.get(handOffIds.value?.to ?? '')?.node;
    return from && to && { from: { id: from.id, name: from.name }, to: { id: to.id, name: to.name } };
  });

  /** Null leads back to the overview of all businesses. */
  function openBusiness(id: string | null): void {
    close();
    map.currentBusinessId = id;
  }

  function openNode(id: string): void {
    handOffIds.value = null;
    chosenId.value = id;
    isOpen.value = true;
  }

  function openHandOff(ids: { from: string; to: string }): void {
    if (!map.places.has(ids.from) || !map.places.has(ids.to)) return;
    chosenId.value = null;
    handOffIds.value = ids;
    isOpen.value = true;
  }

  /** The team has closed its business: what the user was writing in a row of it stays readable. */
  function loseBusiness(): void {
    isOpen.value = false;
    map.currentBusinessId = null;
  }

  /** Also closes the open table. */
  function close(): void {
    isOpen.value = false;
    chosenId.value = null;
    handOffIds.value = null;
    closeTable();
  }

  async function openTable(tableId: string, nodeId: string | null = null): Promise<void> {
    close();
    tableNodeId.value = nodeId;
    await tables.openTable(tableId);
  }

  /** Shows a row in its table, over the business that this belongs to. */
  async function openRow(link: RowLink): Promise<void> {
    close();
    if (!(await tables.openRow(link))) return;
    const business = map.businessOf(tables.currentTable);
    if (business) map.currentBusinessId = business.id;
  }

  function closeTable(): void {
    tableNodeId.value = null;
    tables.closeTable();
  }

  /** Selects a node of the open table, which stays open. */
  function jumpToNode(id: string): void {
    const isKnown = map.places.has(id);
    tableNodeId.value = isKnown ? id : null;
    if (isKnown) chosenId.value = id;
  }

  return {
    isOpen,
    selectedNodeId,
    tableNodeId,
    selected,
    handOff,
    openBusiness,
    loseBusiness,
    openNode,
    openHandOff,
    close,
    openTable,
    openRow,
    closeTable,
    jumpToNode,
  };
});
