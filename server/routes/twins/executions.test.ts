/*
 * Drives two backends of one team, Ada's and Ben's, against one company server and a scripted
 * model, and checks how work on table rows is requested, claimed, run and ended. Requests, claims
 * and row values travel as facts to the company, whose projection the tests read through `shared`,
 * and a sync brings them to the other backend. Many tests hold the model's answer behind a
 * promise, act in the gap and then let go. Others put a function into `shared.disturbed` that
 * cuts, delays or alters the exchange of one member. Bindings and duties outlive a single test, so
 * the order of the tests matters.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import { type CompanyServer, MEMBER } from '../../../testing/companyServer.ts';
import { BEN, type CompanyTwins } from '../../../testing/companyTwins.ts';
import { addJob, askedIn, markerIn } from '../../../testing/jobs.ts';
import { type ModelAnswer, type ModelServer, startModelServer } from '../../../testing/modelServer.ts';
import { openTeam, openTeamWorkbench, type TeamWorkbench } from '../../../testing/teamWorkbench.ts';
import type { TwinActor, TwinFact } from '../../shared/records/twins.ts';

let company: CompanyServer;
let shared: CompanyTwins;
let model: ModelServer;
let ada: TeamWorkbench;
/**
 * Replaced when a test restarts Ben's backend, so helpers take the workbench as an argument or
 * read this variable at the time of the call. A copy kept from before would point to a stopped
 * process.
 */
let ben: TeamWorkbench;
const twinId = 'twin-1';

beforeAll(async () => {
  model = await startModelServer();
  ({ company, shared, ada, ben } = await openTeam(twinId, withModel(model)));
  // Later tests rely on this binding, both by its key `check` and as the mount
  // `twin-1:binding:check`.
  await ben.twin('PUT /bindings/check', { itemType: 'agent', itemId: 'agent-001' });
});
afterAll(async () => {
  // The workbenches go first, while the model and the company that they talk to still run. The
  // `?.` covers a setup that failed before they were opened.
  await Promise.all([ada, ben].map(one => one?.[Symbol.asyncDispose]()));
  await model.close();
  await company[Symbol.asyncDispose]();
});
beforeEach(() => {
  // Tests count the model's requests from zero and wait for the first one, so what an earlier test
  // has sent must not be left in the list.
  model.requests.length = 0;
  model.answerAlways('{"state":"checked"}');
});

/**
 * Builds the full id of a column: `field('title')` is `twin-1:field:offers:title`. Facts carry the
 * short key instead, as in `{ amount: 7 }`.
 */
const field = (key: string) => `${twinId}:field:offers:${key}`;
/**
 * In an output mapping the key is the column to fill and the value is the member of the model's
 * JSON to take. With `{ amount: 'price' }`, the answer `{"price":7}` puts 7 into `amount`.
 */
const work = { capabilityKey: 'check', input: { outputMapping: { state: 'state' } } };
/**
 * Reads the company's view, not that of a workbench, so a request is undefined here until its fact
 * has arrived.
 */
const requestOf = (id: string) => shared.twins.get(twinId)!.projection.requests[id];
/**
 * A request that the company doesn't know yet counts as `requested`, so waiting goes on until it
 * has come in and has left both open states. It may have failed or been cancelled as well as
 * completed.
 */
const ended = (id: string) =>
  waitUntil(() => !/requested|claimed/.test(requestOf(id)?.status ?? 'requested'));

/** Takes the duty for one's own device, or gives it to somebody. */
async function takeDuty(one: TeamWorkbench, by = one): Promise<void> {
  // The identity comes from the device that gets the duty, while the request is sent by `by`. With
  // two different workbenches this is one member assigning another.
  const { memberId, instanceId } = (await one.backend.json('/api/team-twins')).identity;
  const answer = await by.twin('PUT /responsibilities/check', { memberId, instanceId });
  expect(answer).toMatchObject({ success: true, syncStatus: 'synced' });
}

