/*
 * Tests batches of agent work on rows of a shared table, run by two workbenches against one
 * company server and a scripted model. A batch asks for work at each row, and the tests watch its
 * end as an event, its notice to the user, and the requests in the company's projection. They
 * steer time by holding back answers of the model, and trouble by replacing the company's answers
 * to Ben through shared.disturbed. All tests use the same team, so each has to clear disturbances
 * and refused changes before the next one begins.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import type { CompanyServer, Handler } from '../../../testing/companyServer.ts';
import { BEN, type CompanyTwins, DISTURBANCES, join } from '../../../testing/companyTwins.ts';
import { askedIn } from '../../../testing/jobs.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';
import { openTeam, openTeamWorkbench, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';
import type { TwinFact } from '../../shared/records/twins.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let model: ModelServer;
let ada: TeamWorkbench;
let ben: TeamWorkbench;
const twinId = 'twin-1';

beforeAll(async () => {
  model = await startModelServer();
  ({ company, shared, ada, ben } = await openTeam(twinId, withModel(model)));
  // Both members bind the capability to an agent, so that either device can do the work itself.
  for (const one of [ada, ben]) {
    await one.twin('PUT /bindings/check', { itemType: 'agent', itemId: 'agent-001' });
  }
});
afterAll(async () => {
  await Promise.all([ada, ben].map(one => one?.[Symbol.asyncDispose]()));
  await model.close();
  await company[Symbol.asyncDispose]();
});
// Some tests leave the model with an answer that never comes, so the usual one is set again. The
// list of requests is emptied in place, so that isAbout looks only at those of the current test.
beforeEach(() => {
  model.requests.length = 0;
  model.answerAlways('{"state":"checked"}');
});

async function addRows(...titles: string[]): Promise<string[]> {
  const ids: string[] = [];
  // One after another, so that the ids stand in the order of the titles and the rows can be taken
  // apart by position.
  for (const title of titles) ids.push((await ada.addOffer({ title })).id);
  await ben.sync();
  return ids;
}

/**
 * The mapping writes the member state of the agent's output into the field state of the row, which
 * is why the tests look for 'checked' there.
 */
const start = (one: TeamWorkbench, rowIds: string[]) =>
  one.map(`POST /tables/${twinId}:table:offers/run-batch`, {
    ...{ mountId: `${twinId}:binding:check`, rowIds, outputMapping: { state: 'state' } },
  });

/** Starts a batch; answers how it ends and what the user reads of that. */
async function runBatch(one: TeamWorkbench, rowIds: string[]) {
  // Listening begins before the batch does, or the events of a quick one could be missed.
  const events = await one.backend.events();
  const { batchId } = await start(one, rowIds);
  // A batch reports in between as well. It has ended when each row has an entry: with a total of
  // 3, an event that lists 2 rows is passed over.
  const end = async () => {
    const isEnd = ({ action, detail }: any) =>
      action === 'batch' && detail.batchId === batchId && detail.rows.length === detail.total;
    const { detail } = await events.next('twin_execution_changed', isEnd);
    return detail;
  };
  const notices = () =>
    events.of('agent_message').flatMap(({ type, content }) => (type === 'agent_notice' ? content : []));
  return { end, notices };
}

/**
 * Read from the company's side, so this shows what has arrived there and not what a device
 * believes.
 */
const requests = () => Object.values(shared.twins.get(twinId)!.projection.requests);
/**
 * The company knows a row by the part after ':row:', while the routes take the whole id.
 */
const keyOf = (rowId: string) => rowId.split(':row:')[1]!;
/**
 * True once the model has been asked about the row, which tells the tests that work on it has
 * begun.
 */
const isAbout = (rowId: string) => model.requests.some(request => askedIn(request).includes(rowId));
/** What a notice says of each row that it names. */
const linesOf = (notice = '') =>
  Object.fromEntries([...notice.matchAll(/- \[(.+?)\]\(\S+\): (.+)/g)].map(([, title, why]) => [title, why]));

test('two members have work done at the same rows, and each row ends in a result for both', async () => {
  const rowIds = await addRows('One', 'Two', 'Three');
  // Ben starts two batches over the same rows, so three batches with three rows each must leave
  // nine completed requests.
  const batches = await Promise.all([runBatch(ada, rowIds), runBatch(ben, rowIds), runBatch(ben, rowIds)]);
  for (const { end } of batches) expect(await end()).toMatchObject({ done: 3, failed: 0 });
  const asked = requests().filter(({ entityKey }) => rowIds.map(keyOf).includes(entityKey));
  expect(asked.map(({ status }) => status)).toEqual(Array(9).fill('completed'));
  expect(batches.flatMap(({ notices }) => notices())).toEqual([]);
});

