import { computed, type Ref, ref, shallowRef } from 'vue';
import type { RowValues, TableRow } from '../../../server/shared/records/tables.ts';
import { translate } from '../../shared/i18n.ts';
import { useToast } from '../../shared/toast.ts';

export const ROW_PAGE_SIZE = 200;
/** As many rows as the backend gives at once. */
const MAX_ROWS = 500;

/** Rows of a table that are read page by page, and change in place. */
export interface RowList {
  rows: Readonly<Ref<TableRow[]>>;
  hasMore: Readonly<Ref<boolean>>;
  isLoading: Readonly<Ref<boolean>>;
  /** Why the last read failed; without rows, nobody knows then whether there are any. */
  failure: Readonly<Ref<string>>;
  /** Reads the first page; what is shown stays until the answer is there. */
  load: () => Promise<void>;
  loadMore: () => Promise<void>;
}

/** How some rows are now; null for one that is gone. */
export type RowChanges = ReadonlyMap<string, TableRow | null>;

export interface KeptRowList extends RowList {
  /** Begins with a first page that somebody has read. */
  start: (page: TableRow[]) => void;
  /** Reads anew all that is loaded, and at least so many rows. */
  reload: (least?: number) => Promise<void>;
  /** Rows that `joining` names are shown in any case, even if their place isn't loaded. */
  take: (changes: RowChanges, joining?: ReadonlySet<string>) => void;
  /** Whether it wants to know what has become of a row. */
  follows: (id: string) => boolean;
}

interface Source {
  read: (page: { limit: number; offset: number }) => Promise<TableRow[]>;
  readById: (ids: string[]) => Promise<TableRow[]>;
  /** What all its rows hold, by field id. */
  filters: () => RowValues;
  /** Whether the user's search finds a row. */
  isFound: (row: TableRow) => boolean;
}

/**
 * Each page begins with the last row of the one before it. Otherwise a row has gone in between, maybe unheard as yet, and has
 * drawn another one over the border, unseen.
 */
const joins = ([first]: TableRow[], before: TableRow[]) => first?.id === before.at(-1)?.id;

