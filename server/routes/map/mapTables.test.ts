/*
 * Drives the table endpoints of a started backend over HTTP and compares the parsed answers. One
 * business, pipeline and node are made once, and every table hangs on that node. The tests share
 * the backend and its data, so those that work on tables make their own and address them by id,
 * which lets two of them use the name "Orders". As the API keys row values by field id,
 * `makeTable` returns helpers that translate from field names.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { unixTest } from '../../../testing/unixTest.ts';

let backend: TestBackend;
let nodeId: string;
beforeAll(async () => {
  backend = await startBackend();
  // Each request needs the id that the one before it returned, so these three can't run side by
  // side.
  const { id: businessId } = await send('/businesses', { name: 'Studio' });
  const { id: pipelineId } = await send('/pipelines', { businessId, name: 'Films' });
  nodeId = (await send('/nodes', { pipelineId, name: 'Topics' })).id;
});
afterAll(() => backend[Symbol.asyncDispose]());

/**
 * A refused request doesn't throw here: its body comes back like any other, so tests compare
 * `success` and `error` directly.
 */
const send = (path: string, body?: object, method?: string): Promise<any> =>
  backend.json(`/api/map${path}`, { method, body });

/**
 * The order counts: it decides how states sort and which ones a change skips. Both plain names and
 * objects are accepted as options.
 */
const STATES = ['new', 'written', { value: 'back', branch: true }, { value: 'done', terminal: true }];

/** A table with a title, a state and a number; answers the ids of its fields by name. */
async function makeTable(name: string, more: object[] = []) {
  const fields = [
    { name: 'Title', required: true },
    { name: 'State', type: 'select', options: STATES },
    { name: 'Length', type: 'number' },
    ...more,
  ];
  const { id } = await send('/tables', { nodeId, name, fields });
  const { table } = await send(`/tables/${id}`);
  const ids: Record<string, string> = Object.fromEntries(
    table.fields.map((field: any) => [field.name, field.id]),
  );
  // Replaces field names by ids; a key that is no known name stays as it is.
  const values = (row: Record<string, unknown>) =>
    Object.fromEntries(Object.entries(row).map(([field, value]) => [ids[field] ?? field, value]));
  const add = async (row: object): Promise<string> =>
    (await send(`/tables/${id}/rows`, { values: values({ ...row }) })).id;
  // Keeps the order of the answer, so comparing titles checks the sorting as well as the
  // selection.
  const titles = async (query: string): Promise<string[]> =>
    (await send(`/tables/${id}/rows?${query}`)).rows.map((row: any) => row.values[ids.Title!]);
  return { id, ids, values, add, titles };
}

