/*
 * Plays agents on duty against a test backend and a scripted model server, to check who gets which
 * rows of a table and what becomes of them when a turn ends, fails or is cut off. Each test opens
 * a desk of its own and gives the model a handler that picks the next step from the newest
 * message: an order leads to a claim, the answer to a claim leads to writes. Promises in those
 * answers hold a turn open while the test acts as the user. The first backend is shared, so tests
 * that kill one start their own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../../testing/chat.ts';
import { addJob, finish, markerIn } from '../../../../testing/jobs.ts';
import { addNodes, addTable, mapCalls } from '../../../../testing/map.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
  wordsOf,
} from '../../../../testing/modelServer.ts';

const AGENTS = ['agent-001', 'agent-002', 'agent-003', 'agent-004', 'agent-005'];
let model: ModelServer;
let backend: TestBackend;
beforeAll(async () => {
  model = await startModelServer();
  backend = await startBackend(withModel(model, { agents: AGENTS }));
});
afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  await model.close();
});

/**
 * What the tests read of a claim's answer. "rows" are taken by this very claim, "unfinished" are
 * rows the same agent took earlier and hasn't done yet.
 */
interface Claimed {
  claimed: number;
  unfinished?: { id: string; values: Record<string, string> }[];
  rows: { id: string; values: Record<string, string>; taken_before?: true }[];
  note?: string;
}

/**
 * Gives each node a name of its own, as most desks stand in the same backend.
 */
let desks = 0;
/** Topics that agents on duty write texts for. */
async function openDesk(agents: string[], next = 'translated', of = backend) {
  const call = mapCalls(of);
  const [nodeId] = (await addNodes(of, `Texts ${++desks}`)) as [string];
  // "new" is the entry state, being the first that isn't terminal. What follows it decides what a
  // claim does: "In progress" means that work is going on, so the claim moves the row there;
  // "translated" doesn't, so the row stays at "new" while it is worked on.
  const states = ['new', next, 'paid', { value: 'closed', terminal: true }];
  // State has to be the only select field: with two of them, automatic wiring finds no entry state
  // and names none to claim from.
  const fields = [{ name: 'Title' }, { name: 'State', type: 'select', options: states }, { name: 'Text' }];
  const { id: tableId, ids } = await addTable(of, nodeId, 'Topics', fields);
  for (const itemId of agents) await call('POST /mounts', { nodeId, itemType: 'agent', itemId });
  const add = (Title: string) =>
    call(`POST /tables/${tableId}/rows`, { values: { [ids.Title!]: Title, [ids.State!]: 'new' } });
  // Values come without their field ids, and a field that was never written is absent: a fresh row
  // reads as Title and State only. The limit leaves room for the 300 rows of the largest test.
  const rows = async (): Promise<string[][]> =>
    (await call(`GET /tables/${tableId}/rows?limit=500`)).rows.map((row: any) => Object.values(row.values));

  // Has no to_state, so rows claimed with it stay at "new" until they are written.
  const claimAll = { table_id: tableId, field_id: ids.State, from_state: 'new' };
  // Writes text and state in one call, so that a refusal of the state must keep back the text too.
  // It fits only desks whose next state is "translated".
  const done = ({ id: row_id, values }: Claimed['rows'][number]) => {
    const changes = { [ids.State!]: 'translated', [ids.Text!]: `On ${values[ids.Title!]}` };
    return {
      toolCall: { name: 'update_table_row', arguments: { row_id, values_json: JSON.stringify(changes) } },
    };
  };
  return { nodeId, tableId, ids, add, rows, claimAll, done };
}

const tool = (name: string, args: object): ModelAnswer => [{ toolCall: { name, arguments: args } }];

