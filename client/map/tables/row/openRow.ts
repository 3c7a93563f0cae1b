import { computed, ref, shallowRef, watch } from 'vue';
import type { FieldValue, TableField, TableRow } from '../../../../server/shared/records/tables.ts';
import { isRefused } from '../../../../server/shared/rules/tables/refusedValues.ts';
import { api, isMissing } from '../../../shared/api/index.ts';
import { loaded } from '../../loaded.ts';
import { followTable } from '../followTable.ts';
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
  /** What others have in the fields that the user writes, as far as the user has heard. */
  let known: Values = {};
  /** What the form has warned of, by field id. */
  const warnedOf = ref<Values>({});

  watch(
    () => open.row,
    (row, before) => {
      stored.value = row ?? null;
      if (row && row.id === before?.id) return;
      edits.value = {};
      known = {};
      warnedOf.value = {};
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
    if (!(id in edits.value)) known[id] = valueOfOthers(id);
    if (value === String(before)) delete edits.value[id];
    else edits.value[id] = value;
  }

  /** Without what the team has refused of this user. */
  function valueOfOthers(id: string): unknown {
    const row = stored.value;
    return (row && isRefused(row) ? row.confirmedValues : row?.values)?.[id] ?? '';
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
  watch(
    refused,
    fields => {
      for (const id of Object.keys(fields)) known[id] ??= valueOfOthers(id);
    },
    { immediate: true },
  );
  /** Whether others have written something there that the user hasn't heard of. From now on they have, and may replace it. */
  async function isOvertaken(): Promise<boolean> {
    await latest.load();
    if (latest.failure.value) return false;
    const isNews = (id: string) => JSON.stringify(known[id]) !== JSON.stringify(valueOfOthers(id));
    const news = Object.keys({ ...refused.value, ...changes.value }).filter(id => id in known && isNews(id));
    for (const id of news) known[id] = valueOfOthers(id);
    warnedOf.value = { ...warnedOf.value, ...Object.fromEntries(news.map(id => [id, known[id]])) };
    return news.length > 0;
  }
  /** What others have written where the user has another value. */
  const valuesOfOthers = computed(() => {
    const late = (stored.value?.lateFields ?? []).map(id => [id, valueOfOthers(id)]);
    const written: Values = { ...warnedOf.value, ...Object.fromEntries(late) };
    return open.fields.flatMap(field => (field.id in written ? { field, value: written[field.id] } : []));
  });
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
    valuesOfOthers,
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