/** What a device tells the team that isn't there any more. */
const tell = (type: string, entityKey: string, payload: object, baseVersion?: number) =>
  shared.accept(twinId, {
    ...{ protocolVersion: 1, factId: randomUUID(), twinId, type, shellReleaseId: 'sha256:1', entityKey },
    ...{ baseVersion, payload, occurredAt: new Date().toISOString() },
    actor: { memberId: 'member-9', instanceId: 'inst-gone', kind: 'agent' },
  } as TwinFact);

test('a row at which somebody works is done after that, and holds up none of the others', async () => {
  const [busy, free] = (await addRows('Busy', 'Free')) as [string, string];
  const key = keyOf(busy);
  const asked = { actionKey: 'check', capabilityKey: 'check', idempotent: false };
  const requestId = tell('execution.requested', key, asked).factId;
  // Earlier versions take it for minutes.
  const leaseUntil = new Date(Date.now() + 5 * 60_000).toISOString();
  tell('execution.claimed', key, { requestId, leaseUntil }, 1);
  const { end } = await runBatch(ben, [busy, free]);
  // The free row must be finished while the other is still claimed; waiting for the end of the
  // batch here would never return, as only the next step frees the busy row.
  await waitUntil(async () => (await ben.offers()).Free?.state === 'checked');
  expect(isAbout(busy)).toBe(false);
  // The other member finishes without any result, so 'checked' in this row can only come from
  // Ben's own batch.
  tell('execution.completed', key, { requestId, resultFactIds: [] });
  expect(await end()).toMatchObject({ done: 2, failed: 0 });
  expect((await ben.offers()).Busy).toMatchObject({ state: 'checked' });
});

test('a row that somebody has left in the middle of work ends in a reason', async () => {
  const [left, free] = (await addRows('Left', 'Right')) as [string, string];
  const key = keyOf(left);
  const asked = { actionKey: 'check', capabilityKey: 'check', idempotent: false };
  const requestId = tell('execution.requested', key, asked).factId;
  // The claim lasts two seconds and nobody completes it, so it runs out while the batch is waiting
  // for the row.
  tell('execution.claimed', key, { requestId, leaseUntil: new Date(Date.now() + 2000).toISOString() }, 1);
  const { end, notices } = await runBatch(ben, [left, free]);
  expect(await end()).toMatchObject({ done: 1, failed: 1 });
  expect(notices().map(linesOf)).toEqual([{ Left: expect.stringContaining('was never finished') }]);
  // Neither the abandoned request nor the one from this batch may stay open, or the row would
  // still look as if work were due.
  await waitUntil(() =>
    requests().every(({ status, entityKey }) => entityKey !== key || status !== 'requested'),
  );
});

test('a row at which nothing can be done is given up at once, however long the others take', async () => {
  const [disputed, left, slow] = (await addRows('Disputed', 'Forgotten', 'Slow')) as [string, string, string];
  // Ben changes the row while cut off and Ada changes the same field meanwhile. Once he is back,
  // his change is refused and the row stands in conflict on his device.
  shared.disturbed.set(BEN.member_id, DISTURBANCES.down);
  await ben.changeOffer(disputed, { amount: 1 });
  await ada.changeOffer(disputed, { amount: 2 });
  shared.disturbed.clear();
  await waitUntil(async () => (await ben.offers()).Disputed?.syncStatus === 'conflict');
  const asked = { actionKey: 'check', capabilityKey: 'check', idempotent: false };
  const requestId = tell('execution.requested', keyOf(left), asked).factId;
  const leaseUntil = new Date(Date.now() + 200).toISOString();
  tell('execution.claimed', keyOf(left), { requestId, leaseUntil }, 1);
  // ISO times in UTC have the same length and order as text, so comparing the strings compares the
  // times. The claim must have run out before the batch begins.
  await waitUntil(() => new Date().toISOString() > leaseUntil);

  const { promise, resolve } = Promise.withResolvers<void>();
  // The model holds back its answer for the slow row until resolve is called, so that the batch
  // can't end before the test has looked at the others.
  model.answer([{ until: promise }, { text: '{"state":"checked"}' }]);
  const { end, notices } = await runBatch(ben, [disputed, left, slow]);
  await waitUntil(() => isAbout(slow));
  // The forgotten row also has a request from member-9, so only those of Ben are searched.
  const own = () => requests().filter(({ requestedBy }) => requestedBy.memberId === BEN.member_id);
  const statusOf = (rowId: string) => own().find(({ entityKey }) => entityKey === keyOf(rowId))?.status;
  // This has to happen before the slow row is let go: it shows that the row was given up without
  // waiting for the rest.
  await waitUntil(() => statusOf(left) === 'cancelled');
  resolve();
  expect(await end()).toMatchObject({ done: 1, failed: 2 });
  expect(notices().map(linesOf)).toEqual([
    {
      Disputed: 'this device has refused changes that must be settled first',
      Forgotten: expect.stringContaining('was never finished'),
    },
  ]);
  // Dropping the refused change settles the conflict, which would otherwise stay on Ben's device
  // for the tests that follow.
  for (const { factId } of (await ben.twin('GET /outbox')).items) await ben.twin(`DELETE /outbox/${factId}`);
  await ben.sync();
  // Even after a further sync the company has no request of Ben's for the disputed row.
  expect(statusOf(disputed)).toBeUndefined();
});

