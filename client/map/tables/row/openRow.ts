import { computed, ref, shallowRef, watch } from 'vue';
import type { FieldValue, TableField, TableRow } from '../../../../server/shared/records/tables.ts';
import { api, isMissing } from '../../../shared/api/index.ts';
import { loaded } from '../../loaded.ts';
import { followTable } from '../followTable.ts';
import { isRefused } from '../writeRow.ts';
import { changesOf, type Values } from './edits.ts';

interface OpenRow {
  row?: TableRow | null;
  fields: TableField[];
  tableId: string;
}

/** The row that is edited, or a new one: what others change in it shows, but for the fields that the user has touched. */
export function useOpenRow(open: OpenRow) {
  const stored = shallowRef<TableRow | null>(null);
  /** By field id. */
  const edits = ref<Values>({});
  const isGone = ref(false);
  /** What stood in the fields when the user began to write there. */
  let known: Values = {};

  watch(
    () => open.row,
    (row, before) => {
      stored.value = row ?? null;
      if (row && row.id === before?.id) return;
      edits.value = {};
      known = {};
      isGone.value = false;
    },
    { immediate: true, flush: 'sync' },
  );

  const latest = loaded(() => open.row?.id ?? null, readRow);
  watch(latest.content, answer => {
    if (answer?.row) stored.value = answer.row;
    else if (answer) isGone.value = true;
  });
  followTable(
    () => open.tableId,
    ({ rowId = open.row?.id }) => {
      if (rowId === open.row?.id) void latest.load();
    },
  );

  const shown = ({ id }: TableField): unknown =>
    id in edits.value ? edits.value[id] : stored.value?.values[id];

  /** What is as before again isn't touched. */
  function edit({ id }: TableField, value: FieldValue): void {
    const before = stored.value?.values[id] ?? '';
    if (!(id in edits.value)) known[id] = before;
    if (value === String(before)) delete edits.value[id];
    else edits.value[id] = value;
  }

  const changes = computed(() => changesOf(open.fields, edits.value, stored.value?.values ?? {}));
  /** What the user has written before and the team has refused: the form shows it, and saving it means it again. */
  const refused = computed(() => {
    const row = stored.value;
    // One that never came to be can't be changed.
    if (!row?.version || !isRefused(row)) return {};
    return changesOf(open.fields, row.values, row.confirmedValues ?? {});
  });
  /** All that is to be saved. It stays in the form whatever becomes of it. */
  function collect(): Values {
    const values = { ...refused.value, ...changes.value };
    edits.value = { ...refused.value, ...edits.value };
    return values;
  }
  /** Whether others have written something else there since. Whoever has heard of it may replace it. */
  async function isOvertaken(): Promise<boolean> {
    await latest.load();
    if (latest.failure.value) return false;
    const now = stored.value?.values ?? {};
    const isOther = (id: string) => JSON.stringify(known[id]) !== JSON.stringify(now[id] ?? '');
    const fields = Object.keys(changes.value).filter(id => id in known && isOther(id));
    known = {};
    return fields.length > 0;
  }
  const hasChanges = () => Object.keys(changes.value).length > 0;

  return {
    stored,
    isGone,
    failure: latest.failure,
    shown,
    edit,
    changes,
    refused,
    collect,
    isOvertaken,
    hasChanges,
  };
}

async function readRow(id: string): Promise<{ row: TableRow | null }> {
  try {
    return await api.getMapRow(id);
  } catch (error) {
    if (isMissing(error)) return { row: null };
    throw error;
  }
}
