/*
 * Drives the table routes of one member's workbench against a company server started for the run
 * and checks that the tables of a shared business answer like a user's own ones. The tests share
 * the server, the published offers and the workbench, and they must run in the written order: the
 * first expects an empty table, the second adds three offers, and the batch test later expects
 * those three to be updated.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CompanyServer, MEMBER, startCompanyServer } from '../../../testing/companyServer.ts';
import { type CompanyTwins, DISTURBANCES, OFFERS, shareTwins } from '../../../testing/companyTwins.ts';
import { openTeamWorkbench, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';
import { createShellRelease } from '../../shared/twinProtocol/index.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let ada: TeamWorkbench;
const table = 'twin-1:table:offers';
const customers = 'twin-1:table:customers';
/**
 * Row values are keyed by these full ids, so field('title') gives 'twin-1:field:offers:title'.
 */
const field = (key: string) => `twin-1:field:offers:${key}`;

beforeAll(async () => {
  company = await startCompanyServer();
  shared = shareTwins(company);
  shared.publish(OFFERS, 'Our offers', 'twin-1');
  ada = await openTeamWorkbench(company, MEMBER, 'twin-1');
});
afterAll(async () => {
  // The workbench may be unset if the setup failed halfway, hence the optional call. It goes
  // before the server it talks to.
  await ada?.[Symbol.asyncDispose]();
  await company[Symbol.asyncDispose]();
});

/**
 * Returns the titles in the order of the answer, or the error text instead, so that one list of
 * queries can expect both kinds of result.
 */
const titles = async (query: string): Promise<unknown> => {
  const { rows, error } = await ada.map(`GET /tables/${table}/rows?${query}`);
  return error ?? rows.map((row: any) => row.values[field('title')]);
};

test('a table of the team looks like one of the user', async () => {
  const { tables } = await ada.map('GET /tables?nodeId=twin-1:node:write');
  // The fields are split off so that the comparison below can be exact for all other properties.
  const { fields, ...described } = tables[0];
  expect(described).toEqual({
    ...{ id: table, logicalKey: 'offers', name: 'Offers', icon: null, sort: 0, row_count: 0 },
    ...{ node_id: 'twin-1:node:write', business_id: 'twin-1:business:sales' },
    ...{ scope: 'team', teamTwinId: 'twin-1', syncStatus: 'synced' },
  });
  expect(fields[3]).toMatchObject({ id: field('customer'), type: 'relation', ref_table_id: customers });
  expect(fields[1].options).toEqual([
    { value: 'draft' },
    { value: 'checked' },
    { value: 'ready', terminal: true },
  ]);
  expect(await ada.map(`GET /tables/${table}:x`)).toMatchObject({ success: false, error: 'table not found' });
  // The shape of a team table comes from the published release, so renaming it from a workbench is
  // refused with a code.
  expect(await ada.map(`PATCH /tables/${table}`, { name: 'Mine' })).toMatchObject({
    code: 'TEAM_SHELL_READ_ONLY',
  });
});

test('rows are found by what the user reads in them', async () => {
  // The customer has to exist first, because an offer may only refer to a row that can be found.
  const { id: customer } = await ada.map(`POST /tables/${customers}/rows`, { values: { name: 'Ärzte' } });
  await ada.addOffer({ title: 'Chairs', state: 'ready', amount: 5, customer });
  await ada.addOffer({ title: 'apples', state: 'draft', amount: 40 });
  await ada.addOffer({ title: 'Beds' });
  const filter = (values: object) => `filters=${encodeURIComponent(JSON.stringify(values))}`;
  // The search reads what a user sees: 'ärzte' finds Chairs through the name of its customer, in
  // spite of the capital, while 'offers', which is part of the ids, finds nothing. Without a
  // direction, amounts sort downwards with the empty one last: 40, 5, none. Groups follow the
  // order of the options, so draft comes before ready, again with the empty one last.
  const queries: [string, unknown][] = [
    ['', ['Chairs', 'apples', 'Beds']],
    ['q=%C3%A4rzte', ['Chairs']],
    ['q=offers', []],
    [filter({ amount: 40 }), ['apples']],
    [filter({ [field('customer')]: customer }), ['Chairs']],
    [filter({ state: null }), ['Beds']],
    [filter({ none: 1 }), 'unknown filter field: none'],
    [`sort=${field('title')}:asc`, ['apples', 'Beds', 'Chairs']],
    ['sort=amount', ['apples', 'Chairs', 'Beds']],
    ['group=state', ['apples', 'Chairs', 'Beds']],
    ['limit=1&offset=1', ['apples']],
    ['limit=-1', 'limit/offset must be non-negative integers'],
    ['sort=none:asc', 'unknown sort field: none'],
  ];
  // The query stands on both sides of the comparison so that a failure names it.
  for (const [query, found] of queries) expect([query, await titles(query)]).toEqual([query, found]);
  // Beds has no state and is counted under '(空)', so the three counts add up to the total.
  expect(await ada.map(`GET /tables/${table}/aggregate`)).toEqual({
    ...{ success: true, total: 3 },
    selects: { [field('state')]: { name: 'state', counts: { ready: 1, draft: 1, '(空)': 1 } } },
  });
  expect((await ada.map(`GET /tables/${customers}/titles`)).titles).toEqual({ [customer]: 'Ärzte' });
});