test('what one member asks for is done on the device of who is on duty, and told to all', async () => {
  const { id: rowId } = await ada.addOffer({ title: 'Chairs', state: 'draft' });
  // Nobody puts the agents of somebody else to work.
  await takeDuty(ben, ada);
  const { requestId, syncStatus } = await ada.twin('POST /executions', { rowId, ...work });
  expect(syncStatus).toBe('synced');
  await ben.sync();
  // Ben's device knows of the request and of his duty by now, yet the model has heard nothing: a
  // duty given by somebody else starts no work.
  expect([requestOf(requestId)?.status, model.requests]).toEqual(['requested', []]);

  // The same duty, taken by Ben himself, is what sets the waiting request going. The test never
  // calls the run route.
  await takeDuty(ben);
  await ended(requestId);
  expect(requestOf(requestId)).toMatchObject({
    status: 'completed',
    completedBy: { memberId: BEN.member_id },
  });
  expect(model.requests).toHaveLength(1);
  await ada.sync();
  expect((await ada.offers()).Chairs).toMatchObject({ state: 'checked' });
  const { requests, responsibilities } = await ada.twin('GET /executions');
  // The id of a request is the id of the fact that asked for it, so the time to expect is the one
  // at which the company received that fact.
  const requestedAt = shared.twins.get(twinId)!.facts.find(({ factId }) => factId === requestId)!.receivedAt;
  expect(requests).toMatchObject([{ requestId, rowId, status: 'completed', claim: null, requestedAt }]);
  expect(responsibilities).toMatchObject([{ capabilityKey: 'check', memberId: BEN.member_id }]);
});

/**
 * `options` come last and replace whole members: `{ input: {} }` drops the output mapping
 * altogether instead of merging with it.
 */
const run = (one: TeamWorkbench, rowId: unknown, options: object = {}) =>
  one.twin('POST /executions/run', { rowId, ...work, ...options });

test.each([
  ['SIGKILL', true, 'completed'],
  ['SIGTERM', true, 'completed'],
  ['SIGKILL', false, 'failed'],
] as const)(
  'work that ended with %s, repeatable: %s, is %s after the next start',
  async (signal, idempotent, status) => {
    const { id: rowId } = await ben.addOffer({ title: `${signal} ${idempotent}` });
    // The promise never settles, so the job hangs in its first model call until the process is
    // stopped. A call made after the restart gets the default answer of `beforeEach`.
    model.answer([{ until: new Promise(() => {}) }]);
    // Stopping the backend breaks this request off. Without the empty catch, the rejection would
    // be unhandled and could fail the test run.
    void run(ben, rowId, { idempotent }).catch(() => {});
    await waitUntil(() => model.requests.length === 1);
    await ben.backend.stop(signal);
    // Taking the first claim works only while no other claim is open at the company, so earlier
    // tests must have ended theirs.
    const { requestId, leaseUntil } = Object.values(shared.twins.get(twinId)!.projection.claims)[0]!;
    expect(requestOf(requestId)).toMatchObject({ status: 'claimed' });
    // Longer than any job, and for what nobody may repeat, a day.
    const minutes = (Date.parse(leaseUntil) - Date.now()) / 60_000;
    // Rounding absorbs the seconds since the claim was made: 94.9 minutes left counts as 95. Work
    // that can't be repeated gets 24 * 60 = 1440.
    expect(Math.round(minutes)).toBe(idempotent ? 95 : 24 * 60);
    // The same data directory lets the new process find what the stopped one has left behind.
    // Assigning to `ben` hands the new workbench to all tests that follow.
    ben = await openTeamWorkbench(company, BEN, twinId, {
      ...withModel(model),
      dataDir: ben.backend.dataDir,
    });
    await ended(requestId);
    expect(requestOf(requestId)).toMatchObject({ status });
    // Repeatable work asks the model twice, once before the stop and once after the start. The
    // other kind is ended as failed without a second call.
    expect(model.requests).toHaveLength(idempotent ? 2 : 1);
  },
);

