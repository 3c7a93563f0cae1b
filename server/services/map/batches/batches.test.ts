/*
 * Runs batches over table rows from end to end, with a started backend and a model server whose
 * answers each test writes itself. A row goes through two kinds of request: the workflow step that
 * makes its text, and the closing question to the agent on duty, who accepts or refuses the
 * result. Tests hold single answers back to act at a known moment, such as editing a row,
 * cancelling the job or killing the backend. They then compare the end event, the table, the runs
 * and the notices to the user.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../../testing/backend.ts';
import { withModel } from '../../../../testing/chat.ts';
import { addJob, askedIn, finish, markerIn } from '../../../../testing/jobs.ts';
import { addNodes, addTable, mapCalls } from '../../../../testing/map.ts';
import {
  type ModelAnswer,
  type ModelRequest,
  type ModelServer,
  startModelServer,
} from '../../../../testing/modelServer.ts';

/** What the step and the one who answers for the node make of a topic; the title is found in what they are asked. */
function work(request: ModelRequest, textFor: (title: string) => string): ModelAnswer {
  // The two kinds of request are told apart by the closing mark, which only the question to the
  // agent on duty has and which the answer must repeat. The verdict follows the write-back: a row
  // whose result was written is complete, any other is an error.
  const asked = askedIn(request);
  const closing = /\[NODE_CLOSE [^\]]+\]/.exec(asked)?.[0];
  if (closing) {
    const isWritten = asked.includes('系统写回：written');
    return `${closing}\nstatus: ${isWritten ? 'complete' : 'error'}\nmessage: ${isWritten ? 'Fine' : 'Failed'}`;
  }
  // The title comes back out of the filled-in step text, so the answer fits the row without the
  // test keeping count of requests.
  const title = /Write about (\w+)/.exec(asked)?.[1] ?? '';
  return `${textFor(title)}\n${markerIn(request)}\nstatus: complete\nmessage: Done`;
}

/** A node with a writer on duty, a workflow and topics, for each of which it is to write a text. */
async function openStudio(backend: TestBackend, titles: string[], { asApp = false } = {}) {
  const call = mapCalls(backend);
  const [nodeId] = (await addNodes(backend, 'Texts')) as [string];
  const fields = [{ name: 'Title' }, { name: 'Text' }, { name: 'Length', type: 'number' }];
  const { id: tableId, ids } = await addTable(backend, nodeId, 'Topics', fields);
  // The input mapping below fills topic from the Title column, so the row "Cats" asks "Write about
  // Cats", which is what work looks for.
  const { id: jobId, stepIds } = await addJob(backend, [
    { title: 'Text', description: 'Write about {{topic}}' },
  ]);
  // The agent has to be mounted on the node before it can be the one that results return to.
  await call('POST /mounts', { nodeId, itemType: 'agent', itemId: 'agent-002' });
  const item = asApp
    ? { itemType: 'app', itemId: await makeApp(backend, jobId) }
    : { itemType: 'workflow', itemId: jobId };
  const { id: mountId } = await call('POST /mounts', { nodeId, ...item });
  // The keys text and length are those of the object that json writes: for "Cats" the columns get
  // "On Cats" and 4.
  await call(`PUT /mounts/${mountId}/table-config`, {
    tableId,
    inputMapping: { topic: ids.Title },
    outputMapping: { [ids.Text!]: 'text', [ids.Length!]: 'length' },
  });
  // One after another, so that the rows stand in the order of the titles.
  for (const title of titles) await call(`POST /tables/${tableId}/rows`, { values: { [ids.Title!]: title } });
  // An empty cell reads as null, so an expected list shows which rows have no text.
  const texts = async () =>
    (await call(`GET /tables/${tableId}/rows`)).rows.map((row: any) => row.values[ids.Text!] ?? null);
  const run = () => call(`POST /tables/${tableId}/run-batch`, { mountId, returnToAgentId: 'agent-002' });
  const runs = async () => (await call(`GET /nodes/${nodeId}/runs`)).runs;
  return { call, nodeId, tableId, ids, jobId, stepIds, texts, run, runs };
}

/** A mini app that works with a copy of the job. */
async function makeApp(backend: TestBackend, jobId: string): Promise<string> {
  const body = { title: 'Writer', workflows: [{ jobId }] };
  return (await backend.json('/api/apps', { body })).id;
}

