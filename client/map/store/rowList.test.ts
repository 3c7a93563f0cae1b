// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { RowValues, TableRow } from '../../../server/shared/records/tables.ts';
import { rowList } from './rowList.ts';

/**
 * Only `id` and `values` are filled, as the list reads nothing else of a row.
 */
const makeRow = (id: string, state = 'new') => ({ id, values: { state } }) as unknown as TableRow;

/** A table at the backend, and the list of its rows in one state or in all. */
function makeList(count: number, state?: string) {
  let table = Array.from({ length: count }, (_, i) => makeRow(`row ${i}`, state));
  const isListed = (row: TableRow) => !state || row.values.state === state;
  const list = rowList({
    read: async ({ limit, offset }) => {
      // The page is cut when `read` is called, not when its answer arrives, so a later change to
      // `table` leaves that answer out of date.
      return table.filter(isListed).slice(offset, offset + limit);
    },
    readById: async ids => table.filter(({ id }) => ids.includes(id)),
    filters: (): RowValues => (state ? { state } : {}),
    isFound: () => true,
  });
  const change = (id: string, row: TableRow | null, joining?: Set<string>) => {
    const others = table.filter(each => each.id !== id);
    const isNew = others.length === table.length;
    // A row that `go` has already removed isn't there to drop: null then leaves the table as it
    // is, and only the list hears of it.
    table = isNew && row ? [...table, row] : table.flatMap(each => (each.id === id ? (row ?? []) : each));
    list.take(new Map([[id, row]]), joining);
  };
  /** The order may want a new row before all others; nobody hears of it while the end isn't loaded. */
  const comeFirst = (id: string) => {
    table = [makeRow(id, state), ...table];
  };
  /** Nobody hears of it as yet. */
  const go = (id: string) => {
    table = table.filter(row => row.id !== id);
  };
  const ids = () => list.rows.value.map(({ id }) => id);
  return { list, change, comeFirst, go, ids, all: () => table.filter(isListed).map(({ id }) => id) };
}

test('changes keep the loaded rows in place, and no later page leaves out a row', async () => {
  const { list, change, ids, all } = makeList(450, 'new');
  await list.load();
  await list.loadMore();
  change('row 7', makeRow('row 7', 'done'));
  change('row 8', null);
  change('row 9', { ...makeRow('row 9', 'new'), updated_by: 'agent:a' });
  change('row 449', makeRow('row 449', 'new'));
  expect(ids().slice(6, 9)).toEqual(['row 6', 'row 9', 'row 10']);
  // Of 400 loaded rows, row 7 no longer fits the filter and row 8 is gone; row 449 isn't loaded
  // and stays out.
  expect(list.rows.value).toHaveLength(398);

  // Their place isn't loaded: what others make waits there, and what the user makes stands first until it is.
  change('theirs', makeRow('theirs', 'new'));
  expect(list.rows.value).toHaveLength(398);
  change('mine', makeRow('mine', 'new'), new Set(['mine']));
  expect(ids()[0]).toBe('mine');
  await list.reload();
  expect(ids().slice(0, 2)).toEqual(['mine', 'row 0']);
  await list.loadMore();
  // Sorted, because `mine` stays in front even when its page comes; the next reload puts it in the
  // backend's order.
  expect(ids().toSorted()).toEqual(all().toSorted());
  expect(list.hasMore.value).toBe(false);
  await list.reload();
  expect(ids()).toEqual(all());

  change('last', makeRow('last', 'new'));
  expect(ids().at(-1)).toBe('last');
});

test('an answer that is older than what was heard meanwhile changes nothing', async () => {
  const { list, change, ids, all } = makeList(600);
  for (const [load, gone] of [
    [list.load, 'row 3'],
    [list.loadMore, 'row 4'],
  ] as const) {
    const loading = load();
    // The list applies this at once and again after the answer, which for row 3 was cut before and
    // still holds it.
    change(gone, null);
    await loading;
    expect(ids()).not.toContain(gone);
  }
  await list.loadMore();
  // 598 rows are left: the read before this one starts at 397 and gets a full 201, so it takes one
  // more to show the end.
  await list.loadMore();
  expect(ids()).toEqual(all());
  expect(list.hasMore.value).toBe(false);
});

test('at the end all rows are there, also those that have come in between', async () => {
  const { list, comeFirst, ids, all } = makeList(300);
  await list.load();
  comeFirst('early bird');
  // Offset 199 now gives row 198 first instead of row 199, and 300 rows are held where 301 are
  // due, so the list reloads itself.
  await list.loadMore();
  expect(ids()).toEqual(all());
});

test('more rows come even when most of those before them have changed', async () => {
  const { list, change, ids, all } = makeList(1200);
  await list.load();
  for (let page = 0; page < 3; page++) await list.loadMore();
  // Without a filter a changed row still fits and keeps its place, so the next page starts at
  // offset 799.
  for (const id of ids()) change(id, makeRow(id, 'done'));
  await list.loadMore();
  expect(ids()).toEqual(all().slice(0, ids().length));
  expect(ids().length).toBeGreaterThan(800);
});

test('no row is lost at the border of a page when another one has gone, and that is heard later', async () => {
  const { list, change, go, ids, all } = makeList(900);
  await list.load();
  for (const gone of [['row 3'], ['row 4', 'row 5', 'row 6']]) {
    for (const id of gone) go(id);
    // In the first round offset 199 gives row 200, not row 199, which makes the list reload; a
    // page from offset 200 would have skipped row 200 unnoticed.
    await list.loadMore();
    for (const id of gone) change(id, null);
    expect(ids()).toEqual(all().slice(0, ids().length));
  }
  const whole = list.reload(900);
  go('row 7');
  await whole;
  change('row 7', null);
  expect(ids()).toEqual(all());
});

test('whoever wants all rows gets them, though others read again what is shown meanwhile', async () => {
  const { list, ids, all } = makeList(450);
  await list.load();
  const whole = list.reload(450);
  // The 450 wanted before still count, so this read asks for 600 rows too, and `whole` ends with
  // its answer.
  void list.reload();
  await whole;
  expect(ids()).toEqual(all());
});

test('what was heard of one table doesn’t come into the next', async () => {
  const { list, change, ids, all } = makeList(3);
  void list.load();
  list.take(new Map([['of the table before', makeRow('of the table before')]]));
  // The load is still under way, so without forgetting what was heard, the list would add that row
  // again after the reload's answer.
  list.start([]);
  await list.reload();
  change('row 3', makeRow('row 3'));
  expect(ids()).toEqual(all());
});