test('a row is found by what it holds, and not by the ids beside that', async () => {
  const topics = await makeTable('Topics');
  const { ids } = topics;
  const cats = await topics.add({ Title: 'Cats 12%', Length: 5, State: 'new' });
  // The length is sent as text on purpose. Sorted as numbers in descending order, 40 comes before
  // 5; sorted as texts, "5" would come before "40".
  await topics.add({ Title: 'Dogs "at home"', Length: '40' });
  await topics.add({ Title: 'Birds', State: 'done' });
  // The JSON holds quotes and braces, so it must be encoded to survive as one query parameter.
  const filter = (values: object) => `filters=${encodeURIComponent(JSON.stringify(values))}`;
  // Search takes its text literally: "2_" finds nothing, though as a wildcard pattern it would
  // match the "2%" in "Cats 12%". Filters compare types too, so 5 matches and "5" doesn't, and
  // null finds the row without a state. Sorting is descending unless told otherwise. Ascending,
  // the row without a length comes first, then 5, then 40, so offset 1 with limit 1 gives Cats.
  const queries: [string, string[]][] = [
    ['', ['Cats 12%', 'Dogs "at home"', 'Birds']],
    [`ids=gone,${cats}`, ['Cats 12%']],
    ['q=12%25', ['Cats 12%']],
    ['q=2_', []],
    ['q=DOGS "AT', ['Dogs "at home"']],
    [`q=${ids.State!.slice(0, 4)}`, []],
    [filter({ [ids.Length!]: 5 }), ['Cats 12%']],
    [filter({ [ids.Length!]: '5' }), []],
    [filter({ [ids.State!]: null }), ['Dogs "at home"']],
    [`sort=${ids.Length}`, ['Dogs "at home"', 'Cats 12%', 'Birds']],
    [`sort=${ids.Length}:asc&limit=1&offset=1`, ['Cats 12%']],
  ];
  // The query stands on both sides so that a failure shows which one went wrong.
  for (const [query, titles] of queries) expect([query, await topics.titles(query)]).toEqual([query, titles]);
  for (const [query, error] of [
    ['limit=1.5', 'limit must be a non-negative integer'],
    ['sort=none', 'unknown sort field: none'],
    [filter({ none: 1 }), 'unknown filter field: none'],
  ]) {
    expect(await send(`/tables/${topics.id}/rows?${query}`)).toEqual({ success: false, error });
  }
  // Only states in use are counted: "written" and "back" are absent, and the row without a state
  // counts as "(空)".
  expect(await send(`/tables/${topics.id}/aggregate`)).toEqual({
    success: true,
    total: 3,
    selects: { [ids.State!]: { name: 'State', counts: { new: 1, done: 1, '(空)': 1 } } },
  });
});

test('rows are found and sorted as people read them', async () => {
  const makers = await makeTable('Makers');
  // Sorting and searching by this field go by the title of the maker, not by the row id that is
  // stored.
  const goods = await makeTable('Goods', [{ name: 'Maker', type: 'relation', refTableId: makers.id }]);
  const [zoe, anna] = [await makers.add({ Title: 'Zoé' }), await makers.add({ Title: 'anna_b' })];
  await goods.add({ Title: 'zebra', State: 'done', Maker: anna });
  // As Macs write it: the letter, and then its accent.
  await goods.add({ Title: 'Äpfel 50%'.normalize('NFD') });
  await goods.add({ Title: 'Banana', State: 'back', Maker: zoe });
  await goods.add({ Title: 'apple', State: 'new' });
  const { ids } = goods;
  // States sort by their place among the options: none, new, back, done. By name, "back" would
  // come before "new". Rows without a maker come last in descending order and stay in the order
  // they were added. Grouping differs from sorting: it puts the row without a state last. "a_a"
  // finds nothing, though as a wildcard pattern it would match the "ana" in Banana.
  const queries: [string, string][] = [
    [`sort=${ids.Title}:asc`, 'Äpfel 50%, apple, Banana, zebra'],
    [`sort=${ids.State}:asc`, 'Äpfel 50%, apple, Banana, zebra'],
    [`sort=${ids.Maker}:desc`, 'Banana, zebra, Äpfel 50%, apple'],
    [`group=${ids.State}&sort=${ids.Title}:desc`, 'apple, Banana, zebra, Äpfel 50%'],
    ['q=%25', 'Äpfel 50%'],
    ['q=ÄPF', 'Äpfel 50%'],
    ['q=ZOÉ', 'Banana'],
    ['q=a_b', 'zebra'],
    ['q=a_a', ''],
  ];
  for (const [query, titles] of queries) {
    // The title was sent in decomposed form, so both sides are brought to the composed form before
    // they are compared.
    const found = (await goods.titles(query)).join(', ').normalize('NFC');
    expect([query, found]).toEqual([query, titles]);
  }
  // "an" matches Banana by its own title and zebra through its maker "anna_b", hence two rows, one
  // in each state.
  const { total, selects } = await send(`/tables/${goods.id}/aggregate?q=an`);
  expect([total, selects[ids.State!].counts]).toEqual([2, { back: 1, done: 1 }]);
});