const AGENTS = { agents: ['agent-001', 'agent-002'] };
/**
 * The result that the output mapping can read: an object in a fenced block. Any text without one,
 * such as "Sorry", makes the row fail.
 */
const json = (title: string) =>
  `\`\`\`json\n${JSON.stringify({ text: `On ${title}`, length: title.length })}\n\`\`\``;

test('a job runs for one row after another, and one that fails keeps none from being done', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => work(request, title => (title === 'Dogs' ? 'Sorry' : json(title))));
  await using backend = await startBackend(withModel(model, AGENTS));
  // 22 rows, two more than a run takes: Cats, Dogs and Birds0 to Birds17 are worked on, Birds18
  // and Birds19 are left for another run.
  const titles = ['Cats', 'Dogs', ...Array.from({ length: 20 }, (_, i) => `Birds${i}`)];
  const studio = await openStudio(backend, titles);
  const events = await backend.events();

  expect(await studio.run()).toMatchObject({ success: true, total: 20 });
  // The first batch is still at work, so a second one for the same table and job is refused, not
  // queued.
  expect(await studio.run()).toMatchObject({
    error: 'batch already running for this table+job',
    code: 'BATCH_RUNNING',
  });
  const end = await events.next('table_batch_done', undefined, 60_000);
  expect(end).toMatchObject({
    total: 20,
    done: 19,
    failed: 1,
    failures: [{ reason: expect.stringMatching(/^invalid JSON output/) }],
  });
  // The row that failed keeps an empty text, and so do the two beyond the twentieth.
  const written = titles.slice(0, 20).map(title => (title === 'Dogs' ? null : `On ${title}`));
  expect(await studio.texts()).toEqual([...written, null, null]);

  await waitUntil(async () => (await studio.runs()).every((run: any) => run.closeoutStatus !== 'awaiting'));
  // The runs come newest first; turned round, they stand in the order of the rows.
  const runs = (await studio.runs()).reverse();
  expect(runs.slice(0, 3)).toMatchObject([
    { executionStatus: 'completed', closeoutStatus: 'closed', closeoutMessage: 'Fine' },
    { closeoutStatus: 'attention', closeoutMessage: 'Failed', writeback: { status: 'failed' } },
    { closeoutStatus: 'closed' },
  ]);
  // One result that needs attention is enough to mark the whole node, though others on it are
  // closed.
  const { nodes } = await studio.call('GET /overview');
  expect(nodes[studio.nodeId]).toEqual({
    status: 'attention',
    when: '待处理异常',
    returnToAgentId: 'agent-002',
  });

  // Three answers of a retry: a run that is closed has nothing to hand over, agent-001 is not
  // mounted on this node, and without a named agent the failed run is handed over again.
  const retry = (id: string, returnToAgentId?: string) =>
    studio.call(`POST /executions/${id}/closeout/retry`, { returnToAgentId });
  expect(await retry(runs[0].id)).toMatchObject({
    error: expect.stringContaining('needing attention'),
    code: 'ALREADY_HANDED_OVER',
  });
  expect(await retry(runs[1].id, 'agent-001')).toMatchObject({
    success: false,
    error: expect.stringContaining('resident'),
  });
  expect(await retry(runs[1].id)).toEqual({ success: true, taskId: expect.any(String) });
});

test('a result is not put beside a text that the user has changed since', async () => {
  await using model = await startModelServer();
  const isChanged = Promise.withResolvers<void>();
  // Holds every answer until the row has been changed. Once the promise is resolved it stays so,
  // and later requests are answered without delay.
  model.answerAlways(request => [{ until: isChanged.promise }, { text: String(work(request, json)) }]);
  await using backend = await startBackend(withModel(model, AGENTS));
  const studio = await openStudio(backend, ['Cats', 'Dogs']);
  const events = await backend.events();
  await studio.run();
  // The change must come after the step has been asked about Cats; made earlier, it would simply
  // be the title that the step works with.
  await waitUntil(() => model.requests.length === 1);
  const { rows } = await studio.call(`GET /tables/${studio.tableId}/rows`);
  // Only the title is filled in so far, so the first key is its field.
  const [title] = Object.keys(rows[0].values);
  await studio.call(`PATCH /rows/${rows[0].id}`, { values: { [title!]: 'Lions' } });
  isChanged.resolve();
  // The changed row counts as failed, and the batch still goes on to Dogs.
  expect(await events.next('table_batch_done')).toMatchObject({ done: 1, failedRows: [rows[0].id] });
  expect(await studio.texts()).toEqual([null, 'On Dogs']);
  const notice = events.of('agent_message').find(({ type }) => type === 'agent_notice');
  // The notice names the row by the title it had when it was worked on, not by Lions.
  expect(notice.content).toMatch(/\[Cats\].*somebody has changed these fields/);
});