test('who was without a connection at the end of some work reads why nothing has come of it', async () => {
  const [rowId] = (await addRows('Corrected')) as [string];
  const { promise, resolve } = Promise.withResolvers<void>();
  model.answer([{ until: promise }, { text: '{"state":"checked"}' }]);
  const { end, notices } = await runBatch(ben, [rowId]);
  await waitUntil(() => isAbout(rowId));
  // The order matters: the agent is at work, Ben changes the very field that its output maps to,
  // and only then the connection goes and the model answers.
  await ben.changeOffer(rowId, { state: 'draft' });
  shared.disturbed.set(BEN.member_id, DISTURBANCES.down);
  resolve();
  expect(await end()).toMatchObject({ failed: 1 });
  shared.disturbed.clear();
  await waitUntil(async () => (await ben.status()).syncStatus === 'synced');
  const why = expect.stringContaining('somebody has changed these fields');
  expect(notices().map(linesOf)).toEqual([{ Corrected: why }]);
});

test('what somebody types into a row of the batch before its turn has come stays there', async () => {
  const rowIds = await addRows('First', 'Of Ada', 'Of Ben', 'Free too');
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holding the first answer keeps the other three rows waiting while both members type into two
  // of them. The rows without edits, 'First' and 'Free too', make up the 2 that are done.
  model.answer([{ until: promise }, { text: '{"state":"checked"}' }]);
  const { end, notices } = await runBatch(ben, rowIds);
  await waitUntil(() => isAbout(rowIds[0]!));
  await ada.changeOffer(rowIds[1]!, { state: 'draft' });
  await ben.changeOffer(rowIds[2]!, { state: 'draft' });
  resolve();
  expect(await end()).toMatchObject({ done: 2, failed: 2 });
  const offers = await ben.offers();
  expect([offers['Of Ada'], offers['Of Ben']]).toMatchObject([{ state: 'draft' }, { state: 'draft' }]);
  const why = expect.stringContaining('somebody has changed these fields');
  expect(notices().map(linesOf)).toEqual([{ 'Of Ada': why, 'Of Ben': why }]);
});

test('what was asked for without a connection is done by this device once that is back', async () => {
  const rowIds = await addRows('Far', 'Away');
  shared.disturbed.set(BEN.member_id, DISTURBANCES.down);
  // A sync is tried before the batch starts, so that the device has already met the broken
  // connection.
  await ben.backend.request('/api/team-twins/sync', { method: 'POST' });
  const { end } = await runBatch(ben, rowIds);
  // One request for each of the two rows is waiting to be sent; only then does the connection come
  // back.
  await waitUntil(async () => (await ben.status()).pending === 2);
  shared.disturbed.clear();
  expect(await end()).toMatchObject({ done: 2, failed: 0 });
  expect(await ben.offers()).toMatchObject({ Far: { state: 'checked' }, Away: { state: 'checked' } });
});

/**
 * Reading goes on as usual and POST is refused with 403, like a member who may look but not
 * change.
 */
const readOnly: Handler = (req, res, body) => {
  if (req.method !== 'POST') return shared.answer(req, res, body);
  res.writeHead(403, { 'Content-Type': 'application/json' });
  res.end('{"success":false,"code":"FORBIDDEN"}');
};