export function rowList({ read, readById, filters, isFound }: Source): KeptRowList {
  const { toast } = useToast();
  const rows = shallowRef<TableRow[]>([]);
  const hasMore = ref(false);
  const failure = ref('');
  const running = ref(0);
  let asked = 0;
  /** Ends with the answer to the last question. */
  let latest = Promise.resolve();
  /** Something else is to be shown than what is. */
  let isOutdated = false;
  /** How many rows the reads under way are to bring at least: a later one takes the place of those before it. */
  let wanted = 0;
  /** Rows that stand first because their place isn't loaded. */
  const early = new Set<string>();
  /** What was heard while an answer was under way that may be older. */
  const heard = new Map<string, TableRow | null>();
  const heardJoining = new Set<string>();

  /** How many rows were read, in the order of the backend. */
  const countRead = () => rows.value.length - early.size;

  const fits = ({ values }: TableRow) =>
    Object.entries(filters()).every(([id, value]) => (values[id] ?? null) === value);

  /** An answer counts only while nobody has asked for something else. Otherwise it ends with the answer to that. */
  function ask<Answer>(get: () => Promise<Answer>, use: (answer: Answer) => void): Promise<void> {
    latest = takeAnswer(++asked, get, use);
    return latest;
  }

  async function takeAnswer<Answer>(
    own: number,
    get: () => Promise<Answer>,
    use: (answer: Answer) => void,
  ): Promise<void> {
    running.value++;
    try {
      const answer = await get();
      if (own !== asked) return latest;
      failure.value = '';
      use(answer);
      if (heard.size > 0) take(new Map(heard), new Set(heardJoining));
    } catch (error) {
      if (own !== asked) return latest;
      failure.value = (error as Error).message || translate('table.loadFailed');
      toast.error(failure.value);
    } finally {
      if (--running.value === 0) {
        heard.clear();
        heardJoining.clear();
      }
    }
  }

  function start(page: TableRow[]): void {
    asked++;
    latest = Promise.resolve();
    isOutdated = false;
    early.clear();
    rows.value = page;
    wanted = 0;
    hasMore.value = page.length >= ROW_PAGE_SIZE;
  }

  function load(): Promise<void> {
    isOutdated = true;
    return ask(() => read({ limit: ROW_PAGE_SIZE, offset: 0 }), start);
  }

  async function loadMore(): Promise<void> {
    if (running.value > 0) return;
    if (isOutdated) return load();
    const before = rows.value;
    const offset = Math.max(0, countRead() - 1);
    const limit = ROW_PAGE_SIZE + 1;
    let isTorn = false;
    await ask(
      () => read({ limit, offset }),
      page => {
        const known = new Set(rows.value.map(({ id }) => id));
        rows.value = [...rows.value, ...page.filter(({ id }) => !known.has(id))];
        for (const { id } of page) early.delete(id);
        hasMore.value = page.length === limit;
        // At the end it shows whether others have come in between those that were read already.
        const isComplete = hasMore.value || countRead() >= offset + page.length;
        isTorn = !isComplete || (offset > 0 && !joins(page, before));
      },
    );
    if (isTorn) await reload();
  }

  async function reload(atLeast = 0): Promise<void> {
    if (isOutdated) return load();
    const least = Math.max(wanted, atLeast);
    wanted = least;
    const whole = (Math.floor(Math.max(countRead(), least) / ROW_PAGE_SIZE) + 1) * ROW_PAGE_SIZE;
    const count = hasMore.value && !least ? Math.max(ROW_PAGE_SIZE, countRead()) : whole;
    const step = MAX_ROWS - 1;
    const parts = Array.from({ length: Math.ceil((count - 1) / step) }, (_, at) => ({
      offset: at * step,
      limit: Math.min(MAX_ROWS, count - at * step),
    }));
    let first: TableRow[] = [];
    let isTorn = false;
    await ask(
      async () => {
        const ids = rows.value.flatMap(({ id }) => (early.has(id) ? id : []));
        first = ids.length > 0 ? await readById(ids) : [];
        return Promise.all(parts.map(read));
      },
      pages => {
        const all = new Map(pages.flat().map(row => [row.id, row]));
        first = first.filter(({ id }) => !all.has(id));
        start([...first, ...all.values()]);
        for (const { id } of first) early.add(id);
        hasMore.value = pages.at(-1)?.length === parts.at(-1)?.limit;
        isTorn = pages.some((page, at) => {
          const before = pages[at - 1];
          return before?.length === MAX_ROWS && !joins(page, before);
        });
      },
    );
    if (isTorn) await reload(least);
  }

  function take(changes: RowChanges, joining: ReadonlySet<string> = new Set()): void {
    if (running.value > 0) {
      for (const [id, row] of changes) heard.set(id, row);
      for (const id of joining) heardJoining.add(id);
    }
    const others = new Map(changes);
    const kept = rows.value.flatMap(row => {
      const now = changes.get(row.id);
      if (now === undefined) return row;
      others.delete(row.id);
      if (now && fits(now)) return now;
      early.delete(row.id);
      return [];
    });
    const joined = [...others.values()].filter(
      row => row !== null && fits(row) && (joining.has(row.id) || (!hasMore.value && isFound(row))),
    ) as TableRow[];
    if (hasMore.value) {
      for (const { id } of joined) early.add(id);
      rows.value = [...joined, ...kept];
    } else {
      rows.value = [...kept, ...joined];
    }
  }

  return {
    rows,
    hasMore,
    isLoading: computed(() => running.value > 0),
    failure,
    load,
    loadMore,
    start(page) {
      // That is about rows of the table before.
      heard.clear();
      heardJoining.clear();
      start(page);
    },
    reload,
    take,
    follows: id => !hasMore.value || running.value > 0 || rows.value.some(row => row.id === id),
  };
}