test('a result is not put where the user has typed since the batch was started', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model, AGENTS));
  const studio = await openStudio(backend, ['Cats', 'Birds']);
  const { call, ids } = studio;
  const { rows } = await call(`GET /tables/${studio.tableId}/rows`);
  const isTyped = Promise.withResolvers<void>();
  // The agent at work writes into another field of the row itself.
  const values_json = JSON.stringify({ [ids.Length!]: 1 });
  // Writes to the very row being worked on, but on behalf of the agent: this must not be taken for
  // a change by the user.
  const change = { name: 'update_table_row', arguments: { row_id: rows[1].id, values_json } };
  let finished = '';
  model.answerAlways(request => {
    // Taken for the request that follows the tool call; it gets the text worked out in the request
    // before, as this one no longer holds the question.
    if (askedIn(request).startsWith('Row ')) return finished;
    finished = String(work(request, json));
    const isWriting = askedIn(request).includes('Write about Birds');
    return [{ until: isTyped.promise }, isWriting ? { toolCall: change } : { text: finished }];
  });
  const events = await backend.events();
  await studio.run();
  // The request at work is the one for Cats. Birds has not begun yet, so what is typed there now
  // comes after the start of the batch but before the start of its own row.
  await waitUntil(() => model.requests.length === 1);
  await call(`PATCH /rows/${rows[1].id}`, { values: { [ids.Text!]: 'Mine' } });
  isTyped.resolve();
  const first = await events.next('table_batch_done');
  expect(first).toMatchObject({ done: 1, failedRows: [rows[1].id] });
  expect(await studio.texts()).toEqual(['On Cats', 'Mine']);
  // What was there before is to be replaced, whoever has written it.
  await studio.run();
  // Only the end of the second batch counts here, not that of the first.
  const second = await events.next('table_batch_done', ({ batchId }) => batchId !== first.batchId);
  // "Mine" was there when this batch began, so it gives way. The agent has written the length of
  // Birds again, and the row is done all the same.
  expect(second).toMatchObject({ done: 2 });
});

