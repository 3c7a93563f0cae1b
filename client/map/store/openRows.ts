import { onScopeDispose, type Ref, ref } from 'vue';
import type { BusinessTable, RowValues, TableRow } from '../../../server/shared/records/tables.ts';
import { api } from '../../shared/api/index.ts';
import { translate } from '../../shared/i18n.ts';
import { paced } from '../../shared/live/paced.ts';
import { useToast } from '../../shared/toast.ts';
import { inParts } from '../inParts.ts';
import { holdsText } from './holdsText.ts';
import { linkTitles } from './linkTitles.ts';
import { ROW_PAGE_SIZE, type RowList, rowList } from './rowList.ts';

/** Agents change many rows in a moment; the page reads them together. */
const PAUSE_MS = 200;
/** Larger tables aren't loaded as a whole only to show where a row stands. */
const MAX_WHOLE = 20_000;
const UNREAD = '…';
const TIMES = ['created_at', 'updated_at'];

const noQuery = () => ({ filters: {} as RowValues, q: '', sort: '', group: '' });

/** The rows of the open table: what is loaded of them, what the user has chosen, and what becomes of them. */
export function openRows(table: Readonly<Ref<BusinessTable | null>>) {
  const { toast } = useToast();
  const query = ref(noQuery());
  /** In the order in which the user has chosen them. */
  const selection = ref<string[]>([]);
  /** The row that is to be seen, such as one that the user has just made. */
  const shownRowId = ref<string | null>(null);
  const { titlesOf, refresh: refreshTitles } = linkTitles();
  const main = makeList();
  const lists = new Set([main]);
  /** Rows that somebody has changed. */
  const changed = new Set<string>();
  /** Counts the tables that were opened: answers about earlier ones don't matter any more. */
  let opened = 0;
  /** Counts the questions about rows, and what is told of them: an answer may be older than what came after its question. */
  let questions = 0;
  /** Which question all rows were read anew with, */
  let reloaded = 0;
  /** and which one says how a row is now, by its id. */
  const told = new Map<string, number>();
  const isOvertaken = (question: number, id: string) => question < Math.max(reloaded, told.get(id) ?? 0);

  /** Begins with the first page of another table. */
  function start(page: TableRow[]): void {
    opened++;
    changed.clear();
    told.clear();
    query.value = noQuery();
    selection.value = [];
    shownRowId.value = null;
    main.start(page);
  }

  function makeList(own: RowValues = {}) {
    const filters = () => ({ ...query.value.filters, ...own });
    return rowList({
      filters,
      isFound,
      readById,
      async read(page) {
        const { q, sort, group } = query.value;
        // The field may be gone, and what shows these rows goes with it.
        if (!Object.keys(own).every(id => table.value?.fields.some(field => field.id === id))) return [];
        const request = { filters: filters(), q, sort, group, ...page };
        return (await api.getMapTableRows(table.value?.id ?? '', request)).rows;
      },
    });
  }

  function isFound(row: TableRow): boolean {
    const { q } = query.value;
    return !q || holdsText(row, q, table.value?.fields ?? [], relationLabel);
  }

  /** In parts, as an address can't name thousands. */
  async function readById(ids: string[]): Promise<TableRow[]> {
    const id = table.value?.id ?? '';
    const parts = inParts(ids, ROW_PAGE_SIZE);
    const answers = await Promise.all(parts.map(part => api.getMapTableRowsById(id, part)));
    return answers.flatMap(({ rows }) => rows);
  }

  async function setQuery(change: Partial<ReturnType<typeof noQuery>>): Promise<void> {
    query.value = { ...query.value, ...change };
    await Promise.all([...lists].map(list => list.load()));
    if (change.q) await deselectHidden();
  }

  /** Nobody means rows any more that a search has taken out of sight; some that it finds may not be loaded yet. */
  async function deselectHidden(): Promise<void> {
    const loaded = new Set(main.rows.value.map(({ id }) => id));
    const others = selection.value.filter(id => !loaded.has(id));
    const found = main.hasMore.value ? (await readById(others).catch(() => [])).filter(isFound) : [];
    deselect(others.filter(id => !found.some(row => row.id === id)));
  }

  function deselect(ids: string[]): void {
    const gone = new Set(ids);
    if (selection.value.some(id => gone.has(id))) {
      selection.value = selection.value.filter(id => !gone.has(id));
    }
  }

  /** Adds all rows to the selection that the search finds, loaded or not. When it can't have them all, it says so. */
  async function selectAll(): Promise<void> {
    const own = opened;
    const { q } = query.value;
    const found = async () => (await api.getMapTableCounts(table.value?.id ?? '', q)).total;
    const total = main.hasMore.value ? await found().catch(() => null) : null;
    if (total !== null && total <= MAX_WHOLE) await main.reload(total);
    if (own !== opened || q !== query.value.q) return;
    const ids = main.rows.value.map(({ id }) => id);
    selection.value = [...new Set([...selection.value, ...ids])];
    if (main.hasMore.value) {
      toast.warn(translate('table.selectedSome', { n: ids.length, total: total ?? '?' }));
    }
  }

  /**
   * Other rows than those that the grid has loaded, such as all in one state: for a component that shows them as long as it
   * lives, under the search and in the order of the whole screen.
   */
  function rowsWith(filters: RowValues): RowList {
    const list = makeList(filters);
    lists.add(list);
    onScopeDispose(() => lists.delete(list));
    void list.load();
    return list;
  }

  /** What the row is called that a relation field names; empty when it is gone. */
  function relationLabel(fieldId: string, rowId: string): string {
    const target = table.value?.fields.find(({ id }) => id === fieldId)?.ref_table_id;
    if (!target || !rowId) return '';
    const titles = titlesOf(target);
    return titles ? (titles[rowId] ?? '') : UNREAD;
  }

  /** Shows rows as they are now, also those in `joining` whose place isn't loaded. What wasn't found is gone. */
  function takeRows(ids: string[], found: TableRow[], joining?: ReadonlySet<string>): void {
    const rows = new Map(found.map(row => [row.id, row]));
    const changes = new Map(ids.map(id => [id, rows.get(id) ?? null]));
    for (const list of lists) list.take(changes, joining);
    deselect(ids.filter(id => !rows.has(id)));
  }

  /** Shows a row as the user has just changed it, before the backend has answered. */
  const putRow = (row: TableRow) => takeRows([row.id], [row], new Set([row.id]));

  /** Brings a row into view that the user has made or saved, in its place among the others. */
  async function showRow(id: string): Promise<void> {
    const own = opened;
    const count = table.value?.row_count ?? 0;
    const isLoaded = !main.hasMore.value || main.rows.value.some(row => row.id === id);
    if (!isLoaded && count <= MAX_WHOLE) await main.reload(count);
    const question = ++questions;
    // When the backend is back, all is read anew.
    const found = await readById([id]).catch(() => null);
    if (!found || own !== opened) return;
    if (isOvertaken(question, id)) return showRow(id);
    told.set(id, question);
    takeRows([id], found, new Set([id]));
    shownRowId.value = id;
  }

  const readChanged = paced(async () => {
    const own = opened;
    const question = ++questions;
    const some = [...changed];
    changed.clear();
    const found = await readById(some).catch(error => {
      // They are read with the next, or when the backend is back.
      for (const id of some) if (own === opened) changed.add(id);
      throw error;
    });
    if (own !== opened) return;
    const { current = [], outdated = [] } = Object.groupBy(some, id =>
      isOvertaken(question, id) ? 'outdated' : 'current',
    );
    for (const id of current) told.set(id, question);
    takeRows(current, found);
    readRows(outdated);
  }, PAUSE_MS);

  /** After the user has changed some rows; the live events may be away. */
  function readRows(ids: string[]): void {
    for (const id of ids) changed.add(id);
    if (ids.length > 0) readChanged();
  }

  /** Somebody has made or changed a row, or deleted it. */
  function follow(id: string, isDeleted: boolean): void {
    if (isDeleted) {
      told.set(id, ++questions);
      takeRows([id], []);
    } else if ([...lists].some(list => list.follows(id))) readRows([id]);
  }

  /** Reads anew all that is loaded, and asks for what was chosen but isn't. */
  async function reload(): Promise<void> {
    reloaded = ++questions;
    refreshTitles();
    const [key = ''] = query.value.sort.split(':');
    const isSortable = TIMES.includes(key) || table.value?.fields.some(({ id }) => id === key);
    if (!isSortable) query.value = { ...query.value, sort: '' };
    await Promise.all([...lists].map(list => list.reload()));
    const seen = new Set(main.rows.value.map(({ id }) => id));
    readRows(selection.value.filter(id => !seen.has(id)));
  }

  return {
    main,
    query,
    selection,
    shownRowId,
    deselect,
    selectAll,
    start,
    setQuery,
    rowsWith,
    titlesOf,
    relationLabel,
    refreshTitles,
    putRow,
    showRow,
    readRows,
    follow,
    reload,
  };
}