// The batch below reads `title` and fills in `state`. A new `amount` touches neither, so the
// result goes in; a change to either of the other two keeps it out.
test.each([
  ['another field', { amount: 5 }, true],
  ['the field that it fills in', { state: 'ready' }, false],
  ['what it was made from', { title: 'Red lamps' }, false],
])('a result is written unless a colleague has changed %s meanwhile', async (name, change, isWritten) => {
  const { id: rowId } = await ben.addOffer({ title: 'Lamps', state: 'draft' });
  await ada.sync();
  const { promise, resolve } = Promise.withResolvers<void>();
  // Both steps belong to one answer: the model first waits for the promise, then sends the text.
  // The colleague's change fits in between.
  model.answer([{ until: promise }, { text: '{"state":"checked"}' }]);
  // Opened before the batch starts, so that its end can't pass unheard.
  const events = await ben.backend.events();
  const mapping = { outputMapping: work.input.outputMapping, inputMapping: { title: field('title') } };
  const body = { ...mapping, mountId: `${twinId}:binding:check`, rowIds: [rowId] };
  expect(await ben.map(`POST /tables/${twinId}:table:offers/run-batch`, body)).toMatchObject({ total: 1 });
  // Once the model has been asked, the job has already taken its input from the row. Changing the
  // row earlier would only give the job a newer title to start from.
  await waitUntil(() => model.requests.length === 1);
  await ada.changeOffer(rowId, change);
  resolve();
  const { detail } = await events.next('twin_execution_changed', ({ action }) => action === 'batch');
  // `name` stands on both sides only so that a failure shows which case it was. `Number` turns the
  // flag into the count for a batch of one row.
  expect([name, detail]).toMatchObject([name, { done: Number(isWritten), failed: Number(!isWritten) }]);
  // Later spreads win, and spreading `false` adds nothing. For the title case this gives `Red
  // lamps` and `draft`, for the amount case `Lamps`, 5 and `checked`.
  const values = { title: 'Lamps', state: 'draft', ...change, ...(isWritten && { state: 'checked' }) };
  const { row } = await ben.map(`GET /rows/${rowId}`);
  expect(row.values).toMatchObject(
    Object.fromEntries(Object.entries(values).map(([key, value]) => [field(key), value])),
  );
  // What others of these tests have left may be told at any time.
  const refused = events
    .of('agent_message')
    .flatMap(({ content }) => /\[(.+?)\].*somebody has changed/.exec(content)?.[1] ?? []);
  // The message names the row by its present title, so the title case expects `Red lamps`, not the
  // `Lamps` that the job began with.
  expect(refused).toEqual(isWritten ? [] : [values.title]);
});

/** What another device tells the team. */
const told = (
  factId: string,
  type: string,
  entityKey: string,
  payload: object,
  baseVersion?: number,
  actor: TwinActor = { memberId: 'member-1', instanceId: 'inst-gone', kind: 'agent' },
) =>
  shared.accept(twinId, {
    ...{ protocolVersion: 1, factId, twinId, type, shellReleaseId: 'sha256:1', entityKey, baseVersion },
    ...{ payload, actor, occurredAt: new Date().toISOString() },
  } as TwinFact);

/**
 * Cuts Ada off from the company while the callback runs; its parameter `work` hides the constant
 * of that name. The sync at the start lets her backend run into the cut before anything else
 * happens. What she does meanwhile goes out with the sync at the end, after whatever others have
 * told the company by then.
 */
const offline = async (work: () => Promise<unknown>) => {
  shared.disturbed.set(MEMBER.member_id, request => void request.socket.destroy());
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  await work();
  shared.disturbed.clear();
  await ada.sync();
};

/** An agent of Ben's computer that doesn't do the work. */
async function writeAsOther(rowId: string, values: object): Promise<void> {
  // The company keys its entities by the part after `:row:`, while the API uses the whole row id.
  const key = rowId.split(':row:')[1]!;
  const { memberId, instanceId } = (await ben.backend.json('/api/team-twins')).identity;
  // The present version serves as the base, so the company sees a write that knows the latest
  // state. It is also part of the fact id, which keeps two writes to one row apart.
  const { version } = shared.twins.get(twinId)!.projection.entities[key]!;
  const actor = { memberId, instanceId, kind: 'agent' } as const;
  // This goes straight to the company under Ben's identity, so his own backend learns of it only
  // through a sync.
  told(`other-${version}-${key}`, 'row.values_updated', key, { values }, version, actor);
}

/**
 * Three moments around one request: `before` it is made, with Ada offline; `after` it is made but
 * ahead of the work; and `during` the work, while the model's answer is held back.
 */
interface Writing {
  before?: (rowId: string) => Promise<unknown>;
  after?: (rowId: string) => Promise<unknown>;
  during?: (rowId: string) => Promise<unknown>;
}