/** The claim that an agent was told to make; undefined when it was told something else. */
function toldClaim({ body }: ModelRequest): object | undefined {
  // Quotes may be plain or escaped once in the message. Stringifying adds a level of escapes to
  // both; the first replacement takes it off, the second drops the pairs of backslashes that are
  // left of the inner one. Either way the pattern below meets from_state="new".
  const asked = JSON.stringify(wordsOf(body.messages.at(-1)))
    .replaceAll('\\"', '"')
    .replaceAll('\\\\', '');
  // The part with to_state is optional, as it is told only where a claim moves the row. Without a
  // match the empty array leaves table_id undefined, and so the result.
  const [, table_id, field_id, from_state, to_state] =
    /参数 table_id=(\S+?)、field_id=(\S+?)、from_state="(.+?)"(?:、to_state="(.+?)")?/.exec(asked) ?? [];
  return table_id ? { table_id, field_id, from_state, to_state } : undefined;
}

/** What the last claim of a turn has brought, if its answer is the newest message. */
function newClaim({ body }: ModelRequest): Claimed | undefined {
  const { role, content } = body.messages.at(-1);
  // Answers of other tools are told apart only by not starting with a brace, so a handler must not
  // rely on this for a tool that answers with an object.
  return role === 'tool' && content.startsWith('{') ? JSON.parse(content) : undefined;
}

test('a row that waits wakes the agent on duty once, and moves on when its text is there', async () => {
  const desk = await openDesk(['agent-001']);
  const events = await backend.events();
  const isFree = Promise.withResolvers<void>();
  // isClaimed tells the test that the row is taken; mayWrite keeps the agent from writing until
  // the test has seen that the claim alone leaves the row at "new".
  const [isClaimed, mayWrite] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    const claim = newClaim(request);
    if (claim) {
      isClaimed.resolve();
      return [{ until: mayWrite.promise }, ...claim.rows.map(desk.done)];
    }
    // The write is done, but the turn stays open until isFree, so that the user's message arrives
    // while the agent is still busy.
    if (request.body.messages.at(-1).role === 'tool') return [{ until: isFree.promise }, { text: 'Done.' }];
    const told = toldClaim(request);
    return told ? tool('claim_table_rows', told) : 'Hello.';
  });
  await desk.add('Cats');
  await isClaimed.promise;
  expect(await desk.rows()).toEqual([['Cats', 'new']]);
  mayWrite.resolve();
  await waitUntil(async () => (await desk.rows())[0]!.includes('On Cats'));
  expect(await desk.rows()).toEqual([['Cats', 'translated', 'On Cats']]);

  // What the user says waits until the agent is done with its rows.
  await say(backend, 'agent-001', 'Good morning');
  // Only now may the turn end. The greeting was sent before, so "Hello." can come only from a
  // message that has waited.
  isFree.resolve();
  await events.next('agent_progress', ({ type, data }) => type === 'complete' && data.response === 'Hello.');
  expect(events.of('agent_progress').filter(({ type }) => type === 'cancelled')).toEqual([]);
  // The array has to match in length too: one event means that the agent's own change of the row
  // has not woken it again.
  expect(events.of('hook_fired')).toMatchObject([{ agentId: 'agent-001', status: 'sent' }]);
});

test('an agent that is put on duty begins with the rows that wait there already', async () => {
  const desk = await openDesk([]);
  model.answerAlways(request => {
    const claim = newClaim(request);
    if (claim) return claim.rows.map(desk.done);
    const told = toldClaim(request);
    return told ? tool('claim_table_rows', told) : 'Done.';
  });
  await desk.add('Old cats');
  // The row is older than the mount, so no change of the table can wake the agent any more; being
  // put on duty has to do it.
  await mapCalls(backend)('POST /mounts', { nodeId: desk.nodeId, itemType: 'agent', itemId: 'agent-005' });
  await waitUntil(async () => (await desk.rows())[0]!.includes('On Old cats'));
});