test('every row of a table has a title, also one that says nothing', async () => {
  const people = await makeTable('People', [{ name: 'Notes' }]);
  const { id } = await send('/tables', { nodeId, name: 'Sizes', fields: [{ name: 'Size', type: 'number' }] });
  // Notes is sent before Title, yet "Bo" is expected: the order of the values sent doesn't decide
  // which one is the title.
  await people.add({ Notes: 'b', Title: 'Bo' });
  await people.add({ Title: 'Al' });
  // This table has just a number field and the row leaves it empty, so the first eight characters
  // of the row id serve as its title.
  const rowId = (await send(`/tables/${id}/rows`, { values: {} })).id;
  expect(Object.values((await send(`/tables/${people.id}/titles`)).titles)).toEqual(['Bo', 'Al']);
  expect((await send(`/tables/${id}/titles`)).titles).toEqual({ [rowId]: rowId.slice(0, 8) });
});

test('a change of a row is told with what was asked for, and warns of what is unusual', async () => {
  const topics = await makeTable('Changes');
  const { ids } = topics;
  const rowId = await topics.add({ Title: 'Cats', State: 'new', Length: 3 });
  // Listening has to begin before the change, or the event could be gone by the time it is
  // awaited.
  const events = await backend.events();
  const change = topics.values({ Length: '4', State: 'done' });
  // From "new" to "done" passes over "written" and "back", but the warning names just "written",
  // since "back" is a branch.
  expect(await send(`/rows/${rowId}`, { values: change }, 'PATCH')).toEqual({
    success: true,
    warnings: ['「State」从「new」直接到「done」，跳过「written」'],
  });
  // Comparing the JSON texts also fixes the order of the keys, which `toEqual` would ignore. The
  // new length appears as it was sent, the text "4", while the previous one is the stored number
  // 3.
  expect(JSON.stringify(await events.next('table_updated'))).toBe(
    JSON.stringify({
      tableId: topics.id,
      tableName: 'Changes',
      nodeId,
      nodeName: 'Topics',
      action: 'row_updated',
      actor: 'user',
      rowId,
      fieldValues: { [ids.Length!]: '4', [ids.State!]: 'done' },
      values: { Length: '4', State: 'done' },
      previousFieldValues: { [ids.Length!]: 3, [ids.State!]: 'new' },
    }),
  );
  // An empty text takes the value away: afterwards the row has no key for Title. The length sent
  // as "4" reads back as the number 4.
  await send(`/rows/${rowId}`, { values: { [ids.Title!]: '' } }, 'PATCH');
  expect((await send(`/rows/${rowId}`)).row.values).toEqual({ [ids.State!]: 'done', [ids.Length!]: 4 });
});

test('a row moves on together with the one that follows from it, or not at all', async () => {
  const topics = await makeTable('Sources');
  // A relation that points back to the source table. The requests below never fill it in.
  const back = { name: 'Topic', type: 'relation', refTableId: topics.id };
  const shots = await makeTable('Shots', [back]);
  const rowId = await topics.add({ Title: 'Cats', State: 'new' });
  const set = topics.values({ State: 'written' });
  const move = (values: object) =>
    send(`/rows/${rowId}/transition`, { set, spawn: { tableId: shots.id, values } });

  // The new row lacks its required title, so the whole move fails and the first row must still be
  // "new".
  expect(await move({})).toEqual({ success: false, error: 'field "Title" is required' });
  expect((await send(`/rows/${rowId}`)).row.values[topics.ids.State!]).toBe('new');
  const { spawnedId, warnings } = await move(shots.values({ Title: 'Close-up' }));
  expect(warnings).toEqual([]);
  // The link to the source row was set by the transition itself.
  expect((await send(`/rows/${spawnedId}`)).row.values[shots.ids.Topic!]).toBe(rowId);
});