test('a row counts as done once the agent on duty has accepted it, and the next ones do not wait for that', async () => {
  await using model = await startModelServer();
  const isLooking = Promise.withResolvers<void>();
  model.answerAlways(request => {
    const asked = askedIn(request);
    const [closing] = /\[NODE_CLOSE [^\]]+\]/.exec(asked) ?? [];
    // Steps are answered at once and only the closing questions are held, which keeps writing and
    // accepting apart.
    if (!closing) return work(request, json);
    const isRefused = asked.includes('On Dogs');
    const text = `${closing}\nstatus: ${isRefused ? 'error' : 'complete'}\nmessage: ${isRefused ? 'Too short' : ''}`;
    return [{ until: isLooking.promise }, { text }];
  });
  await using backend = await startBackend(withModel(model, AGENTS));
  const studio = await openStudio(backend, ['Cats', 'Dogs', 'Birds']);
  const events = await backend.events();
  await studio.run();
  // All three texts are in the table while no closing question has been answered, so no row has
  // waited for the verdict on the one before.
  await waitUntil(async () => !(await studio.texts()).includes(null));
  // Written is not yet done: the end has to wait for the verdicts.
  expect(events.of('table_batch_done')).toEqual([]);
  isLooking.resolve();
  const end = await events.next('table_batch_done');
  // The message of the refusal becomes the reason of the failure.
  expect(end).toMatchObject({ total: 3, done: 2, failed: 1, failures: [{ reason: 'Too short' }] });
  // A refused text stays in the table; the refusal only changes how the row is counted.
  expect(await studio.texts()).toEqual(['On Cats', 'On Dogs', 'On Birds']);
  const notice = events.of('agent_message').find(({ type }) => type === 'agent_notice');
  expect(notice.content).toMatch(/- \[Dogs\]\(#row\/[^)]+\): Too short$/);
});

test('a batch that was killed is taken up where it was, and does no row twice', async () => {
  await using model = await startModelServer();
  using folder = new DisposableStack();
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-batch-'));
  // Disposal runs backwards, so the second backend, declared later, has stopped before its folder
  // is removed.
  folder.defer(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
  const options = { ...withModel(model, AGENTS), dataDir };
  const isAbout = (request: ModelRequest, title: string) => askedIn(request).includes(`Write about ${title}`);

  let studio: Awaited<ReturnType<typeof openStudio>>;
  // Dogs hangs for a minute, which fixes the moment of the kill: Cats is done, Dogs is at work,
  // Birds has not begun.
  model.answerAlways(request => (isAbout(request, 'Dogs') ? [{ wait: 60_000 }] : work(request, json)));
  {
    await using backend = await startBackend(options);
    studio = await openStudio(backend, ['Cats', 'Dogs', 'Birds']);
    await studio.run();
    await waitUntil(() => model.requests.some(request => isAbout(request, 'Dogs')));
    // Index 1 is the run for Cats, as the newest comes first. Were it not closed before the kill,
    // it would be open at the restart as well.
    await waitUntil(async () => (await studio.runs())[1].closeoutStatus === 'closed');
    // SIGKILL cannot be caught, so the backend gets no chance to put anything in order.
    await backend.stop('SIGKILL');
  }

  model.answerAlways(request => work(request, json));
  // The second start leaves out prepare and works with the folder as the killed backend left it.
  await using backend = await startBackend({ ...options, prepare: undefined });
  const { tableId, nodeId, jobId, stepIds } = studio;
  const call = mapCalls(backend);
  const runs = async () => (await call(`GET /nodes/${nodeId}/runs`)).runs;
  const { messages: notices } = await backend.json('/api/messages/history?type=system');
  // Dogs has a reason, Birds is listed without one because it never began, and Cats may not appear
  // between the heading and the list.
  expect(notices.at(-1).content).toMatch(
    /Topics.*Report[^-]*- \[Dogs\]\(#row\/[^)]+\): was being worked on\n- \[Birds\]\(#row\/[^)]+\)$/,
  );
  // Two runs for three rows: a row gets its run only when its turn comes. The interrupted one must
  // not stay open, as nobody would close it.
  expect(await runs()).toMatchObject([
    {
      status: 'error',
      closeoutStatus: 'attention',
      closeoutMessage: 'Execution interrupted by server restart',
    },
    { status: 'completed' },
  ]);
  // Retrying the step of the job finishes the row that was interrupted; its result still finds the
  // way into the table.
  const body = { jobId, stepId: stepIds[0] };
  expect(await backend.json('/api/workflow/retry-step', { body })).toMatchObject({ success: true });
  await waitUntil(async () => (await runs())[0].closeoutStatus === 'closed');
  const { rows } = await call(`GET /tables/${tableId}/rows`);
  expect(rows.map((row: any) => Object.values(row.values))).toEqual([
    ['Cats', 'On Cats', 4],
    ['Dogs', 'On Dogs', 4],
    ['Birds'],
  ]);
  // The texts alone would not show a second pass over Cats, so the requests are counted.
  expect(model.requests.filter(request => isAbout(request, 'Cats'))).toHaveLength(1);
  const { nodes } = await call('GET /overview');
  expect(nodes[nodeId].status).toBe('closed');
});

test('who stops the job ends the whole batch, and hears which rows are left; a retried row goes on', async () => {
  await using model = await startModelServer();
  const isAbout = (request: ModelRequest, title: string) => askedIn(request).includes(`Write about ${title}`);
  const countOf = (title: string) => model.requests.filter(request => isAbout(request, title)).length;
  const isDeleted = Promise.withResolvers<void>();
  model.answerAlways(request => {
    // The first request for Cats hangs and the one after the retry, when the count is 2, is
    // answered. Dogs hangs every time, until the job is cancelled.
    if (isAbout(request, 'Dogs') || (isAbout(request, 'Cats') && countOf('Cats') === 1)) {
      return [{ wait: 60_000 }];
    }
    // Keeps the answer for Gone back until its row is deleted, so that the result has no place to
    // go.
    return [{ until: isDeleted.promise }, { text: String(work(request, json)) }];
  });
  await using backend = await startBackend(withModel(model, AGENTS));
  const studio = await openStudio(backend, ['Gone', 'Cats', 'Dogs', 'Birds', 'Fish']);
  const { call, tableId, jobId, stepIds } = studio;
  const [gone] = (await call(`GET /tables/${tableId}/rows`)).rows;
  const events = await backend.events();
  await studio.run();
  await waitUntil(() => countOf('Gone') === 1);
  await call(`DELETE /rows/${gone.id}`);
  isDeleted.resolve();

  await waitUntil(() => countOf('Cats') === 1);
  const body = { jobId, stepId: stepIds[0] };
  // The retry replaces the hanging attempt within the running batch. That Dogs is asked for next
  // shows that the batch has waited for the new attempt and gone on.
  expect(await backend.json('/api/workflow/retry-step', { body })).toMatchObject({ success: true });
  await waitUntil(() => countOf('Dogs') === 1);
  // Four texts for five titles, since the deleted row is no longer listed.
  expect(await studio.texts()).toEqual(['On Cats', null, null, null]);

  await backend.json(`/api/jobs/${jobId}/cancel`, { method: 'POST' });
  const end = await events.next('table_batch_done');
  // The five add up: Cats done, Gone and Dogs failed, Birds and Fish never started.
  expect(end).toMatchObject({
    total: 5,
    done: 1,
    failed: 2,
    unstarted: [expect.any(String), expect.any(String)],
  });
  // The event brings the titles along, so even a row that no longer exists can be named.
  expect(end.failures.map(({ rowId, reason }: any) => [end.titles[rowId], reason])).toEqual([
    ['Gone', `row not found: ${gone.id}`],
    ['Dogs', 'workflow execution cancelled'],
  ]);
  const { messages: notices } = await backend.json('/api/messages/history?type=system');
  const told = notices.map((notice: any) => notice.content).filter((text: string) => text.includes('Topics'));
  // Reads the titles out of the row links of each notice. Gone has a notice of its own, and the
  // last one does not name it again.
  expect(told.map((text: string) => [...text.matchAll(/\[(\w+)\]\(/g)].map(([, title]) => title))).toEqual([
    ['Gone'],
    ['Dogs', 'Birds', 'Fish'],
  ]);
  expect(countOf('Birds')).toBe(0);
});

test('a full disk at the end of a batch keeps nobody from hearing of that, or from starting the next', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => work(request, json));
  await using backend = await startBackend(withModel(model, AGENTS));
  const studio = await openStudio(backend, ['Cats']);
  const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  // A trigger is stored in the database file, so it also holds for the backend's own connection
  // after this one is closed. Every attempt to delete a batch record now fails.
  db.exec(`CREATE TRIGGER disk_full BEFORE DELETE ON map_batches BEGIN SELECT RAISE(ABORT, 'full'); END`);
  db.close();
  const events = await backend.events();
  await studio.run();
  expect(await events.next('table_batch_done', undefined, 20_000)).toMatchObject({ done: 1 });
  // The record of the first batch could not be deleted, yet it must not make the next start fail
  // as BATCH_RUNNING.
  expect(await studio.run()).toMatchObject({ success: true });
});

test('a job without steps works on rows, too', async () => {
  await using model = await startModelServer();
  model.answerAlways(finish);
  await using backend = await startBackend(withModel(model));
  const call = mapCalls(backend);
  const [nodeId] = (await addNodes(backend, 'Texts')) as [string];
  const { id: tableId, ids } = await addTable(backend, nodeId, 'Topics', [{ name: 'Title' }]);
  await call(`POST /tables/${tableId}/rows`, { values: { [ids.Title!]: 'Cats' } });
  const { id: jobId } = await addJob(backend, []);
  const run = () => call(`POST /tables/${tableId}/run-batch`, { jobId });
  // The job can be named directly instead of by its mount, but it must still be mounted on the
  // table's node.
  expect(await run()).toEqual({ success: false, error: 'workflow or app must be mounted on this node' });
  await call('POST /mounts', { nodeId, itemType: 'workflow', itemId: jobId });
  const events = await backend.events();
  await run();
  // No column mapping and no agent on duty are set up here; the row counts as done without them.
  expect(await events.next('table_batch_done')).toMatchObject({ done: 1, failed: 0 });
});

test('a mini app does for each row what its first workflow does', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => work(request, json));
  await using backend = await startBackend(withModel(model, AGENTS));
  // The table settings belong to the mount of the app here, and the results must reach the same
  // columns as with a plain workflow.
  const studio = await openStudio(backend, ['Cats', 'Dogs'], { asApp: true });
  const events = await backend.events();
  await studio.run();
  expect(await events.next('table_batch_done')).toMatchObject({ done: 2, failed: 0 });
  expect(await studio.texts()).toEqual(['On Cats', 'On Dogs']);
});