// The number is the amount that the row must end with: 7 comes from the model, so the result was
// written, and 99 is what somebody else put there.
test.each<[string, number, Writing]>([
  [
    'stays out where somebody has typed since it was asked for',
    99,
    { after: id => ben.changeOffer(id, { amount: 99 }) },
  ],
  [
    'replaces what an agent has written before the work began',
    7,
    { after: id => writeAsOther(id, { amount: 99 }) },
  ],
  [
    'stays out where another agent has written during the work',
    99,
    { during: id => writeAsOther(id, { amount: 99 }) },
  ],
  [
    'replaces what whoever asked had typed before, also if both went out later',
    7,
    { before: id => ada.changeOffer(id, { amount: 5 }) },
  ],
  [
    'stays out where a colleague had typed whom the one who asked had not heard of',
    99,
    {
      // Ada's title change and her request both wait on her device while Ben's 99 reaches the
      // company. His change is thus older than the request in order of arrival, though she
      // couldn't have known of it when she asked.
      before: async id => {
        await ada.changeOffer(id, { title: 'Long ropes' });
        await ben.changeOffer(id, { amount: 99 });
      },
    },
  ],
])('a result %s', async (_name, amount, { before, after, during }) => {
  // Ben isn't on duty.
  await takeDuty(ada);
  const { id: rowId } = await ada.addOffer({ title: 'Ropes', amount: 1 });
  await ben.sync();
  let requestId = '';
  const ask = async () => {
    await before?.(rowId);
    const asked = { rowId, capabilityKey: 'check', input: { outputMapping: { amount: 'price' } } };
    ({ requestId } = await ada.twin('POST /executions', asked));
  };
  // With a `before`, the change and the request are both made offline and go out in the one sync
  // that ends `offline`.
  await (before ? offline(ask) : ask());
  await after?.(rowId);
  const { promise, resolve } = Promise.withResolvers<void>();
  model.answer([{ until: promise }, { text: '{"price":7}' }]);
  // Ben isn't on duty, so he has to start the request by its id. The call isn't awaited here
  // because it can't return before the model's answer is let go.
  const running = ben.twin(`POST /executions/${requestId}/run`);
  await waitUntil(() => model.requests.length === 1);
  await during?.(rowId);
  resolve();
  expect(await running).toMatchObject({ success: amount === 7 });
  // Writes made by `writeAsOther` have passed Ben's backend by, so his copy has to catch up before
  // the row is read.
  await ben.sync();
  expect((await ben.map(`GET /rows/${rowId}`)).row.values[field('amount')]).toBe(amount);
});

test('a job of this device works for the team, and its place is free once it is deleted', async () => {
  const { id: jobId } = await addJob(ben.backend, [{ title: 'Price', description: 'Find it for {{title}}' }]);
  await ben.twin('PUT /bindings/price', { itemType: 'workflow', itemId: jobId });
  const { id: rowId } = await ben.addOffer({ title: 'Shelves' });
  // The price is 7 only if `{{title}}` was filled in from `vars`; an unfilled placeholder gives 0
  // and fails the check of the row below.
  model.answerAlways(request => {
    const title = /Find it for (\w+)/.exec(askedIn(request))?.[1];
    return `{"price": ${title === 'Shelves' ? 7 : 0}}\n${markerIn(request)}\nstatus: complete\nmessage: Done`;
  });
  const input = { vars: { title: 'Shelves' }, outputMapping: { amount: 'price' } };
  const result = await run(ben, rowId, { capabilityKey: 'price', input });
  expect(result).toMatchObject({ success: true, status: 'completed' });
  expect((await ben.offers()).Shelves).toMatchObject({ amount: 7 });
  // Deletes what the path names and returns the capabilities that are still bound afterwards.
  const free = async (path: string) => {
    await ben.backend.request(path, { method: 'DELETE' });
    return (await ben.twin('GET /bindings')).bindings.map(({ capabilityKey }: any) => capabilityKey);
  };
  // The workflow of an app outlives it.
  await ben.backend.json(`/api/apps/${jobId}/publish`, { method: 'PUT', body: { title: 'Prices' } });
  await ben.twin('PUT /bindings/print', { itemType: 'app', itemId: jobId });
  // Deleting the app frees only `print`, although `price` is bound to a job with the same id.
  // `price` goes with the job itself, and later tests need it free to bind it to jobs of their
  // own.
  expect(await free(`/api/apps/${jobId}`)).toEqual(['check', 'price']);
  expect(await free(`/api/jobs/${jobId}`)).toEqual(['check']);
});