// None of these values may leave a row behind, as the batch test below counts the rows. A related
// row is refused by its id alone if it belongs to another twin, and only after a lookup if it
// belongs to this one. The key 'constructor' exists on every plain object by inheritance and must
// still count as unknown.
test.each([
  [{}, 'field "title" is required'],
  [{ title: 'a', amount: 'many' }, 'field "amount" expects a number'],
  [{ title: 'a', state: 'gone' }, 'field "state" value not in options: gone'],
  [
    { title: 'a', file: '/etc/passwd' },
    'field "file" requires a shared artifact descriptor, not a local path',
  ],
  [{ title: 'a', customer: 'twin-2:row:customers:x' }, 'field "customer" has an invalid related row'],
  [{ title: 'a', customer: 'twin-1:row:customers:x' }, 'field "customer": related row not found'],
  [{ title: 'a', constructor: 1 }, 'unknown field: constructor'],
])('%j is no row', async (values, error) => {
  expect(await ada.map(`POST /tables/${table}/rows`, { values })).toEqual({ success: false, error });
});

test('several rows change in one exchange, and a row moves on with the one that follows', async () => {
  const { rows } = await ada.map(`GET /tables/${table}/rows`);
  const rowIds = rows.map((row: any) => row.id);
  // Requests for facts are counted before and after the batch. Fetching once for each of the three
  // rows would make at least three, so fewer proves that the rows share an exchange.
  const before = company.requests.filter(request => request.startsWith('GET /api/twins/twin-1/facts')).length;
  const update = await ada.map(`POST /tables/${table}/rows/batch-update`, { rowIds, values: { amount: 1 } });
  expect(update).toEqual({ success: true, updated: 3, pending: 0, conflicts: 0 });
  const after = company.requests.filter(request => request.startsWith('GET /api/twins/twin-1/facts')).length;
  expect(after - before).toBeLessThan(3);

  const spawn = { tableId: customers, values: { name: 'New' } };
  // The first row is Chairs, whose state 'ready' is terminal. Leaving it gives a warning but does
  // not stop the move.
  const moved = await ada.map(`POST /rows/${rowIds[0]}/transition`, { set: { state: 'draft' }, spawn });
  expect(moved).toMatchObject({
    success: true,
    syncStatus: 'synced',
    warnings: ['「state」从终态「ready」改为「draft」'],
  });
  expect((await ada.map(`GET /rows/${moved.spawnedId}`)).row).toMatchObject({ table_id: customers });
});

test('a batch says how many rows colleagues have just changed, and leaves nothing of them to be settled', async () => {
  const rows = [
    await ada.addOffer({ title: 'One', amount: 1 }),
    await ada.addOffer({ title: 'Two', amount: 1 }),
  ];
  let isFaster = true;
  // Lets a colleague win the race once: the first fact sent is copied under another actor and id
  // with the amount 7 and accepted just before the original is answered. The flag keeps the second
  // row undisturbed.
  shared.disturbed.set(MEMBER.member_id, (req, res, body) => {
    if (isFaster && req.method === 'POST') {
      isFaster = false;
      const { fact } = JSON.parse(String(body));
      const actor = { ...fact.actor, memberId: 'member-2', instanceId: 'inst-ben' };
      shared.accept('twin-1', { ...fact, actor, factId: 'faster', payload: { values: { amount: 7 } } });
    }
    shared.answer(req, res, body);
  });
  const rowIds = rows.map(({ id }) => id);
  const update = await ada.map(`POST /tables/${table}/rows/batch-update`, { rowIds, values: { amount: 2 } });
  expect(update).toEqual({ success: true, updated: 1, pending: 0, conflicts: 1 });
  shared.disturbed.clear();
  // The conflict is only counted in the answer. Nothing stays in the outbox, and One keeps the 7
  // of the colleague.
  expect((await ada.twin('GET /outbox')).items).toEqual([]);
  expect(await ada.offers()).toMatchObject({ One: { amount: 7 }, Two: { amount: 2 } });
});

test('a row that is deleted without the company stays until it knows', async () => {
  const { id } = await ada.addOffer({ title: 'Old' });
  shared.disturbed.set(MEMBER.member_id, DISTURBANCES.down);
  expect(await ada.map(`DELETE /rows/${id}`)).toMatchObject({ success: true, syncStatus: 'pending' });
  expect((await ada.map(`GET /rows/${id}`)).row).toMatchObject({
    pendingDelete: true,
    syncStatus: 'pending',
  });
  // The row can still be read while its deletion waits, but a second deletion is refused.
  expect(await ada.map(`DELETE /rows/${id}`)).toEqual({
    ...{ success: false, error: 'row is deleted or has a conflict requiring resolution' },
  });
  shared.disturbed.clear();
  await ada.sync();
  expect((await ada.map(`GET /rows/${id}`)).error).toBe('row not found');
});

test('a release that can not be shown takes nothing else away', async () => {
  // A number stands where pipelines belong and the table has no fields. The twin is still listed,
  // while its tables and businesses are left out.
  const broken = { businesses: [{ key: 'b', name: 'B', pipelines: 1 }], tables: [{ key: 't', name: 'T' }] };
  shared.publish(createShellRelease({ shellId: 'b', version: '1.0.0', definition: broken as any }), 'B', 'b');
  await ada.sync();
  expect((await ada.backend.json('/api/team-twins')).twins).toHaveLength(2);
  expect((await ada.map('GET /tables')).tables).toMatchObject([{ id: table }, { id: customers }]);
  expect((await ada.map('GET ')).businesses).toMatchObject([{ name: 'Sales' }]);
});