/** What the user reads at the next start after a batch was killed at a certain moment. */
async function noticeAfterKill(
  model: ModelServer,
  isMoment: (request: ModelRequest) => boolean,
  titles: string[],
  kind?: { asApp: boolean },
): Promise<string> {
  using folder = new DisposableStack();
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-batch-'));
  folder.defer(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
  const options = { ...withModel(model, AGENTS), dataDir };
  {
    await using backend = await startBackend(options);
    const studio = await openStudio(backend, titles, kind);
    await studio.run();
    // The moment has to be a request that the model leaves hanging; otherwise the batch could move
    // on before the kill.
    await waitUntil(() => model.requests.some(isMoment));
    await backend.stop('SIGKILL');
  }
  await using backend = await startBackend({ ...options, prepare: undefined });
  // The last system message after the restart is the one about the interrupted batch.
  return (await backend.json('/api/messages/history?type=system')).messages.at(-1).content;
}

test('a batch of a mini app that was killed names the rows that are left, and those that had failed', async () => {
  await using model = await startModelServer();
  const isAboutDogs = (request: ModelRequest) => askedIn(request).includes('Write about Dogs');
  // Mice gets a text that is no JSON and has failed before the kill; its reason must outlast the
  // restart.
  const textFor = (title: string) => (title === 'Mice' ? 'Sorry' : json(title));
  model.answerAlways(request => (isAboutDogs(request) ? [{ wait: 60_000 }] : work(request, textFor)));
  // "Writer" is the title of the app. No dash may stand between it and the first entry, so Cats,
  // which was done, cannot be listed ahead of Mice.
  expect(
    await noticeAfterKill(model, isAboutDogs, ['Cats', 'Mice', 'Dogs', 'Birds'], { asApp: true }),
  ).toMatch(
    /Topics.*Writer[^-]*- \[Mice\]\(#row\/[^)]+\): invalid JSON output.*\n- \[Dogs\]\(#row\/[^)]+\): was being worked on\n- \[Birds\]\(#row\/[^)]+\)$/,
  );
});

test('rows that failed or were refused are told of also when the workbench is killed while the last result is looked at', async () => {
  await using model = await startModelServer();
  // Matches the closing question for Cats, the last row: its text is written, and only the verdict
  // is missing.
  const isLookedAt = (request: ModelRequest) =>
    ['系统写回：written', 'On Cats'].every(words => askedIn(request).includes(words));
  const textFor = (title: string) => (title === 'Mice' ? 'Sorry' : json(title));
  model.answerAlways(request => {
    if (isLookedAt(request)) return [{ wait: 60_000 }];
    const answer = String(work(request, textFor));
    // For Dogs the verdict from work, complete and Fine, is turned into error and Too short. The
    // closing mark keeps the answers of the steps as they are.
    const isRefused = answer.includes('[NODE_CLOSE') && askedIn(request).includes('On Dogs');
    return isRefused ? answer.replace('complete', 'error').replace('Fine', 'Too short') : answer;
  });
  // Cats is not listed, though its verdict was still open at the kill; the two rows before it keep
  // their own reasons.
  expect(await noticeAfterKill(model, isLookedAt, ['Mice', 'Dogs', 'Cats'])).toMatch(
    /Topics.*Report[^-]*- \[Mice\]\(#row\/[^)]+\): invalid JSON output.*\n- \[Dogs\]\(#row\/[^)]+\): Too short$/,
  );
});