// The state in the notice follows from the claim: with "translated" next the row has never left
// "new", with "In progress" it was moved there and stays.
test.each([
  [
    'agent-002',
    'translated',
    'failed',
    '1 row(s) of the table “Topics” have not been done. They still wait at “new”',
  ],
  ['agent-003', 'In progress', 'failed', 'have not been done. They still wait at “In progress”'],
  ['agent-005', 'In progress', 'was stopped', 'in the table “Topics”, 1 row(s) are still at “In progress”'],
])(
  'the user hears of rows that %s had taken to “%s” when its turn %s',
  async (agentId, next, end, notice) => {
    const desk = await openDesk([agentId], next);
    const stop = () => backend.json(`/api/crewai/chat/cancel-agent/${agentId}`, { body: {} });
    model.answerAlways(request => {
      if (!newClaim(request)) return tool('claim_table_rows', toldClaim(request)!);
      if (end === 'failed') return { status: 400, body: 'No' };
      // Not awaited, because the answer below has to hold the request open until the stop closes
      // it.
      void stop();
      return [{ until: request.closed }];
    });
    const events = await backend.events();
    await desk.add('Dogs');
    const { content } = await events.next('agent_message', ({ type }) => type === 'agent_notice');
    expect(content).toContain(notice);
    // The notice must also be kept in the history, for a user who wasn't connected when it was
    // sent.
    const { messages } = await backend.json(`/api/messages/history?agentId=${agentId}`);
    expect(messages.map((message: any) => message.content)).toContain(content);
  },
);

test('an order that the user has closed while its agent was at work stays closed', async () => {
  const desk = await openDesk([]);
  const isClosed = Promise.withResolvers<void>();
  const answers: string[] = [];
  let claim: Claimed | undefined;
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    const { role, content } = request.body.messages.at(-1);
    if (role !== 'tool') return tool('claim_table_rows', desk.claimAll);
    if (claim) answers.push(content);
    // Kept from the first tool answer on; each later one is the result of a write and goes to
    // answers. The first of those ends the turn.
    claim ??= newClaim(request)!;
    return answers.length > 0 ? 'Done.' : [{ until: isClosed.promise }, ...claim.rows.map(desk.done)];
  });
  await desk.add('Fish');
  await say(backend, 'agent-001', 'Write the texts.');
  await waitUntil(() => claim);
  const { id } = claim!.rows[0]!;
  await mapCalls(backend)(`PATCH /rows/${id}`, { values: { [desk.claimAll.field_id!]: 'closed' } });
  isClosed.resolve();
  await waitUntil(() => answers.length > 0);
  expect(answers).toEqual([expect.stringContaining('somebody else has changed its state')]);
  // Neither the state nor the text was written: the refusal covers the whole call.
  expect(await desk.rows()).toEqual([['Fish', 'closed']]);
});

test('an agent is refused a new state only where somebody else has given one since, and once', async () => {
  const desk = await openDesk([]);
  const { State, Title, Text } = desk.ids as Record<string, string>;
  const call = mapCalls(backend);
  const answers: string[] = [];
  let claim: Claimed | undefined;
  const write = (row: number, values: object) => ({
    toolCall: {
      name: 'update_table_row',
      arguments: { row_id: claim!.rows[row]!.id, values_json: JSON.stringify(values) },
    },
  });
  // Reads claim when it is called, which is why the steps below are functions: there is no claim
  // yet when the list is made.
  const byUser = (row: number, values: object) => call(`PATCH /rows/${claim!.rows[row]!.id}`, { values });
  /** What the user does before the agent writes something, and whether it may. */
  const steps: [user: () => Promise<unknown>, agent: () => ReturnType<typeof write>, mayWrite: boolean][] = [
    [() => byUser(0, { [State!]: 'closed' }), () => write(0, { [Text!]: 'On fish' }), true],
    [async () => {}, () => write(0, { [State!]: 'translated' }), false],
    [() => byUser(1, { [Title!]: 'Red birds' }), () => write(1, { [State!]: 'translated' }), true],
    [() => byUser(1, { [Title!]: 'Birds' }), () => write(1, { [State!]: 'paid' }), true],
    [() => byUser(1, { [State!]: 'new' }), () => write(1, { [State!]: 'paid' }), false],
    [async () => {}, () => write(1, { [State!]: 'paid' }), true],
  ];
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    const { role, content } = request.body.messages.at(-1);
    if (role !== 'tool') return tool('claim_table_rows', desk.claimAll);
    if (claim) answers.push(content);
    claim ??= newClaim(request)!;
    // The number of answers so far is the index of the next step: none after the claim gives step
    // 0, six give undefined and end the turn.
    const [user, agent] = steps[answers.length] ?? [];
    // Both functions run at once, but the agent's only builds the call; it is sent after the
    // user's change has been made.
    return user ? [{ until: user() }, agent!()] : 'Done.';
  });
  await desk.add('Fish');
  await desk.add('Birds');
  await say(backend, 'agent-001', 'Write the texts.');
  await waitUntil(() => answers.length === steps.length);
  expect(answers.map(answer => !answer.includes('somebody else has changed its state'))).toEqual(
    steps.map(([, , mayWrite]) => mayWrite),
  );
  // Birds ends at "paid" because the last step repeats the write that was just refused: the agent
  // is told once, then its word counts.
  expect(await desk.rows()).toEqual([
    ['Fish', 'closed', 'On fish'],
    ['Birds', 'paid'],
  ]);
});

