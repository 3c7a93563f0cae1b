/*
 * Runs two workbenches, ada and ben, against one company server and checks how changes pass
 * between them through outbox, company and sync, also when the network, the server or a colleague
 * gets in the way. A change is shown at once on the device that made it and waits in its outbox
 * until the company has accepted it. The tests share one twin whose facts keep growing, so they
 * tell their rows apart by title. A test that disturbs the company's answers has to clear that
 * again, and one that restarts a workbench has to put the new one into the shared variable.
 */
import { readFileSync } from 'node:fs';
import { join as joinPath } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { type CompanyServer, type Handler, MEMBER } from '../../../testing/companyServer.ts';
import { BEN, type CompanyTwins, DISTURBANCES, join } from '../../../testing/companyTwins.ts';
import { openTeam, openTeamWorkbench, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';
import type { AcceptedFact, TwinFact } from '../../shared/records/twins.ts';
import { createProjection, projectFact } from '../../shared/twinProtocol/index.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let ada: TeamWorkbench;
let ben: TeamWorkbench;
const twinId = 'twin-1';

beforeAll(async () => {
  ({ company, shared, ada, ben } = await openTeam(twinId));
});
afterAll(async () => {
  // A workbench may be missing if the setup failed, so each is closed only if it exists.
  await Promise.all([ada, ben].map(one => one?.[Symbol.asyncDispose]()));
  await company[Symbol.asyncDispose]();
});

test('a workbench without a company has no shared businesses', async () => {
  await using backend = await startBackend();
  const answer = { success: true, configured: false, identity: null, twins: [] };
  expect(await backend.json('/api/team-twins')).toEqual(answer);
});

test('what one member writes is on the device of the other', async () => {
  // The stream is opened before the write, otherwise the event could pass unnoticed.
  const events = await ben.backend.events();
  const added = await ada.addOffer({ title: 'Chairs', state: 'draft', amount: '12' });
  expect(added).toEqual({
    success: true,
    id: expect.stringContaining('twin-1:row:offers:'),
    factId: expect.any(String),
    syncStatus: 'synced',
  });
  // The number 2 holds only while no earlier test writes into this twin.
  expect(await events.next('twin_table_changed')).toMatchObject({
    action: 'row_created',
    rowId: added.id,
    seq: 2,
  });
  expect(await ben.offers()).toEqual({
    Chairs: {
      id: added.id,
      title: 'Chairs',
      state: 'draft',
      amount: 12,
      syncStatus: 'synced',
      syncError: null,
    },
  });
  // The state skips 'checked', which gives a warning but is saved. A null clears the field, so the
  // amount is absent afterwards instead of being null.
  const changed = await ben.changeOffer(added.id, { state: 'ready', amount: null });
  expect(changed).toMatchObject({
    syncStatus: 'synced',
    warnings: ['「state」从「draft」直接到「ready」，跳过了主路径状态'],
  });
  await ada.sync();
  expect((await ada.offers()).Chairs).toMatchObject({ state: 'ready' });
  expect((await ada.offers()).Chairs).not.toHaveProperty('amount');
});

/**
 * Replaces the company's answers for ada's member only. Requests of ben still get through, which
 * lets him work on while she is cut off.
 */
const disturb = (kind: keyof typeof DISTURBANCES) =>
  shared.disturbed.set(MEMBER.member_id, DISTURBANCES[kind]);

test.each(['down', 'hotel', 'proxy'] as const)('nothing is lost while the network is %s', async kind => {
  const { id } = await ada.addOffer({ title: `Before ${kind}` });
  disturb(kind);
  // This sync is meant to fail. The workbench passes on the 403 of the proxy and turns the other
  // two failures into a 502.
  const refreshed = await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  expect(refreshed.status).toBe(kind === 'proxy' ? 403 : 502);
  const change = await ada.changeOffer(id, { state: 'checked' });
  expect(change).toMatchObject({ success: true, syncStatus: 'pending', error: expect.any(String) });
  const added = await ada.addOffer({ title: `While ${kind}` });
  expect(added).toMatchObject({ success: true, syncStatus: 'pending' });
  expect((await ada.offers())[`While ${kind}`]).toMatchObject({ syncStatus: 'pending' });
  // Even the 403 of a proxy must not count as lost access, so the business stays active. The two
  // waiting changes are the new state of the first row and the second row itself.
  expect(await ada.status()).toMatchObject({ accessState: 'active', syncStatus: 'offline', pending: 2 });

  shared.disturbed.clear();
  await ada.sync();
  await ben.sync();
  expect(await ben.offers()).toHaveProperty(`While ${kind}`);
  expect((await ben.offers())[`Before ${kind}`]).toMatchObject({ state: 'checked' });
});

/** A member works without the network while a colleague goes on. */
async function meanwhile(offline: () => Promise<unknown>, colleague: () => Promise<unknown>): Promise<void> {
  // The colleague needs the current row first, so that his change builds on the same state as
  // hers.
  await ben.sync();
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await offline();
  await colleague();
  // Only now can her changes reach the company, which already has those of the colleague. They are
  // therefore the late ones in each test that uses this.
  shared.disturbed.clear();
  await ada.sync();
}

test('what two members write into different fields of a row is kept, and nobody is asked', async () => {
  const { id } = await ada.addOffer({ title: 'Tables', state: 'draft', amount: 1 });
  await meanwhile(
    async () => {
      await ada.changeOffer(id, { state: 'checked' });
      await ada.changeOffer(id, { amount: 2 });
    },
    async () => {
      await ben.changeOffer(id, { title: 'Round tables' });
      // Both set the state to 'checked'. The same value twice is no conflict, and title and amount
      // were each changed by one side only.
      await ben.changeOffer(id, { state: 'checked' });
    },
  );
  expect(await ada.status()).toMatchObject({ syncStatus: 'synced', conflicts: 0 });
  await ben.sync();
  expect((await ben.offers())['Round tables']).toMatchObject({ state: 'checked', amount: 2 });
});

test('two values for the same field stop their row alone, until the user gives way to the colleague', async () => {
  const { id } = await ada.addOffer({ title: 'Desks', state: 'draft' });
  const { id: gone } = await ada.addOffer({ title: 'Old desks' });
  const events = await ada.backend.events();
  await meanwhile(
    async () => {
      await ada.changeOffer(id, { state: 'checked' });
      await ada.changeOffer(id, { amount: 5 });
      await ada.changeOffer(id, { state: 'ready' });
      await ada.changeOffer(gone, { amount: 5 });
      await ada.addOffer({ title: 'Lamps' });
    },
    async () => {
      // Clearing a field counts as a value of its own, so this null collides with her 'checked'
      // and 'ready'.
      await ben.changeOffer(id, { state: null });
      await ben.map(`DELETE /rows/${gone}`);
    },
  );
  const notice = await events.next('agent_message');
  // The three are both of her states and the amount of the deleted row. The amount of Desks is not
  // among them, because nobody else touched it.
  expect(notice.content).toMatch(/“Our offers”.*3 of your changes/);
  expect(notice.content).not.toContain('CONFLICT');
  const refused = { syncStatus: 'conflict', syncError: 'BASE_VERSION_CONFLICT', state: 'ready' };
  expect(await ada.offers()).toMatchObject({ Desks: refused, Lamps: { syncStatus: 'synced' } });
  // The amount of Desks still waits behind the conflict in its row, whereas Lamps, a row of its
  // own, has been sent.
  expect(await ada.status()).toMatchObject({ syncStatus: 'conflict', conflicts: 3, pending: 1 });

  const { items } = await ada.twin('GET /outbox');
  expect(items.map((item: any) => item.status)).toEqual(['conflict', 'pending', 'conflict', 'conflict']);
  // Only an entry in conflict can be given up. One that is merely waiting is refused and stays in
  // the outbox.
  const waiting = await ada.twin(`DELETE /outbox/${items[1].factId}`);
  expect(waiting).toMatchObject({ success: false, error: '冲突项不存在或已处理' });
  // With the three conflicts gone, the waiting amount is sent without further action. The state
  // stays empty, as the colleague left it.
  for (const at of [0, 2, 3]) await ada.twin(`DELETE /outbox/${items[at].factId}`);
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  const { Desks } = await ada.offers();
  expect(Desks).toMatchObject({ amount: 5 });
  expect(Desks).not.toHaveProperty('state');
});

test('a change that was written on a refused one does not replace the value of the colleague', async () => {
  const { id } = await ada.addOffer({ title: 'Racks', state: 'draft' });
  await meanwhile(
    () => ada.changeOffer(id, { state: 'checked' }),
    () => ben.changeOffer(id, { state: 'ready' }),
  );
  // The row already has a conflict, so this change cannot be sent and waits behind it.
  expect(await ada.changeOffer(id, { state: 'checked', amount: 1 })).toMatchObject({ syncStatus: 'pending' });
  const [{ factId }] = (await ada.twin('GET /outbox')).items;
  await ada.twin(`DELETE /outbox/${factId}`);
  const { items } = await ada.twin('GET /outbox');
  // Giving up the first change does not let the second through: it also sets the state to
  // 'checked' and would overwrite the 'ready' of the colleague, which the user has not yet given
  // way to. So it becomes a conflict itself and needs its own decision.
  expect(items).toMatchObject([{ status: 'conflict' }]);
  await ada.twin(`DELETE /outbox/${items[0].factId}`);
  await ada.sync();
  expect((await ada.offers()).Racks).toMatchObject({ state: 'ready', syncStatus: 'synced' });
});

test('a conflict in one field touches no other, also if one save wrote both', async () => {
  const { id } = await ada.addOffer({ title: 'Vases', state: 'draft' });
  await meanwhile(
    async () => {
      await ada.changeOffer(id, { state: 'checked', amount: 5 });
      await ada.changeOffer(id, { title: 'Red vases' });
    },
    () => ben.changeOffer(id, { state: 'ready' }),
  );
  // Until the conflict is settled, the user keeps seeing all of their own values, including the
  // refused one.
  const own = { syncStatus: 'conflict', state: 'checked', amount: 5 };
  expect((await ada.offers())['Red vases']).toMatchObject(own);
  const { row } = await ada.map(`GET /rows/${id}`);
  const state = `${twinId}:field:offers:state`;
  // Only the state is late, although the same save wrote the amount. The value of the company is
  // given next to it, so both can be compared.
  expect(row).toMatchObject({ lateFields: [state], confirmedValues: { [state]: 'ready' } });
  const update = (values: object) =>
    ada.map(`POST /tables/${twinId}:table:offers/rows/batch-update`, { rowIds: [id], values });
  // A batch that touches the disputed field is counted as a conflict and leaves no entry. One that
  // writes another field of the same row is accepted and waits.
  expect(await update({ state: 'draft' })).toMatchObject({ updated: 0, pending: 0, conflicts: 1 });
  expect(await update({ amount: 6 })).toMatchObject({ updated: 0, pending: 1, conflicts: 0 });
  const { items } = await ada.twin('GET /outbox');
  // In order: the first save, the new title and the amount 6 from the batch. Here the late field
  // goes by its short key, while the row above names it by its full id.
  expect(items.map((item: any) => [item.status, item.lateFields])).toEqual([
    ['conflict', ['state']],
    ['pending', null],
    ['pending', null],
  ]);
  // Dropping the conflict frees the two entries behind it, so the title and the amount 6 arrive
  // next to the colleague's 'ready'.
  await ada.twin(`DELETE /outbox/${items[0].factId}`);
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  await ben.sync();
  expect((await ben.offers())['Red vases']).toMatchObject({ state: 'ready', amount: 6 });
});

/** Answers the sending of facts otherwise than the company does. */
const answerFacts = (answer: (body: string, ...exchange: Parameters<Handler>) => boolean) =>
  shared.disturbed.set(MEMBER.member_id, (...exchange) => {
    if (exchange[0].method !== 'POST' || !answer(String(exchange[2]), ...exchange))
      shared.answer(...exchange);
  });

test('a change that is refused for another reason holds back all others', async () => {
  answerFacts((body, _req, res) => {
    // Only the fact with this title is refused. The others would be accepted if they were sent.
    if (!body.includes('Forbidden')) return false;
    res.writeHead(422, { 'Content-Type': 'application/json' }).end('{"success":false,"code":"NOT_ALLOWED"}');
    return true;
  });
  expect(await ada.addOffer({ title: 'Forbidden' })).toMatchObject({
    syncStatus: 'conflict',
    error: 'NOT_ALLOWED',
  });
  const { id } = await ada.addOffer({ title: 'Stools' });
  await ada.sync();
  // Stools is a different row and still waits. Unlike a collision over a value, a refusal for an
  // unfamiliar reason stops the whole outbox.
  expect(await ada.status()).toMatchObject({ conflicts: 1, pending: 1 });
  const [{ factId }] = (await ada.twin('GET /outbox')).items;
  shared.disturbed.clear();
  await ada.twin(`DELETE /outbox/${factId}`);
  // Giving up the refused change is enough to let the outbox go on, and no sync is asked for.
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  expect((await ada.offers()).Stools).toMatchObject({ id });
});

test('what a member may not do is refused alone and at once, while the business stays open', async () => {
  const { id } = await ada.addOffer({ title: 'Frames', state: 'draft' });
  // The status is the same 403 as from the proxy, but the company's own code comes with it. That
  // makes it a refusal of this one change, not a network failure or a loss of access.
  answerFacts((body, _req, res) => {
    if (!body.includes('Secret')) return false;
    res
      .writeHead(403, { 'Content-Type': 'application/json' })
      .end('{"success":false,"code":"ROLE_READ_ONLY"}');
    return true;
  });
  const refused = { success: true, syncStatus: 'conflict', error: 'ROLE_READ_ONLY' };
  expect(await ada.changeOffer(id, { title: 'Secret' })).toMatchObject(refused);
  expect(await ada.addOffer({ title: 'Secret 2' })).toMatchObject(refused);
  // The same row takes further changes at once, although its refused title is still in the outbox.
  expect(await ada.changeOffer(id, { state: 'checked' })).toMatchObject({ syncStatus: 'synced' });
  expect(await ada.status()).toMatchObject({ accessState: 'active', conflicts: 2, pending: 0 });
  for (const { factId } of (await ada.twin('GET /outbox')).items) await ada.twin(`DELETE /outbox/${factId}`);
  shared.disturbed.clear();
  expect((await ada.offers()).Frames).toMatchObject({ state: 'checked', syncStatus: 'synced' });
});

test('changes wait while the server fails, whatever it says of it', async () => {
  let isDown = true;
  answerFacts((_body, _req, res) => {
    if (isDown) {
      // The body carries a code as a refusal would, yet a 503 has to leave the change waiting and
      // must not turn it into a conflict.
      res.writeHead(503, { 'Content-Type': 'application/json' }).end('{"success":false,"code":"RESTARTING"}');
    }
    return isDown;
  });
  expect(await ada.addOffer({ title: 'Screens' })).toMatchObject({ syncStatus: 'pending' });
  expect(await ada.status()).toMatchObject({ syncStatus: 'offline', conflicts: 0, pending: 1 });
  isDown = false;
  // Nothing asks for a sync here, so the workbench has to try again by itself.
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  shared.disturbed.clear();
});

test('a change whose answer was lost is not called refused', async () => {
  const events = await ada.backend.events();
  let isLost = true;
  answerFacts((body, req, res) => {
    const { fact } = JSON.parse(body);
    if (isLost) {
      // The company stores the fact and the connection is cut before any answer, so the sender
      // cannot know that it arrived. The second attempt, with the same fact, is told that it
      // exists.
      shared.accept(twinId, fact);
      isLost = false;
      req.socket.destroy();
    } else {
      res
        .writeHead(409, { 'Content-Type': 'application/json' })
        .end('{"success":false,"code":"FACT_EXISTS"}');
    }
    return true;
  });
  await ada.addOffer({ title: 'Clocks' });
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  shared.disturbed.clear();
  expect((await ada.offers()).Clocks).toMatchObject({ syncStatus: 'synced' });
  // That answer means success for the sender's own fact, so the user must not get a message about
  // a refused change.
  expect(events.of('agent_message')).toEqual([]);
});

test('a business that is closed to a member can still be read, and comes back', async () => {
  await ada.addOffer({ title: 'Beds' });
  shared.hidden.add(twinId);
  await ada.sync();
  expect(await ada.status()).toMatchObject({ accessState: 'revoked', syncStatus: 'revoked' });
  // The business leaves the overview, but its rows can still be read from the device. Writing is
  // refused at once instead of being put in the outbox.
  expect((await ada.map('GET ')).businesses).toEqual([]);
  const { Beds } = await ada.offers();
  expect(await ada.changeOffer(Beds!.id as string, { state: 'draft' })).toMatchObject({
    success: false,
    code: 'TWIN_ACCESS_REVOKED',
  });
  shared.hidden.clear();
  await ada.backend.json('/api/team-twins/sync', { body: { twinId } });
  // He may have asked in between, too.
  await ben.sync();
  expect(await ada.status()).toMatchObject({ syncStatus: 'synced' });
  expect(await ada.changeOffer(Beds!.id as string, { state: 'draft' })).toMatchObject({
    syncStatus: 'synced',
  });
});

test('a workbench that was killed is as it was without the company, and sends what it had not sent', async () => {
  // Reads from the database file how far the stored state has got. The file is opened anew on each
  // call and closed at its end, while the workbench goes on using it.
  const stored = () => {
    using database = openDatabase(ada);
    return database.prepare('SELECT cursor FROM twin_replicas').pluck().get();
  };
  // The state is stored less often than the facts.
  for (let amount = 0; stored() === shared.twins.get(twinId)!.facts.length; amount++) {
    await ada.addOffer({ title: 'Curtains', amount });
  }
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await ada.addOffer({ title: 'Sofas' });
  const before = await ada.offers();
  // SIGKILL cannot be caught, so the process has no chance to store its state on the way out.
  await ada.backend.stop('SIGKILL');
  // The company is still unreachable here, so equal offers can only come from the data directory.
  // The variable is replaced because the later tests and the cleanup need the running workbench.
  ada = await openTeamWorkbench(company, MEMBER, twinId, { dataDir: ada.backend.dataDir });
  expect(await ada.offers()).toEqual(before);
  shared.disturbed.clear();
  // The row that was waiting before the kill is sent without a sync being asked for.
  await waitUntil(async () => (await ben.offers()).Sofas);
  await ada.sync();
  expect(await ada.offers()).toEqual(await ben.offers());
});

test('what an earlier version has left in the outbox is fitted to the rows as they are', async () => {
  const { id } = await ada.addOffer({ title: 'Shelves', state: 'draft' });
  const { id: other } = await ada.addOffer({ title: 'Hooks', state: 'draft' });
  const { id: third } = await ada.addOffer({ title: 'Pegs', state: 'draft' });
  for (const rowId of [id, other, third]) await ada.changeOffer(rowId, { state: 'ready' });
  // The latest fact serves as a template for those written by hand below. The list is copied in
  // reverse, so the company's own order stays as it is.
  const [last] = shared.twins.get(twinId)!.facts.toReversed();
  // The workbench is stopped before its tables are changed behind its back, and it reads the
  // entries when it starts again.
  await ada.backend.stop();
  using database = openDatabase(ada);
  const add = database.prepare(
    `INSERT INTO twin_outbox (twin_id, fact_id, fact_json, status, error_code, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, '', '')`,
  );
  // Puts a change into the outbox as if written before the row became 'ready': base version 1 is
  // the row as created. The error decides whether the entry starts as a conflict or as waiting.
  const leave = (factId: string, rowId: string, values: object, error: string | null = null) => {
    const actor = { ...last!.actor, instanceId: 'inst-ben' };
    // The part after ':row:' is the key of the row, so 'twin-1:row:offers:x' gives 'offers:x'.
    const fact = { ...envelope(last!), factId, entityKey: rowId.split(':row:')[1], payload: { values } };
    // A colleague has changed the row since.
    database
      .prepare(`UPDATE twin_confirmed_facts SET fact_json = json_set(fact_json, '$.actor', json(?))
        WHERE fact_json ->> '$.entityKey' = ? AND fact_json ->> '$.baseVersion' = 1`)
      .run(JSON.stringify(actor), fact.entityKey);
    const status = error ? 'conflict' : 'pending';
    add.run(twinId, factId, JSON.stringify({ ...fact, baseVersion: 1 }), status, error);
  };
  // Shelves was changed in its state only, so this amount fits and is sent. For Hooks both sides
  // wrote the state, which stays a conflict with the next change waiting behind it.
  leave('old-1', id, { amount: 9 });
  leave('old-2', other, { state: 'checked' }, 'BASE_VERSION_CONFLICT');
  leave('old-3', other, { state: 'draft' });
  // Stored as a conflict, although amount and state do not collide. It has to be compared again
  // and sent, or Pegs would never become 'Long pegs' with the amount 4.
  leave('old-4', third, { amount: 4 }, 'BASE_VERSION_CONFLICT');
  // One of these held everything back.
  leave('old-5', third, { title: 'Long pegs' }, 'SERVER_STARTING');
  const end = {
    ...envelope(last!),
    factId: 'old-6',
    type: 'execution.completed',
    payload: { requestId: 'x', resultFactIds: [] },
  };
  // Nobody gives up this entry below, and the status still becomes synced. So it must not remain
  // as an open conflict.
  add.run(twinId, end.factId, JSON.stringify(end), 'conflict', 'EXECUTION_CLAIM_LOST');
  ada = await openTeamWorkbench(company, MEMBER, twinId, { dataDir: ada.backend.dataDir });
  // The new title shows on the device as soon as it is read from the outbox, so the wait is for
  // its sync status.
  await waitUntil(async () => (await ada.offers())['Long pegs']?.syncStatus === 'synced', 10_000);
  expect(await ada.offers()).toMatchObject({
    Shelves: { state: 'ready', amount: 9 },
    Hooks: { state: 'draft', syncStatus: 'conflict' },
    'Long pegs': { state: 'ready', amount: 4 },
  });
  for (const factId of ['old-2', 'old-3']) await ada.twin(`DELETE /outbox/${factId}`);
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  expect((await ada.offers()).Hooks).toMatchObject({ state: 'ready' });
});

test('a company that was restored from a backup is followed, and what it has lost is kept', async () => {
  const { id } = await ada.addOffer({ title: 'Boards', amount: 1 });
  await ada.changeOffer(id, { title: 'Lost boards' });
  await ben.sync();
  const events = await ben.backend.events();
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  // This change builds on the fact that the company is about to lose.
  await ada.changeOffer(id, { amount: 2 });
  const twin = shared.twins.get(twinId)!;
  // Takes the newest fact, the title 'Lost boards', off the history. The others are still in
  // reverse order at this point.
  const [lost, ...before] = twin.facts.toReversed();
  // The order of the two properties matters: reverse() turns the array itself round, so the
  // projection after it is built from the oldest fact to the newest.
  Object.assign(twin, {
    facts: before.reverse(),
    projection: before.reduce(projectFact, createProjection()),
  });
  // Another fact has the same number now.
  const told = { ...envelope(lost!), factId: 'new-1', entityKey: 'offers:new', type: 'row.created' };
  // The history is as long as before, but its last number belongs to a different fact. A device
  // that compared numbers alone would miss the change.
  shared.accept(twinId, {
    ...told,
    baseVersion: undefined,
    payload: { values: { title: 'New' } },
  } as TwinFact);
  shared.disturbed.clear();
  await waitUntil(async () => (await ada.offers()).New);
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');

  // As after ten minutes.
  shared.disturbed.set(BEN.member_id, DISTURBANCES.down);
  await ben.backend.request('/api/team-twins/sync', { method: 'POST' });
  shared.disturbed.clear();
  const { content } = await events.next('agent_message');
  await waitUntil(async () => (await ben.status()).syncStatus === 'synced');
  // The message links to a file on his device, and the text of the link is its path.
  const file = /\[(.+)\]\(<.+>\)/.exec(content)?.[1] ?? '';
  // The file keeps what the company no longer has: when, by whom, in which table and row, and the
  // lost value. The row itself is called 'Boards' again and has the amount 2 from ada.
  expect(readFileSync(file, 'utf8')).toMatch(
    /\d{4}-\d\d-\d\d \d\d:\d\d · a colleague\nOffers · Lost boards\n {2}title: Lost boards\n$/,
  );
  const offers = await ben.offers();
  expect(offers).toMatchObject({ Boards: { amount: 2 }, New: {} });
  expect(offers).toEqual(await ada.offers());
});

test('what one member has not sent waits for them, and the next one on the same computer neither sees nor sends it', async () => {
  const { id } = await ada.addOffer({ title: 'Tables', amount: 1 });
  disturb('down');
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await ada.addOffer({ title: 'Unsent' });
  await ada.changeOffer(id, { amount: 2 });
  // Another member on the same device. Only the requests of the first member are disturbed, so
  // hers reach the company.
  const eve = { ...MEMBER, member_id: 'member-3', device_token: 'token-of-eve' };
  const events = await ada.backend.events();
  await join(ada.backend, company, eve);
  // The two are the new row 'Unsent' and the amount 2, both written while the company was out of
  // reach.
  await events.next('agent_message', ({ content }) => content.includes('never got 2 of the changes'));
  await waitUntil(async () => (await ada.status()).accessState === 'active');
  // The waiting changes are set aside with their member: the outbox is empty for Eve, and the row
  // shows the amount the company knows.
  expect((await ada.twin('GET /outbox')).items).toEqual([]);
  expect(await ada.status()).toMatchObject({ pending: 0, conflicts: 0 });
  expect(await ada.offers()).toMatchObject({ Tables: { amount: 1, syncStatus: 'synced' } });
  expect(await ada.offers()).not.toHaveProperty('Unsent');
  // Eve changes the row, too.
  expect(await ada.changeOffer(id, { title: 'Long tables' })).toMatchObject({ syncStatus: 'synced' });

  shared.disturbed.clear();
  // With the first member back, the two changes are sent under that member's name. Eve changed the
  // title and not the amount, so nothing collides.
  await join(ada.backend, company);
  await waitUntil(async () => (await ada.status()).syncStatus === 'synced');
  const told = shared.twins.get(twinId)!.facts.slice(-3);
  // The order shows that Eve's fact went out alone, and that the held changes followed in the
  // order they were written.
  expect(told.map(({ actor, payload }) => [actor.memberId, payload])).toEqual([
    ['member-3', { values: { title: 'Long tables' } }],
    [MEMBER.member_id, { values: { title: 'Unsent' } }],
    [MEMBER.member_id, { values: { amount: 2 } }],
  ]);
});

/**
 * Adds a dispose method to the connection so that it can be declared with 'using' and is closed at
 * the end of the block, also when a test fails there.
 */
function openDatabase({ backend }: TeamWorkbench) {
  const database = new Database(joinPath(backend.dataDir, 'db', 'morlith.db'));
  return Object.assign(database, { [Symbol.dispose]: () => void database.close() });
}

/**
 * Leaves out the four properties that an accepted fact has beyond the one sent, so that the rest
 * can serve as a template for a new fact. Callers must set their own fact id, since that of the
 * original is kept.
 */
function envelope({ companyId: _c, seq: _s, receivedAt: _r, contentHash: _h, ...fact }: AcceptedFact) {
  return fact;
}