test('agents write into the rows of the team themselves', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Desks' });
  const call = (name: string, args: object): ModelAnswer => [{ toolCall: { name, arguments: args } }];
  const table = { table_id: `${twinId}:table:offers` };
  // Four answers in turn. The first three call tools, and the result of each call is the last
  // message of the next request. The listing filters by the amount 3, so it finds the row only if
  // the update before it has worked.
  model.answer(
    call('update_table_row', { row_id: rowId, values_json: JSON.stringify({ [field('amount')]: 3 }) }),
    call('list_table_rows', { ...table, filters_json: JSON.stringify({ [field('amount')]: 3 }) }),
    call('claim_table_rows', { ...table, field_id: field('state'), from_state: 'draft', to_state: 'ready' }),
    '{"price":7}',
  );
  const input = { outputMapping: { amount: 'price' } };
  expect(await run(ben, rowId, { input })).toMatchObject({ success: true, output: '{"price":7}' });
  const answers = model.requests.map(({ body }) => body.messages.at(-1).content);
  // The first request ends with the prompt, not with a tool result, so it is left out.
  expect(answers.slice(1)).toEqual([
    `Row ${rowId} updated.`,
    expect.stringContaining(rowId),
    expect.stringContaining('requires an accepted execution claim'),
  ]);
  const row = shared.twins.get(twinId)!.projection.entities[rowId.split(':row:')[1]]!;
  // The agent wrote 3 through the tool and its result then wrote 7: an agent's own write during
  // the work doesn't keep its result out.
  expect(row).toMatchObject({ values: { amount: 7 }, updatedBy: { kind: 'agent', memberId: BEN.member_id } });
});

test('work that somebody has taken and never ended is done again, and frees the row', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Doors' });
  const key = rowId.split(':row:')[1];
  // Request and claim come from an instance that has no backend here, so nobody will ever end
  // them. The fact id `left` doubles as the request id that the claim names.
  told('left', 'execution.requested', key, { actionKey: 'check', capabilityKey: 'check', idempotent: false });
  // Half a second lets the test outwait the lease.
  const leaseUntil = new Date(Date.now() + 500).toISOString();
  told('taken', 'execution.claimed', key, { requestId: 'left', leaseUntil }, 1);
  await waitUntil(() => Date.now() > Date.parse(leaseUntil));
  // Even with the lease over, the abandoned work may have been half done and wasn't marked as
  // repeatable. A plain run at this row is therefore refused until one comes that says it may be
  // repeated.
  expect(await run(ben, rowId)).toMatchObject({ success: false, code: 'EXECUTION_REVIEW_REQUIRED' });
  expect(await run(ben, rowId, { idempotent: true })).toMatchObject({ success: true });
  await ended('left');
  expect(requestOf('left')).toMatchObject({ status: 'failed', failedBy: { memberId: BEN.member_id } });
  // The old request was closed as failed and its work was done under a new one, so no prompt may
  // carry the old id.
  expect(model.requests.some(request => askedIn(request).includes('：left'))).toBe(false);
});

test('an end that comes when the claim has run out holds nothing back', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Gates' });
  // Only the fact that reports completion is turned down; the request and the claim before it pass
  // through as usual.
  shared.disturbed.set(BEN.member_id, (req, res, body) => {
    if (String(body).includes('execution.completed')) {
      res.writeHead(409, { 'Content-Type': 'application/json' });
      res.end('{"success":false,"code":"EXECUTION_CLAIM_LOST"}');
    } else shared.answer(req, res, body);
  });
  const result = await run(ben, rowId, { input: {} });
  expect(result).toMatchObject({ success: false, syncStatus: 'conflict', code: 'EXECUTION_CLAIM_LOST' });
  // The refused end is neither kept as a conflict nor queued for another try. Left in the outbox,
  // it would count in one of these two numbers.
  expect(await ben.status()).toMatchObject({ conflicts: 0, pending: 0 });
  shared.disturbed.clear();
});