test('rows keep their state when it gets another name, and the table is saved whole or not at all', async () => {
  const topics = await makeTable('Renames');
  const { ids } = topics;
  for (const State of ['new', 'written', 'done']) await topics.add({ Title: State, State });
  const title = { id: ids.Title, name: 'Title' };
  // Leaves out "back", which no row uses, and brings in "idea".
  const state = { id: ids.State, name: 'State', options: ['written', 'idea', 'done'] };
  const save = (fields: object[]) => send(`/tables/${topics.id}`, { name: 'Renamed', fields }, 'PATCH');

  // The two options differ by a trailing space alone and count as the same one after trimming.
  const bad = { name: 'Kind', type: 'select', options: ['a', 'a '] };
  expect(await save([title, state, bad])).toEqual({ success: false, error: 'duplicate select option: a' });
  // The refused request also carried a new name and a fourth field; neither may have been saved.
  expect((await send(`/tables/${topics.id}`)).table).toMatchObject({
    name: 'Renames',
    fields: { length: 3 },
  });

  // The two names change places.
  await save([title, { ...state, renamedOptions: { new: 'written', written: 'idea' } }]);
  const { rows } = await send(`/tables/${topics.id}/rows`);
  // Both renames apply at once: new becomes written, and written becomes idea. Done one after the
  // other, the first row would go on from "written" to "idea" as well, and two rows would end up
  // alike.
  expect(rows.map((row: any) => row.values[ids.State!])).toEqual(['written', 'idea', 'done']);
  const { selects } = await send(`/tables/${topics.id}/aggregate`);
  expect(selects).toEqual({ [ids.State!]: { name: 'State', counts: { written: 1, idea: 1, done: 1 } } });
});

test('rows whose state is deleted have none, also if another state gets its name', async () => {
  const topics = await makeTable('Deletions');
  const { ids } = topics;
  for (const State of ['new', 'written', 'back', 'done']) await topics.add({ Title: State, State });
  const save = (options: string[], renamedOptions?: object) => {
    const fields = [
      { id: ids.Title, name: 'Title' },
      { id: ids.State, name: 'State', options, renamedOptions },
    ];
    return send(`/tables/${topics.id}`, { name: 'Deletions', fields }, 'PATCH');
  };
  // A row without a state lacks the key, so null stands in to make the gap visible in the list.
  const states = async () =>
    (await send(`/tables/${topics.id}/rows`)).rows.map((row: any) => row.values[ids.State!] ?? null);

  // The old "written" is dropped while "done" takes over its name. The row that held the old one
  // must end up empty instead of joining the renamed one.
  await save(['new', 'back', 'written'], { done: 'written' });
  expect(await states()).toEqual(['new', null, 'back', 'written']);
  // Whoever changes the field alone leaves the rows as they are, and so does the next one who saves the table.
  await send(`/fields/${ids.State}`, { options: ['back', 'written'] }, 'PATCH');
  // Only "written" disappears with this save, so its row is emptied. "new" had already left the
  // options through the change of the field alone, and its row still holds it.
  await save(['back']);
  expect(await states()).toEqual(['new', null, 'back', null]);
});

test('what a deleted field has left is neither found nor handed out', async () => {
  const topics = await makeTable('Patients', [{ name: 'Diagnosis' }]);
  const { ids } = topics;
  const rowId = await topics.add({ Title: 'Anna', Diagnosis: 'measles' });
  // Shows that the search does find the value first, so the empty result below is due to the
  // deletion.
  expect(await topics.titles('q=measles')).toEqual(['Anna']);
  await send(`/fields/${ids.Diagnosis}`, undefined, 'DELETE');
  expect(await topics.titles('q=measles')).toEqual([]);
  const answers = [`/tables/${topics.id}/rows`, `/tables/${topics.id}/rows?ids=${rowId}`, `/rows/${rowId}`];
  for (const path of answers) {
    const answer = JSON.stringify(await send(path));
    // Looking for "Anna" as well proves that the answer really contains the row and isn't just
    // empty.
    expect([answer.includes('Anna'), answer.includes('measles')], path).toEqual([true, false]);
  }
});