test('an agent that has lost sight of the rows it has claimed sees them again', async () => {
  const desk = await openDesk([]);
  const written: string[] = [];
  const claims: Claimed[] = [];
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    const claim = newClaim(request);
    if (!claim) return tool('claim_table_rows', desk.claimAll);
    claims.push(claim);
    // Does at most 30 rows a turn, to leave the others behind as if forgotten.
    const rows = [...claim.rows, ...(claim.unfinished ?? [])].slice(0, 30);
    written.push(...rows.map(({ id }) => id));
    return rows.length > 0 ? rows.map(desk.done) : 'Done.';
  });
  for (let row = 0; row < 100; row++) await desk.add(`Row ${row}`);
  await say(backend, 'agent-003', 'Write the texts.');
  await waitUntil(() => claims.length === 5, 30_000);
  // After the first 30 writes 70 rows are left, of which a claim shows only 50. Then 40 and 10
  // remain, and the last claim finds nothing.
  expect(claims.map(({ claimed, unfinished = [] }) => [claimed, unfinished.length])).toEqual([
    [100, 0],
    [0, 50],
    [0, 40],
    [0, 10],
    [0, 0],
  ]);
  expect([written.length, new Set(written).size]).toEqual([100, 100]);
});

test('rows for which a job runs are left to it, whatever the agent who has started it does next', async () => {
  const desk = await openDesk([]);
  const { id: itemId } = await addJob(backend, [{ title: 'Write' }]);
  await mapCalls(backend)('POST /mounts', { nodeId: desk.nodeId, itemType: 'workflow', itemId });
  const isAsked = Promise.withResolvers<void>();
  const claims: Claimed[] = [];
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    if (markerIn(request)) return [{ until: isAsked.promise }, { text: String(finish(request)) }];
    const claim = newClaim(request);
    if (claim) claims.push(claim);
    if (request.body.messages.at(-1).role !== 'tool') return tool('claim_table_rows', desk.claimAll);
    const batch = { table_id: desk.tableId, job_id: itemId, input_mapping_json: '{}' };
    // Only the first claim starts the batch; agents that come later just end their turn.
    return claim && claims.length === 1 ? tool('run_table_rows', batch) : 'It runs.';
  });
  const events = await backend.events();
  const ask = async (agentId: string) => {
    await say(backend, agentId, 'Write the texts.');
    await events.next('agent_progress', ({ type, agentId: who }) => type === 'complete' && who === agentId);
  };
  await desk.add('Bees');
  await ask('agent-002');
  await ask('agent-003');
  isAsked.resolve();
  // The batch has to be over before the next agent asks, or the row would still belong to the job.
  await events.next('table_batch_done');
  expect(events.of('agent_message').filter(({ type }) => type === 'agent_notice')).toEqual([]);
  await ask('agent-004');
  expect(claims).toMatchObject([
    { claimed: 1 },
    { claimed: 0, note: expect.stringContaining('a batch') },
    { claimed: 1, rows: [{ taken_before: true }] },
  ]);
});