test('nothing is done at a row whose own change waits', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Walls', state: 'draft' });
  await ada.sync();
  // `price` has no binding at this point, so the request stays open until the test binds it and
  // starts the run by hand.
  const { requestId } = await ada.twin('POST /executions', { rowId, capabilityKey: 'price' });
  const key = rowId.split(':row:')[1];
  await ben.sync();
  // Lets the colleague in once only, just ahead of Ben's first change. Ben's change is still
  // passed on, but by then the row has moved past the version it was based on.
  let isFaster = true;
  shared.disturbed.set(BEN.member_id, (req, res, body) => {
    if (isFaster && String(body).includes('values_updated')) {
      isFaster = false;
      told('faster-2', 'row.values_updated', key, { values: { state: 'ready' } }, 1);
    }
    shared.answer(req, res, body);
  });
  expect(await ben.changeOffer(rowId, { state: 'checked' })).toMatchObject({ syncStatus: 'conflict' });
  shared.disturbed.clear();
  const { id: jobId } = await addJob(ben.backend, [{ title: 'Price' }]);
  await ben.twin('PUT /bindings/price', { itemType: 'workflow', itemId: jobId });
  expect(await ben.twin(`POST /executions/${requestId}/run`)).toMatchObject({ code: 'ROW_SYNC_REQUIRED' });
  // Ben's rejected change still sits in his outbox. It is removed here because a later test
  // expects that outbox to be empty.
  const [{ factId }] = (await ben.twin('GET /outbox')).items;
  await ben.twin(`DELETE /outbox/${factId}`);
  // Also frees `price`, which later tests count on being unbound.
  await ben.backend.request(`/api/jobs/${jobId}`, { method: 'DELETE' });
});

test('an agent hears that a colleague was faster, and can do it again', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Bins', state: 'draft' });
  const key = rowId.split(':row:')[1];
  let isFaster = true;
  shared.disturbed.set(BEN.member_id, (req, res, body) => {
    if (isFaster && String(body).includes('values_updated')) {
      isFaster = false;
      const { fact } = JSON.parse(String(body));
      // Copying Ben's fact keeps its base version, so the company accepts the colleague's write
      // exactly where it would have accepted his. When his own arrives a moment later, that base
      // is out of date.
      const actor = { ...fact.actor, memberId: 'member-1', instanceId: 'inst-ada' };
      shared.accept(twinId, { ...fact, actor, factId: 'faster', payload: { values: { state: 'ready' } } });
    }
    shared.answer(req, res, body);
  });
  const change = {
    name: 'update_table_row',
    arguments: {
      row_id: rowId,
      values_json: JSON.stringify({ [`${twinId}:field:offers:state`]: 'checked' }),
    },
  };
  // The same call is made twice: the first meets the colleague's change and fails, the second is
  // based on the row as it is now and goes through.
  model.answer([{ toolCall: change }], [{ toolCall: change }], 'Done.');
  expect(await run(ben, rowId, { input: {} })).toMatchObject({ success: true });
  shared.disturbed.clear();
  const [, first, second] = model.requests.map(({ body }) => body.messages.at(-1).content);
  expect(first).toMatch(/^Error updating row: nothing was changed, as a colleague/);
  expect(second).toContain(`Row ${rowId} updated.`);
  expect(shared.twins.get(twinId)!.projection.entities[key]).toMatchObject({ values: { state: 'checked' } });
  // Unlike a change typed by a person, the refused write of an agent isn't kept waiting: the agent
  // has been told and has already tried again.
  expect((await ben.twin('GET /outbox')).items).toEqual([]);
});

test('who works on a request can cancel it', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Beds' });
  model.answer([{ until: new Promise(() => {}) }]);
  const running = run(ben, rowId);
  await waitUntil(() => model.requests.length === 1);
  const { requestId } = Object.values(shared.twins.get(twinId)!.projection.claims)[0]!;
  // Ada asked for nothing and doesn't work on it, so she can't cancel. Either code will do, as the
  // test doesn't sync her backend first.
  const refused = await ada.twin(`POST /executions/${requestId}/cancel`);
  expect(refused).toMatchObject({ success: false, code: expect.stringMatching(/NOT_CANCELLABLE|NOT_FOUND/) });
  const answer = await ben.twin(`POST /executions/${requestId}/cancel`);
  // The answer comes before the work has stopped; the final state is the one that the pending run
  // returns.
  expect(answer).toEqual({ success: true, status: 'cancelling' });
  expect(await running).toMatchObject({ success: false, status: 'cancelled', syncStatus: 'synced' });
  expect(requestOf(requestId)).toMatchObject({ status: 'cancelled', cancellationReason: '用户取消执行' });
});

