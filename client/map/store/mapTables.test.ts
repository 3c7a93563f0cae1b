// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TableChange } from '../../../server/shared/records/tables.ts';
import { useToast } from '../../shared/toast.ts';
import { isMapShown } from '../loaded.ts';
import { useMapTablesStore } from './mapTables.ts';

type Handlers = { table_updated: (change: Partial<TableChange>) => void };
const live = vi.hoisted(() => ({ handlers: {} as Handlers }));
vi.mock('../../shared/live/liveEvents.ts', () => ({
  sseBus: {
    follow: (handlers: Handlers) => {
      live.handlers = handlers;
      return () => {};
    },
    onReconnected: () => {},
    offReconnected: () => {},
  },
}));

let requests: string[];
let titles: Record<string, string>;
/** Tables whose answer waits. */
let held: Map<string, () => void>;
/** What answers about single rows wait for. */
let rowsMayCome: Promise<void>;

beforeEach(() => {
  requests = [];
  titles = Object.fromEntries(Array.from({ length: 150 }, (_, at) => [`row-${at}`, `Row ${at}`]));
  held = new Map();
  rowsMayCome = Promise.resolve();
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('fetch', async (path: string) => {
    requests.push(path);
    const { pathname, searchParams } = new URL(path, 'http://x');
    const [tableId = '', part] = pathname.replace('/api/map/tables', '').slice(1).split('/');
    if (!tableId) return Response.json({ tables: [] });
    if (tableId === 'gone') return Response.json({ error: 'table not found' }, { status: 404 });
    if (part) {
      // Servers read no longer addresses.
      if (path.length > 16_000) return Response.json({}, { status: 431 });
      const [offset, limit] = ['offset', 'limit'].map(name => Number(searchParams.get(name) ?? 0));
      const matching = Object.keys(titles).filter(id => titles[id]!.includes(searchParams.get('q') ?? ''));
      if (part === 'aggregate') return Response.json({ total: matching.length });
      const ids = searchParams.get('ids')?.split(',') ?? matching.slice(offset, offset! + limit!);
      const rows = ids.filter(id => titles[id]).map(id => ({ id, values: { title: titles[id] } }));
      if (searchParams.has('ids')) await rowsMayCome;
      return Response.json({ rows });
    }
    const table = { id: tableId, node_id: 'node', fields: [], row_count: Object.keys(titles).length };
    if (tableId === 'slow') await new Promise<void>(resolve => held.set(tableId, resolve));
    return Response.json({ table });
  });
  setActivePinia(createPinia());
  isMapShown.value = true;
});
afterEach(() => vi.useRealTimers());

test('an agent that changes every row costs a few requests, and what was selected and is gone is not selected', async () => {
  const store = useMapTablesStore();
  store.connectSSE();
  await store.openTable('parts');
  await vi.advanceTimersByTimeAsync(1000);
  requests = [];
  store.selection = ['row-1', 'row-2'];
  for (const id of Object.keys(titles)) {
    titles[id] += '!';
    live.handlers.table_updated({ tableId: 'parts', rowId: id, action: 'row_updated' });
    await vi.advanceTimersByTimeAsync(5);
  }
  live.handlers.table_updated({ tableId: 'parts', nodeId: 'node', rowId: 'row-2', action: 'row_deleted' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.rows.every(({ values }) => String(values.title).endsWith('!'))).toBe(true);
  expect(requests.length).toBeLessThan(10);
  expect(store.selection).toEqual(['row-1']);
});

test('all rows are selected that the search finds, and a table that is too long for that says so', async () => {
  titles = Object.fromEntries(
    Array.from({ length: 1080 }, (_, at) => [`row-${at}`, at % 2 ? 'Odd' : 'Even']),
  );
  const store = useMapTablesStore();
  await store.openTable('orders');
  await store.setQuery({ q: 'Odd' });
  await store.selectAll();
  expect(store.selection).toHaveLength(540);
  expect(store.selection.every(id => titles[id] === 'Odd')).toBe(true);

  titles = Object.fromEntries(Array.from({ length: 20_001 }, (_, at) => [`row-${at}`, 'Even']));
  await store.openTable('long');
  await store.selectAll();
  expect(store.selection).toHaveLength(200);
  expect(useToast().toasts.value).toMatchObject([{ message: 'table.selectedSome' }]);
});

test('rows that a search hides are no longer selected, but those are that it finds further down', async () => {
  titles = Object.fromEntries(Array.from({ length: 900 }, (_, at) => [`row-${at}`, at % 2 ? 'Odd' : 'Even']));
  const store = useMapTablesStore();
  await store.openTable('parts');
  store.selection = ['row-1', 'row-2', 'row-898', 'row-899'];
  await store.setQuery({ q: 'Odd' });
  expect(store.selection).toEqual(['row-1', 'row-899']);
  await store.setQuery({ q: '' });
  expect(store.selection).toEqual(['row-1', 'row-899']);
});

test('what agents add to a long table moves nothing, and what the user adds is shown in its place', async () => {
  titles = Object.fromEntries(Array.from({ length: 300 }, (_, at) => [`row-${at}`, 'Old']));
  const store = useMapTablesStore();
  store.connectSSE();
  await store.openTable('parts');
  const add = (id: string) => {
    titles[id] = 'New';
    live.handlers.table_updated({ tableId: 'parts', rowId: id, action: 'row_created' });
  };
  for (let at = 0; at < 1000; at++) add(crypto.randomUUID());
  await vi.advanceTimersByTimeAsync(3000);
  expect(store.rows).toHaveLength(200);
  add('mine');
  await store.showRow('mine');
  expect(store.rows.map(({ id }) => id)).toEqual(Object.keys(titles));
  expect(store.shownRowId).toBe('mine');
});

test('a late answer about a row takes nothing back that has changed with the whole table since', async () => {
  const store = useMapTablesStore();
  store.connectSSE();
  await store.openTable('parts');
  const late = Promise.withResolvers<void>();
  rowsMayCome = late.promise;
  store.readRows(['row-1']);
  titles['row-1'] = 'New';
  live.handlers.table_updated({ tableId: 'parts', action: 'table_changed' });
  await vi.advanceTimersByTimeAsync(1000);
  late.resolve();
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.rows[1]?.values.title).toBe('New');
});