test('two agents do 300 rows at once, each of them once', async () => {
  const desk = await openDesk([]);
  const written: string[] = [];
  const claims: Claimed[] = [];
  const bothHaveClaimed = Promise.withResolvers<void>();
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    if (request.body.messages.at(-1).role !== 'tool') return tool('claim_table_rows', desk.claimAll);
    const claim = newClaim(request);
    if (!claim) return 'Done.';
    claims.push(claim);
    written.push(...claim.rows.map(({ id }) => id));
    // Holds back the writes of the first agent, so that its 150 rows are still at "new" when the
    // second one claims.
    return [{ until: bothHaveClaimed.promise }, ...claim.rows.map(desk.done)];
  });
  for (const agentId of ['agent-004', 'agent-005']) {
    for (let row = 0; row < 150; row++) await desk.add(`Row ${row}`);
    await say(backend, agentId, 'Write the texts.');
    // 4 - 3 = 1 claim after agent-004, 5 - 3 = 2 after agent-005: the second half is added only
    // when the first is taken.
    await waitUntil(() => claims.length === Number(agentId.at(-1)) - 3);
  }
  expect(claims.map(({ claimed }) => claimed)).toEqual([150, 150]);
  expect(claims[1]!.note).toContain('150 more row(s) at "new" are being worked on by agent-004');
  bothHaveClaimed.resolve();
  const isDone = async () => (await desk.rows()).every(([, state]) => state === 'translated');
  await waitUntil(isDone);
  expect(new Set(written).size).toBe(300);
});

test('rows are free again when the backend was killed, and whoever gets them knows that work was begun', async () => {
  const killed = await startBackend(withModel(model, { agents: AGENTS }));
  const desk = await openDesk([], 'translated', killed);
  const claims: Claimed[] = [];
  model.answerAlways(request => {
    const claim = newClaim(request);
    if (claim) claims.push(claim);
    // Keeps the turn open with the row claimed but not written, until the kill cuts it off.
    return claim ? [{ until: request.closed }] : tool('claim_table_rows', desk.claimAll);
  });
  await desk.add('Birds');
  await say(killed, 'agent-001', 'Write the texts.');
  await waitUntil(() => claims.length === 1);
  await killed.stop('SIGKILL');
  await using restarted = await startBackend({ dataDir: killed.dataDir, env: withModel(model).env });
  const { messages } = await restarted.json('/api/messages/history?agentId=agent-001');
  expect(messages.at(-1).content).toContain('have not been done. They still wait at “new”');
  await say(restarted, 'agent-002', 'Write the texts.');
  await waitUntil(() => claims.length === 2);
  expect(claims[1]).toMatchObject({ claimed: 1, rows: [{ id: claims[0]!.rows[0]!.id, taken_before: true }] });
  await killed[Symbol.asyncDispose]();
});

test.each(['translated', 'In progress'])(
  'an agent on duty that was cut off goes on after the next start, and knows what it had done; the next state is "%s"',
  async next => {
    const killed = await startBackend(withModel(model, { agents: AGENTS }));
    const desk = await openDesk(['agent-001'], next, killed);
    const claims: Claimed[] = [];
    const told: string[] = [];
    model.answerAlways(request => {
      const claim = newClaim(request);
      if (claim) claims.push(claim);
      // Before the kill one order was told, so the agent notifies the user and then hangs; after
      // the restart there are two, and it just ends.
      if (claim) return told.length === 1 ? tool('notify_user', { content: 'Birds are sold' }) : 'Done.';
      if (request.body.messages.at(-1).role === 'tool') return [{ until: request.closed }];
      told.push(wordsOf(request.body.messages.at(-1)));
      return tool('claim_table_rows', toldClaim(request)!);
    });
    await desk.add('Birds');
    // The result has to have reached the model before the kill, or the call wouldn't count as
    // something the agent had done.
    await waitUntil(() => model.requests.at(-1)!.body.messages.at(-1).content.includes('Notification sent'));
    await killed.stop('SIGKILL');
    await using restarted = await startBackend({ dataDir: killed.dataDir, env: withModel(model).env });
    await waitUntil(() => claims.length === 2);
    expect(told[1]).toMatch(/\[接着上次\][\s\S]*- notify_user .*Birds are sold/);
    expect(told[1]).not.toContain('- claim_table_rows');
    expect(claims[1]).toMatchObject({
      claimed: 1,
      rows: [{ id: claims[0]!.rows[0]!.id, taken_before: true }],
    });
    // Stopped first, as it works in the data directory of the killed backend that is disposed
    // next.
    await restarted.stop();
    await killed[Symbol.asyncDispose]();
  },
);