test('while the company is slow, nobody waits for a change, and what is to be done now is done', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Stools' });
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds back each exchange between Ben and the company until the promise resolves, then answers
  // it normally. Nothing is lost, only late.
  shared.disturbed.set(BEN.member_id, async (...exchange) => {
    await promise;
    shared.answer(...exchange);
  });
  const running = run(ben, rowId);
  const added = await ben.addOffer({ title: 'Benches' });
  // The change returns while the company is still silent. `pending` without an `error` means that
  // it is kept and will be sent, not that it failed.
  expect(added).toMatchObject({ success: true, syncStatus: 'pending' });
  expect(added).not.toHaveProperty('error');
  resolve();
  expect(await running).toMatchObject({ success: true, status: 'completed' });
  shared.disturbed.clear();
  expect((await ben.offers()).Benches).toMatchObject({ syncStatus: 'synced' });
});

test('a claim whose answer was lost is worked on, once', async () => {
  const { id: rowId } = await ben.addOffer({ title: 'Sofas' });
  const { requestId } = await ben.twin('POST /executions', { rowId, ...work, idempotent: true });
  let isDeaf = false;
  // The company takes the claim, but the answer never gets back. `isDeaf` stays set, so any later
  // exchange is cut too and Ben can't find out until the disturbance is cleared.
  shared.disturbed.set(BEN.member_id, (req, res, body) => {
    if (String(body).includes('execution.claimed')) {
      shared.accept(twinId, JSON.parse(String(body)).fact);
      isDeaf = true;
    }
    if (isDeaf) req.socket.destroy();
    else shared.answer(req, res, body);
  });
  const lost = await ben.twin(`POST /executions/${requestId}/run`);
  expect(lost).toMatchObject({ success: false, runnerStarted: false, code: 'EXECUTION_FAILED' });
  shared.disturbed.clear();
  // This sync tells Ben that his claim stands after all. The work then begins by itself, with no
  // second call to the run route.
  await ben.sync();
  await ended(requestId);
  expect(requestOf(requestId)).toMatchObject({ status: 'completed' });
  // One request in all: the failed call must not have started a job that the sync then starts
  // again.
  expect(model.requests).toHaveLength(1);
});

// In order: nothing names a capability, the mount doesn't fit this table, the capability doesn't
// exist, and the capability exists but the filter matches no row.
test.each([
  [{}, 'capabilityKey or team binding mountId required'],
  [{ mountId: 'mount-1' }, 'mount cannot drive this team table'],
  [{ capabilityKey: 'none' }, '壳中不存在能力：none'],
  [{ capabilityKey: 'check', filters: { title: 'none' } }, '没有匹配的团队业务行'],
])('a batch with %j is refused', async (body, error) => {
  const answer = await ada.map(`POST /tables/${twinId}:table:offers/run-batch`, body);
  expect(answer).toMatchObject({ success: false, error });
});

test('rows that nobody here can work on are left to who is on duty', async () => {
  await takeDuty(ben);
  const titles = ['One', 'Two'];
  const rowIds = [];
  for (const title of titles) rowIds.push((await ada.addOffer({ title })).id);
  const events = await ada.backend.events();
  const body = { mountId: `${twinId}:binding:check`, rowIds, outputMapping: { state: 'state' } };
  expect(await ada.map(`POST /tables/${twinId}:table:offers/run-batch`, body)).toMatchObject({
    success: true,
    total: 2,
  });
  const batch = await events.next(
    'twin_execution_changed',
    ({ action, detail }) => action === 'batch' && detail.done === 2,
  );
  // For rows handed to somebody else, `done` means that the request was made, not that the work is
  // finished, hence the status `requested`.
  expect(batch.detail).toMatchObject({ failed: 0, rows: [{ status: 'requested' }, { status: 'requested' }] });
  // The work itself happens on Ben's device after Ada's batch has ended, so its results have to be
  // waited for separately.
  await waitUntil(async () => {
    const offers = await ben.offers();
    return titles.every(title => offers[title]?.state === 'checked');
  });
});