test.each(['execution.claimed', 'execution.completed'])('who may no longer tell %s reads why', async type => {
  const [rowId] = (await addRows('Shut')) as [string];
  // Looks into each body for the given type of fact. The first match is refused and switches Ben
  // to readOnly for all that follows, so the right to write is lost exactly at that step.
  shared.disturbed.set(BEN.member_id, (req, res, body) => {
    const isForbidden = String(body).includes(`"type":"${type}"`);
    if (isForbidden) shared.disturbed.set(BEN.member_id, readOnly);
    (isForbidden ? readOnly : shared.answer)(req, res, body);
  });
  const { end, notices } = await runBatch(ben, [rowId]);
  expect(await end()).toMatchObject({ failed: 1 });
  shared.disturbed.clear();
  expect(notices().map(linesOf)).toEqual([{ Shut: 'you may see this business, but not change it' }]);
});

test.each([
  ['the company refuses', readOnly, 'CHANGE_FORBIDDEN', '{"state":"checked"}'],
  ['the company has still to hear of', DISTURBANCES.down, '执行输出必须是 JSON 对象', 'Fine'],
] as const)('an end that %s is shown as a failure, with the reason', async (_, disturbance, error, text) => {
  const [rowId] = (await addRows('Alone')) as [string];
  shared.disturbed.set(BEN.member_id, (req, res, body) => {
    const fact = String(body);
    // Both kinds of end count: output that is a JSON object leads to a completed fact, while
    // 'Fine' isn't JSON and leads to a failed one.
    const isEnd = fact.includes(keyOf(rowId)) && /"type":"execution\.(completed|failed)"/.test(fact);
    if (isEnd) shared.disturbed.set(BEN.member_id, disturbance);
    (isEnd ? disturbance : shared.answer)(req, res, body);
  });
  model.answerAlways(text);
  const events = await ben.backend.events();
  const input = { outputMapping: { state: 'state' } };
  // Not awaited, as the event tells the end. The empty catch keeps a rejected call from failing
  // the test as an unhandled rejection.
  ben.twin('POST /executions/run', { rowId, capabilityKey: 'check', input }).catch(() => {});
  // Takes either outcome, so that an end wrongly shown as completed is caught by the check below
  // instead of being waited past.
  const isEnd = ({ action, detail }: any) =>
    /completed|failed/.test(action) && detail.entityKey === keyOf(rowId);
  const end = await events.next('twin_execution_changed', isEnd);
  shared.disturbed.clear();
  expect(end).toMatchObject({ action: 'failed', detail: { error } });
});

test('who may only read is told so once, and nothing is left to be cleared away', async () => {
  const rowIds = await addRows('Closed', 'Locked');
  shared.disturbed.set(BEN.member_id, readOnly);
  const { end, notices } = await runBatch(ben, rowIds);
  // The empty object asks just that a second row is listed; the code is checked at the first.
  expect(await end()).toMatchObject({ done: 0, failed: 2, rows: [{ error: 'CHANGE_FORBIDDEN' }, {}] });
  const why = 'you may see this business, but not change it';
  expect(notices().map(linesOf)).toEqual([{ Closed: why, Locked: why }]);
  // What the batch failed to send doesn't stay in the outbox. A change that Ben makes himself
  // does, as a conflict, and is dropped at the end.
  expect((await ben.twin('GET /outbox')).items).toEqual([]);
  expect(await ben.changeOffer(rowIds[0]!, { amount: 1 })).toMatchObject({
    syncStatus: 'conflict',
    isForbidden: true,
  });
  shared.disturbed.clear();
  for (const { factId } of (await ben.twin('GET /outbox')).items) await ben.twin(`DELETE /outbox/${factId}`);
});