test('a whole number is kept digit for digit or refused', async () => {
  const orders = await makeTable('Orders');
  const add = (values: object) =>
    send(`/tables/${orders.id}/rows`, { values: orders.values({ Title: 'a', ...values }) });
  const long = 'field "Length" can\'t keep all digits of such a long number: use a text field for it';
  // Beyond 9007199254740991 a JavaScript number can't tell all whole numbers apart:
  // 12345678901234567 becomes 12345678901234568. So it is refused in a number field, whether sent
  // as text or as number, and accepted as text in a text field. The negative limit itself still
  // fits, and a number written with an exponent is let through.
  const cases: [object, string | undefined][] = [
    [{ Length: '12345678901234567' }, long],
    // The digits that JSON has cut off can't be told any more.
    [{ Length: Number('12345678901234567') }, long],
    [
      { Title: Number('12345678901234567') },
      'field "Title" expects a text: such a long number loses digits unless it stands in quotes',
    ],
    [{ Title: '12345678901234567', Length: '-9007199254740991' }, undefined],
    [{ Length: '6.022e23' }, undefined],
  ];
  for (const [values, error] of cases) {
    expect((await add(values)).error, JSON.stringify(values)).toBe(error);
  }
});

test('several rows change at once, and only those of the table', async () => {
  const [topics, others] = [await makeTable('One'), await makeTable('Other')];
  const rowIds = [await topics.add({ Title: 'a' }), await others.add({ Title: 'b' }), 'none'];
  // Four ids are sent: a row of the table twice, a row of another table and one that doesn't
  // exist. Just one row may count as updated.
  const update = (values: object) =>
    send(`/tables/${topics.id}/rows/batch-update`, { rowIds: [...rowIds, rowIds[0]], values });
  expect(await update(topics.values({ State: 'done' }))).toEqual({ success: true, updated: 1 });
  expect(await update({})).toEqual({ success: false, error: 'empty values' });
});

test('a file that the user has brought keeps its name, beside the path that the row holds', async () => {
  const orders = await makeTable('Orders', [{ name: 'Bill', type: 'file' }]);
  // Uploads a file under the given name and returns the path that a row stores for it, relative to
  // the data folder.
  const bring = async (name: string) => {
    const form = new FormData();
    form.append('file', new Blob(['x']), name);
    const { filename } = (await (
      await backend.request('/api/upload', { method: 'POST', body: form })
    ).json()) as { filename: string };
    return `uploads/${filename}`;
  };
  const [zoo, ann] = [await bring('Zoo 2026.pdf'), await bring('账单 ann.pdf')];
  const id = await orders.add({ Title: 'a', Bill: zoo });
  await orders.add({ Title: 'b', Bill: ann });
  const { row } = await send(`/rows/${id}`);
  // The cell holds the stored path, and `file_names` maps that path to the name the user knows.
  expect([row.values[orders.ids.Bill!], row.file_names]).toEqual([zoo, { [zoo]: 'Zoo 2026.pdf' }]);
  // The search ignores case and reaches the name as brought. In descending order "账单 ann.pdf"
  // comes before "Zoo 2026.pdf".
  expect(await orders.titles('q=ZOO')).toEqual(['a']);
  expect(await orders.titles(`sort=${orders.ids.Bill}:desc`)).toEqual(['b', 'a']);
});

unixTest('serves files that rows may name, and no others', async () => {
  const [uploads, outside] = [join(backend.dataDir, 'uploads'), join(backend.dataDir, 'config')];
  mkdirSync(uploads, { recursive: true });
  writeFileSync(join(uploads, 'a.svg'), '<svg/>');
  // The link lies inside the uploads but leads out of them, so a check of the path's text alone
  // would let it through.
  symlinkSync(outside, join(uploads, 'link'));
  const open = async (path: string) => (await backend.request(`/api/map/files?path=${path}`)).status;
  const paths = ['uploads/a.svg', 'uploads/none', 'uploads', 'config/app.json', 'uploads/link/app.json', ''];
  // A file is served, a missing one is 404, and no path at all is 400. The folder itself, a path
  // outside and one that leaves through the link are all 403.
  expect(await Promise.all(paths.map(open))).toEqual([200, 404, 403, 403, 403, 400]);
});
