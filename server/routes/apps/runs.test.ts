/*
 * Runs apps that consist of workflows, with a scripted model server in place of a real model, and
 * checks what their user gets to see. A run is started with the values of the form, polled until
 * it has ended, and compared with the prompts that the model received and the messages that were
 * sent out. Both tests share the servers, so each sets the model's answers anew before it starts a
 * run.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import { addJob, askedIn, finish } from '../../../testing/jobs.ts';
import { addNodes, mapCalls } from '../../../testing/map.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';

let model: ModelServer;
let backend: TestBackend;
beforeAll(async () => {
  model = await startModelServer();
  backend = await startBackend(withModel(model));
});
// The backend asks the model, so it ends first.
afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  await model[Symbol.asyncDispose]();
});

test('the user fills in the form, follows the run, and reads what came of it', async () => {
  // Collects what the model is asked, in order, so that `asked[0]` is the prompt of the first
  // step.
  const asked: string[] = [];
  model.answerAlways(request => {
    asked.push(askedIn(request));
    return finish(request);
  });
  const steps = [{ title: 'Write', description: 'About {{topic}}' }, { title: 'Check' }];
  const source = await addJob(backend, steps, { title: 'Daily report' });
  const inputs = [{ key: 'topic', label: 'Topic' }];
  const { id } = await backend.json('/api/apps', {
    body: { title: 'Report', workflows: [{ jobId: source.id }], inputs },
  });
  const path = `/api/apps/${id}`;
  const events = await backend.events();
  const { runId } = await backend.json(`${path}/run`, { body: { inputs: { topic: 'tents' } } });
  // A busy workflow is told apart from an unknown one.
  const busy = await backend.request(`${path}/run`, { body: {} });
  expect([busy.status, await busy.json()]).toMatchObject([400, { code: 'APP_RUN_IN_PROGRESS' }]);
  // The workflow is named after its title: `Daily report` becomes `daily-report`.
  const readRun = () => backend.json(`${path}/runs/${runId}?workflow=daily-report`);
  await waitUntil(async () => (await readRun()).status === 'completed');
  // Compared as a whole, so an additional field would fail the test. The output is that of the
  // last step.
  expect(await readRun()).toEqual({
    success: true,
    status: 'completed',
    currentStep: 2,
    totalSteps: 2,
    steps: [
      { order: 0, title: 'Write', status: 'completed' },
      { order: 1, title: 'Check', status: 'completed' },
    ],
    output: 'Result 2',
  });
  // Also steps that don't name a field hear of what was filled in.
  expect(asked[0]).toContain('About tents');
  expect(asked[0]).toContain('Topic：tents');
  // Its user knows the app, not what it consists of.
  await waitUntil(() => events.of('agent_message').some(({ type }) => type === 'workflow_complete'));
  // The quotes matter: a message that named the workflow, "Daily report", wouldn't match.
  for (const { content } of events.of('agent_message')) expect(content.message).toContain('"Report"');
  events.close();

  // From here on requests to the model fail, so the next run can't get through its first step.
  model.answerAlways({ status: 401, body: { error: { message: 'The key is wrong' } } });
  const failed = await backend.json(`${path}/run`, { body: { inputs: {} } });
  await waitUntil(async () => (await backend.json(`${path}/runs`)).runs[0].status === 'failed');
  // Without `workflow` the run is found as well. There is no output, and the reason given still
  // speaks of the key.
  expect(await backend.json(`${path}/runs/${failed.runId}`)).toMatchObject({
    status: 'failed',
    output: null,
    error: expect.stringMatching(/key/i),
  });
  expect(await backend.request(`/api/apps/${id}`, { method: 'DELETE' })).toMatchObject({ status: 200 });
  // What the app consisted of is gone with it, while the workflow that it was made from stays.
  expect((await backend.json('/api/jobs')).jobs.map((job: any) => job.id)).toEqual([source.id]);
});

test('at a node of the map the user finds the app and what it has left, not what it consists of', async () => {
  model.answerAlways(finish);
  const { read, write } = appCalls(() => backend);
  const source = await addJob(backend, [{ title: 'Write' }], { title: 'Hidden' });
  const page = { ui: { type: 'composed' } };
  const { id } = await read('POST ', { title: 'Draft', ...page, workflows: [{ jobId: source.id }] });
  // Renamed after it was made, so the map must show the present title, neither `Draft` nor the
  // `Hidden` of the workflow.
  await read(`PUT /${id}/container`, { title: 'Report', ...page });
  const map = mapCalls(backend);
  const [nodeId] = await addNodes(backend, 'Offers');
  await map('POST /mounts', { nodeId, itemType: 'app', itemId: id });
  // Naming the node is what ties this run to it.
  await read(`POST /${id}/run`, { nodeId });
  // Put straight into the app's folder, as if the app had left it there.
  write(id, 'offer.md', '# Offer');
  expect((await map(`GET /nodes/${nodeId}/runs`)).runs).toMatchObject([{ name: 'Report' }]);
  const { files } = await map(`GET /nodes/${nodeId}/outputs`);
  expect(files.map(({ name }: any) => name)).toEqual(['offer.md']);
});