test('a login that expires ends a batch, with one notice that says so', async () => {
  const rowIds = await addRows('Begun', 'Next', 'Last');
  // This promise never settles, so the first row stays in work until something else ends the
  // batch.
  model.answerAlways([{ until: new Promise(() => {}) }]);
  const { end, notices } = await runBatch(ben, rowIds);
  await waitUntil(() => isAbout(rowIds[0]!));
  // Taking Ben off the company's list ends his login in the middle of the work; joining again
  // below brings it back.
  company.members.splice(company.members.indexOf(BEN), 1);
  expect(await end()).toMatchObject({ cancelled: true, done: 0, failed: 3 });
  const why = 'the login at the company has expired';
  expect(notices().map(linesOf)).toEqual([{ Begun: why, Next: why, Last: why }]);
  expect(await ben.status()).toMatchObject({ isLoginExpired: true });
  await join(ben.backend, company, BEN);
  const asked = () => requests().filter(({ entityKey }) => rowIds.map(keyOf).includes(entityKey));
  await waitUntil(() => asked()[0]?.status === 'failed');
  // The array has to match in length too: only the row that was begun has a request, and its
  // failure arrives after the new login. The other two were never asked for.
  expect(asked()).toMatchObject([{ error: 'COMPANY_LOGIN_EXPIRED' }]);
  await waitUntil(async () => (await ben.status()).syncStatus === 'synced');
  // Syncing again must not tell the user the same a second time.
  expect(notices()).toHaveLength(1);
});

test('a batch that was killed names in one notice what was not done, and nobody does it later', async () => {
  const rowIds = await addRows('Done', 'In work', 'Waiting', 'To come');
  // The first row gets its answer and any other waits without end, so the kill finds one row done,
  // one in work and two not begun.
  model.answerAlways(request =>
    askedIn(request).includes(rowIds[0]!) ? '{"state":"checked"}' : [{ until: new Promise(() => {}) }],
  );
  await start(ben, rowIds);
  await waitUntil(() => isAbout(rowIds[1]!));
  // SIGKILL can't be handled, so the process has no chance to write down or report anything at its
  // end.
  await ben.backend.stop('SIGKILL');
  const options = { ...withModel(model), dataDir: ben.backend.dataDir };
  // The same data directory lets the new workbench find what the killed one had stored. It
  // replaces ben, so that later tests and afterAll use the one that runs.
  ben = await openTeamWorkbench(company, BEN, twinId, { ...options, prepare: undefined });
  const asked = () => requests().filter(({ entityKey }) => rowIds.map(keyOf).includes(entityKey));
  await waitUntil(() => asked().every(({ status }) => !/requested|claimed/.test(status)));
  await waitUntil(async () => (await ben.status()).syncStatus === 'synced');
  const { messages } = await ben.backend.json('/api/messages/history?type=system');
  // Keeps notices that name either of two unfinished rows, so a second notice would show up here.
  // 'Done' must not be among the lines, since toEqual allows no further ones.
  const told = messages
    .map(({ content }: any) => linesOf(content))
    .filter((lines: object) => 'To come' in lines || 'In work' in lines);
  const why = 'the workbench was closed before it came to this';
  expect(told).toEqual([
    { 'In work': 'the workbench was closed while it worked on this', Waiting: why, 'To come': why },
  ]);
});

test('a batch that was killed names no row that a colleague has done since', async () => {
  const [busy, own] = (await addRows('Of Cem', 'Of Ben')) as [string, string];
  const key = keyOf(busy);
  const asked = { actionKey: 'check', capabilityKey: 'check', idempotent: false };
  // Claims a request for five minutes and returns the function that completes it, so that a test
  // can decide when the work ends.
  const take = (requestId: string) => {
    const leaseUntil = new Date(Date.now() + 5 * 60_000).toISOString();
    tell('execution.claimed', key, { requestId, leaseUntil }, 1);
    return () => tell('execution.completed', key, { requestId, resultFactIds: [] });
  };
  const finish = take(tell('execution.requested', key, asked).factId);
  model.answerAlways([{ until: new Promise(() => {}) }]);
  await start(ben, [busy, own]);
  await waitUntil(() => isAbout(own));
  await ben.backend.stop('SIGKILL');
  finish();
  // While Ben's workbench is down, the colleague also takes the request that Ben left waiting for
  // this row, and completes it at once through the second call.
  take(requests().find(({ entityKey, status }) => entityKey === key && status === 'requested')!.requestId)();

  const { dataDir } = ben.backend;
  ben = await openTeamWorkbench(company, BEN, twinId, { ...withModel(model), dataDir, prepare: undefined });
  const notices = async () => {
    const { messages } = await ben.backend.json('/api/messages/history?type=system');
    return messages.map(({ content }: any) => linesOf(content));
  };
  // The notice about Ben's own row has to be there first; before that, the absence of 'Of Cem'
  // would prove nothing.
  await waitUntil(async () => (await notices()).some((lines: object) => 'Of Ben' in lines));
  expect((await notices()).filter((lines: object) => 'Of Cem' in lines)).toEqual([]);
});