test('a late answer about a row brings back neither what stood there nor a row that is gone', async () => {
  const store = useMapTablesStore();
  store.connectSSE();
  await store.openTable('parts');
  const late = Promise.withResolvers<void>();
  rowsMayCome = late.promise;
  const shown = store.showRow('row-1');
  store.readRows(['row-2']);
  rowsMayCome = Promise.resolve();
  titles['row-1'] = 'Newer';
  delete titles['row-2'];
  live.handlers.table_updated({ tableId: 'parts', rowId: 'row-2', action: 'row_deleted' });
  await store.showRow('row-1');
  late.resolve();
  await shown;
  await vi.advanceTimersByTimeAsync(0);
  expect(store.rows.slice(0, 3).map(({ id }) => id)).toEqual(['row-0', 'row-1', 'row-3']);
  expect(store.rows[1]?.values.title).toBe('Newer');
});

test('a new row is counted, and is there when its table opens, though older answers come late', async () => {
  const store = useMapTablesStore();
  store.connectSSE();
  const tell = (tableId: string, rowId?: string) =>
    live.handlers.table_updated({ tableId, rowId, action: rowId ? 'row_created' : 'table_changed' });
  await store.openTable('parts');
  tell('parts');
  tell('parts');
  store.closeTable();
  const opening = store.openTable('slow');
  await vi.advanceTimersByTimeAsync(0);
  titles.first = 'New';
  tell('slow', 'first');
  await vi.advanceTimersByTimeAsync(1000);
  held.get('slow')?.();
  await opening;
  await vi.advanceTimersByTimeAsync(0);
  held.get('slow')?.();
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.rows.at(-1)?.id).toBe('first');

  tell('slow');
  await vi.advanceTimersByTimeAsync(0);
  const older = held.get('slow');
  titles.second = 'New';
  tell('slow', 'second');
  await vi.advanceTimersByTimeAsync(0);
  held.get('slow')?.();
  await vi.advanceTimersByTimeAsync(0);
  older?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(store.currentTable?.row_count).toBe(152);
});

test('the table that was opened last is open, until it is deleted', async () => {
  const store = useMapTablesStore();
  store.connectSSE();
  const slow = store.openTable('slow');
  await vi.advanceTimersByTimeAsync(0);
  expect(await store.openTable('parts')).toBe(true);
  held.get('slow')?.();
  expect(await slow).toBe(false);
  expect(store.currentTable?.id).toBe('parts');

  const slowAgain = store.openTable('slow');
  await vi.advanceTimersByTimeAsync(0);
  held.get('slow')?.();
  await slowAgain;
  const next = store.openTable('parts');
  live.handlers.table_updated({ tableId: 'slow', action: 'table_changed' });
  expect(await next).toBe(true);
  held.get('slow')?.();
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.currentTable?.id).toBe('parts');

  store.currentTable = { ...store.currentTable!, id: 'gone' };
  live.handlers.table_updated({ tableId: 'gone', action: 'table_changed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.currentTable).toBe(null);
});