test('a batch goes on when one of its rows has been deleted, and names that one at its end', async () => {
  const rowIds: string[] = [];
  for (const title of ['First', 'Gone', 'Last']) rowIds.push((await ben.addOffer({ title })).id);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Only the first row is held up. The other rows get the default answer of `beforeEach`.
  model.answer([{ until: promise }, { text: '{"state":"checked"}' }]);
  const events = await ben.backend.events();
  const body = { ...work.input, mountId: `${twinId}:binding:check`, rowIds };
  await ben.map(`POST /tables/${twinId}:table:offers/run-batch`, body);
  await waitUntil(() => model.requests.length === 1);
  // The batch is still busy with the first row, so the second disappears after the batch was
  // accepted but before its turn.
  await ben.map(`DELETE /rows/${rowIds[1]}`);
  resolve();
  const { detail } = await events.next(
    'twin_execution_changed',
    ({ action, detail }) => action === 'batch' && detail.rows.length === 3,
  );
  // The rows keep the order of `rowIds`, so the error belongs in the middle. The empty objects
  // match any entry.
  expect(detail).toMatchObject({ done: 2, failed: 1, rows: [{}, { error: 'TEAM_ROW_MISSING' }, {}] });
  const { content } = events.of('agent_message').at(-1);
  expect(content).toContain(`[Gone](#row/${twinId}:table:offers/${rowIds[1]}): the row has been deleted`);
});

test('whoever has asked for work hears that nothing came of it on the computer of a colleague', async () => {
  await takeDuty(ben);
  const { id: rowId } = await ada.addOffer({ title: 'Curtains' });
  const events = await ada.backend.events();
  // An answer without JSON gives the output mapping nothing to take `state` from, so the work
  // fails on Ben's device.
  model.answerAlways('I can’t');
  await ada.twin('POST /executions', { rowId, ...work });
  const { content } = await events.next('agent_message');
  expect(content).toMatch(/work that you asked for in “Our offers”:\n- \[Curtains\]\(#row\/.*\): /);
});

test('what waits at a row that a colleague deletes has ended, and whoever asked hears of it', async () => {
  const { id: rowId } = await ada.addOffer({ title: 'Stairs' });
  // No device has bound `price` at this time, so the request is still waiting when its row is
  // deleted.
  const { requestId } = await ada.twin('POST /executions', { rowId, capabilityKey: 'price' });
  const events = await ada.backend.events();
  await ben.sync();
  await ben.map(`DELETE /rows/${rowId}`);
  const { content } = await events.next('agent_message');
  expect(content).toContain(`[Stairs](#row/${twinId}:table:offers/${rowId}): the row has been deleted`);
  const { requests, now } = await ada.twin('GET /executions');
  expect(requests.find((request: any) => request.requestId === requestId)).toMatchObject({ isRowGone: true });
  // The route sends its own clock along with the list; a minute of tolerance leaves room for a
  // slow run.
  expect(Math.abs(Date.parse(now) - Date.now())).toBeLessThan(60_000);
});

test('a row stays closed that was closed before who asked for work at it could know', async () => {
  const { id: rowId } = await ada.addOffer({ title: 'Roofs', state: 'draft' });
  await ben.sync();
  // With Ada cut off, her request stays on her device while Ben's `ready` reaches the company
  // first. She asks in the belief that the row is still a `draft`.
  shared.disturbed.set(MEMBER.member_id, request => void request.socket.destroy());
  await ada.backend.request('/api/team-twins/sync', { method: 'POST' });
  const { requestId } = await ada.twin('POST /executions', { rowId, ...work, capabilityKey: 'price' });
  await ben.changeOffer(rowId, { state: 'ready' });
  shared.disturbed.clear();
  // Ada has to sync first, since Ben can fetch her request only once the company has it.
  await ada.sync();
  await ben.sync();
  const { id: jobId } = await addJob(ben.backend, [{ title: 'Check' }]);
  // Nothing frees this binding afterwards, so a test added below would find `price` taken.
  await ben.twin('PUT /bindings/price', { itemType: 'workflow', itemId: jobId });
  model.answerAlways(request => `{"state":"checked"}\n${markerIn(request)}\nstatus: complete\nmessage: Done`);
  // The model does answer `checked`, but Ben's change is one that Ada hadn't seen when she asked,
  // so the result is kept out and the request fails.
  expect(await ben.twin(`POST /executions/${requestId}/run`)).toMatchObject({ status: 'failed' });
  expect((await ben.offers()).Roofs).toMatchObject({ state: 'ready' });
});
