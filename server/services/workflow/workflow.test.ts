import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import { addJob, askedIn, finish, markerIn, stepIn } from '../../../testing/jobs.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';
import { type ModelRequest, type ModelServer, startModelServer } from '../../../testing/modelServer.ts';

let model: ModelServer;
let backend: TestBackend;
let events: LiveEvents;
beforeAll(async () => {
  model = await startModelServer();
  backend = await startBackend(withModel(model, { agents: ['agent-001', 'agent-002'] }));
  events = await backend.events();
});
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await model?.close();
});
beforeEach(() => {
  model.requests.length = 0;
  model.answerAlways(finish);
});

const start = (jobId: string, more: object = {}) =>
  backend.json('/api/workflow/start', { body: { jobId, ...more } });
const recover = (what: string, jobId: string, stepId: string, note?: string) =>
  backend.json(`/api/workflow/${what}-step`, { body: { jobId, stepId, note } });
const ended = (jobId: string, event: 'workflow_completed' | 'workflow_error' = 'workflow_completed') =>
  events.next(event, data => data.jobId === jobId);
const jobOf = async (id: string) => (await backend.json('/api/jobs')).jobs.find((job: any) => job.id === id);
const stepsOf = async (id: string) => (await backend.json(`/api/jobs/${id}/steps`)).steps;
const runsOf = async (id: string) => (await backend.json(`/api/jobs/${id}/executions`)).executions;

test('runs the steps of a job one after another, and back when a review rejects one', async () => {
  let reviews = 0;
  model.answerAlways(request => {
    if (stepIn(request) !== 2) return finish(request);
    reviews++;
    return finish(
      request,
      reviews === 1 ? 'status: complete\nreview: 驳回' : 'status: complete\nreview: pass',
    );
  });
  const { id } = await addJob(backend, [
    { title: 'Write', description: 'Write about {input} for {{reader}}', agent: 'CrewAI:agent-001' },
    { title: 'Check', stepType: 'review', agent: 'agent-002', transitions: '{"pass":"3","fail":"step-1"}' },
    { title: 'Send' },
  ]);
  const answer = await start(id, { userInput: 'cats & $& dogs' });
  expect(answer).toMatchObject({ success: true, started: true, currentStep: 1, totalSteps: 3 });
  expect(await start(id)).toMatchObject({ error: 'Job already in progress', code: 'JOB_IN_PROGRESS' });
  await ended(id);

  const asked = model.requests.filter(markerIn);
  expect(asked.map(stepIn)).toEqual([1, 2, 1, 2, 3]);
  expect(askedIn(asked[0]!)).toContain('步骤描述：Write about cats & $& dogs for {{reader}}\n');
  expect(askedIn(asked[2]!)).toContain('**审核驳回意见（请根据以下意见修改后重新提交）：**\n\nDone');
  expect(askedIn(asked[2]!)).toContain('## 你上次完成第 1 步「Write」时的输出\n\nResult 1\n\nDone\n');
  expect(askedIn(asked[4]!)).toContain(
    '**前序步骤产出摘要（供你参考）：**\n\n## 第 1 步「Write」的输出\n\nResult 1\n\nDone\n\n---\n\n## 第 2 步',
  );
  expect(model.requests).toHaveLength(5);

  expect(await jobOf(id)).toMatchObject({ status: 'done', lastExecution: { status: 'completed' } });
  const steps = await stepsOf(id);
  expect(steps.map((step: any) => [step.status, step.history.length])).toEqual([
    ['completed', 1],
    ['completed', 1],
    ['completed', 0],
  ]);
  const [run] = await runsOf(id);
  expect(run).toMatchObject({ id: answer.executionId, status: 'completed', input_summary: 'cats & $& dogs' });
  expect(run.stepsData[2].output).toMatch(/^Result 3\n\[WORKFLOW job-/);
  expect(await backend.json(`/api/workflow/status?jobId=${id}`)).toMatchObject({
    status: 'completed',
    currentStep: 3,
    totalSteps: 3,
  });
});

test('goes on from a failed step with a note, in a run of its own', async () => {
  model.answerAlways(request => finish(request, 'status: error'));
  const { id, stepIds } = await addJob(backend, [{ title: 'One' }, { title: 'Two' }]);
  const { executionId } = await start(id, { userInput: 'the input' });
  expect(await ended(id, 'workflow_error')).toEqual({ jobId: id, error: 'Done' });
  expect(await jobOf(id)).toMatchObject({ status: 'idle', lastExecution: { status: 'error' } });
  expect(await recover('retry', id, stepIds[1]!)).toEqual({
    success: false,
    error: 'Only failed or in-progress steps can be retried',
  });

  model.answerAlways(finish);
  const retried = await recover('retry', id, stepIds[0]!, 'Mind the gap');
  expect(retried).toMatchObject({ success: true, stepIndex: 1, totalSteps: 2 });
  await ended(id);
  const prompt = askedIn(model.requests[1]!);
  expect(prompt).toContain('\n[用户原始输入] the input\n');
  expect(prompt).toContain('**用户补充说明（请注意以下调整）：**\n\nMind the gap\n');
  expect(await runsOf(id)).toMatchObject([
    { id: retried.executionId, status: 'completed', input_summary: 'the input' },
    {
      id: executionId,
      status: 'error',
      context: { executionError: 'Done', replacedByExecutionId: retried.executionId },
      stepsData: [{ status: 'error', output: expect.stringContaining('status: error') }, { output: null }],
    },
  ]);
});

test('a note stays with its step when a review rejects that, and the reviewer reads it too', async () => {
  const ends = ['status: error', '', 'status: complete\nreview: 驳回', '', 'status: complete\nreview: pass'];
  model.answer(...ends.map(end => (request: ModelRequest) => finish(request, end || undefined)));
  const { id, stepIds } = await addJob(backend, [
    { title: 'Write' },
    { title: 'Check', stepType: 'review', transitions: '{"fail":"1"}' },
    { title: 'Send' },
  ]);
  await start(id);
  await ended(id, 'workflow_error');
  await recover('retry', id, stepIds[0]!, 'Mind the gap');
  await ended(id);
  const asked = model.requests.filter(markerIn);
  expect(asked.map(stepIn)).toEqual([1, 1, 2, 1, 2, 3]);
  expect(asked.map(request => askedIn(request).includes('Mind the gap'))).toEqual([
    false,
    true,
    true,
    true,
    true,
    false,
  ]);
  expect(askedIn(asked[4]!)).toContain('**用户对第 1 步「Write」的补充说明：**\n\nMind the gap\n');
});

test('skips a step while its agent still works on it, however often the user clicks', async () => {
  const hold = Promise.withResolvers<void>();
  model.answerAlways(request =>
    stepIn(request) === 1 ? [{ text: 'Half' }, { until: hold.promise }] : finish(request),
  );
  const { id, stepIds } = await addJob(backend, [{ title: 'One' }, { title: 'Two' }]);
  await start(id);
  await waitUntil(() => model.requests.length === 1);
  const answers = await Promise.all([recover('skip', id, stepIds[0]!), recover('skip', id, stepIds[0]!)]);
  expect(answers).toEqual(Array(2).fill({ success: true, action: 'advanced', nextStep: 2 }));
  await ended(id);
  hold.resolve();
  expect(model.requests.filter(request => stepIn(request) === 2)).toHaveLength(1);
  expect(await stepsOf(id)).toMatchObject([
    { status: 'skipped', output: 'Skipped by user' },
    { status: 'completed' },
  ]);
  expect(await runsOf(id)).toMatchObject([{ status: 'completed' }]);
});

test('marks later steps that the user settles, and passes over them, also after a failure', async () => {
  const hold = Promise.withResolvers<void>();
  model.answerAlways(request => [
    { until: hold.promise },
    { text: String(finish(request, 'status: error')) },
  ]);
  const titles = ['One', 'Two', 'Three', 'Four'];
  const { id, stepIds } = await addJob(
    backend,
    titles.map(title => ({ title })),
  );
  await start(id);
  const stays = { success: true, action: 'advanced', nextStep: 1 };
  expect(await recover('skip', id, stepIds[3]!)).toEqual(stays);
  expect(await backend.json(`/api/workflow/status?jobId=${id}`)).toMatchObject({ status: 'running' });
  hold.resolve();
  await ended(id, 'workflow_error');
  expect(await recover('complete', id, stepIds[1]!, 'By hand')).toEqual(stays);
  expect(await jobOf(id)).toMatchObject({ status: 'idle' });

  model.requests.length = 0;
  model.answerAlways(finish);
  await recover('retry', id, stepIds[0]!);
  await ended(id);
  expect(model.requests.map(stepIn)).toEqual([1, 3]);
  const ends = (await stepsOf(id)).map((step: any) => step.status);
  expect(ends).toEqual(['completed', 'completed', 'completed', 'skipped']);
});

test('a stopped run goes on at the step where it stopped', async () => {
  model.answerAlways(request =>
    stepIn(request) === 2 ? [{ text: 'Half' }, { wait: 60_000 }] : finish(request),
  );
  const { id, stepIds } = await addJob(backend, [{ title: 'One' }, { title: 'Two' }, { title: 'Three' }]);
  await start(id);
  await waitUntil(() => model.requests.length === 2);
  await backend.json(`/api/jobs/${id}/cancel`, { method: 'POST' });
  expect(await recover('retry', id, stepIds[2]!)).toMatchObject({ success: false });
  model.answerAlways(finish);
  expect(await recover('retry', id, stepIds[1]!)).toMatchObject({ success: true, stepIndex: 2 });
  await ended(id);
  expect(await runsOf(id)).toMatchObject([{ status: 'completed' }, { status: 'cancelled' }]);
});

test('a run that has ended early goes on at its step after others were deleted, or else at the next', async () => {
  const remove = (stepId: string) => backend.json(`/api/job-steps/${stepId}`, { method: 'DELETE' });
  const titles = ['Read', 'Write', 'Check', 'Send'].map(title => ({ title }));
  model.answerAlways(request => finish(request, stepIn(request) === 3 ? 'status: error' : undefined));
  const { id, stepIds } = await addJob(backend, titles);
  await start(id);
  await ended(id, 'workflow_error');
  await remove(stepIds[0]!);
  const status = () => backend.json(`/api/workflow/status?jobId=${id}`);
  expect(await status()).toMatchObject({ currentStep: 2, totalSteps: 3 });
  await remove(stepIds[2]!);
  expect((await stepsOf(id)).map((step: any) => step.status)).toEqual(['completed', 'pending']);
  model.requests.length = 0;
  expect(await recover('retry', id, stepIds[3]!)).toMatchObject({ success: true, stepIndex: 2 });
  await ended(id);
  expect(model.requests.map(askedIn)).toEqual([expect.stringContaining('步骤名称：Send')]);
});

test.each([
  ['retry', ['completed', 'completed'], ['Write']],
  ['skip', ['skipped', 'completed'], []],
  ['complete', ['completed', 'completed'], []],
])('a run whose last step was deleted stands beside the one before it, for %s', async (help, ends, asked) => {
  model.answerAlways(request => finish(request, stepIn(request) === 2 ? 'status: error' : undefined));
  const { id, stepIds } = await addJob(backend, [{ title: 'Write' }, { title: 'Send' }]);
  await start(id);
  await ended(id, 'workflow_error');
  await backend.json(`/api/job-steps/${stepIds[1]}`, { method: 'DELETE' });
  model.requests.length = 0;
  expect(await recover(help, id, stepIds[0]!)).toMatchObject({ success: true });
  await ended(id);
  const { status, lastExecution } = await jobOf(id);
  const [step] = await stepsOf(id);
  expect([step.status, lastExecution.status, status]).toEqual([...ends, 'done']);
  expect(step.output).toContain(help === 'skip' ? 'Skipped by user' : 'Result 1');
  expect(model.requests.map(request => /步骤名称：(.*)/.exec(askedIn(request))![1])).toEqual(asked);
});

test('gives up when a review rejects the same step again and again', async () => {
  model.answerAlways(request =>
    finish(request, stepIn(request) === 2 ? 'status: complete\nreview: **Rejected**' : undefined),
  );
  const transitions = '{"pass":"3","fail":"1"}';
  const { id, stepIds } = await addJob(backend, [
    { title: 'Write' },
    { title: 'Check', stepType: 'review', transitions },
    { title: 'Publish' },
  ]);
  await start(id);
  const error = 'Step 1 was sent back 10 times and still is not accepted; manual check required';
  expect(await ended(id, 'workflow_error')).toEqual({ jobId: id, error });
  expect(model.requests).toHaveLength(22);
  expect(await stepsOf(id)).toMatchObject([{ history: Array(10).fill({}) }, { status: 'error' }, {}]);

  // Whoever lets it go on has seen to that.
  model.answerAlways(finish);
  await recover('complete', id, stepIds[1]!);
  await ended(id);
  expect(model.requests.map(stepIn).slice(22)).toEqual([3]);
});

test.each<[string, object, string]>([
  ['does not exist', { agent: 'agent-404' }, 'Send failed: There is no agent agent-404'],
  ['is reached by nobody', { agent: 'far:agent-001' }, 'Adapter far not found'],
])('a run fails whose agent %s', async (_, step, error) => {
  const { id } = await addJob(backend, [{ title: 'One', ...step }]);
  expect(await start(id)).toMatchObject({ success: true });
  expect(await ended(id, 'workflow_error')).toEqual({ jobId: id, error });
  expect(await jobOf(id)).toMatchObject({ status: 'idle' });
  expect(model.requests).toEqual([]);
});

test('cancels a run and frees its agent', async () => {
  model.answerAlways([{ text: 'Half' }, { wait: 60_000 }]);
  const { id } = await addJob(backend, [{ title: 'One' }]);
  await start(id);
  await waitUntil(() => model.requests.length === 1);
  expect(await backend.json(`/api/jobs/${id}/cancel`, { method: 'POST' })).toEqual({ success: true });
  await model.requests[0]!.closed;
  expect(await ended(id, 'workflow_error')).toEqual({ jobId: id, error: 'Workflow cancelled by user' });
  expect(await runsOf(id)).toMatchObject([{ status: 'cancelled' }]);
  expect(await stepsOf(id)).toMatchObject([{ status: 'pending' }]);
});

test('a run fails whose agent runtime reports a failure without a word', async () => {
  const hold = Promise.withResolvers<void>();
  model.answerAlways([{ text: 'Half' }, { until: hold.promise }]);
  const { id } = await addJob(backend, [{ title: 'One' }]);
  await start(id);
  const { taskId, agentId } = await events.next('agent_progress', data => data.workflowJobId === id);
  await backend.json('/api/agent/progress', { body: { type: 'error', taskId, agentId, jobId: id } });
  expect(await ended(id, 'workflow_error')).toEqual({ jobId: id, error: 'Agent execution failed: unknown' });
  hold.resolve();
});

test('keeps the reply that ended a step, and no trace of a turn that failed', async () => {
  const { id, stepIds } = await addJob(backend, [{ title: 'One' }], { agent: 'agent-002' });
  const said = async () => {
    const { messages } = await backend.json('/api/messages/history?agentId=agent-002');
    return messages.filter((message: any) => message.type === 'chat').map((message: any) => message.content);
  };
  const before = await said();
  model.answerAlways({ status: 401, body: { error: { message: 'Invalid API key' } } });
  await start(id);
  const { error } = await ended(id, 'workflow_error');
  expect(error).toMatch(/^Agent execution failed: /);

  model.answerAlways(finish);
  await recover('retry', id, stepIds[0]!);
  await ended(id);
  await waitUntil(async () => (await said()).length > before.length);
  expect((await said()).slice(before.length)).toEqual([expect.stringMatching(/^Result 1\n/)]);
});

test('lets the user settle steps, in a new run where the last one had ended', async () => {
  const { id, stepIds } = await addJob(backend, [{ title: 'One' }, { title: 'Two' }]);
  model.answerAlways(request => finish(request, stepIn(request) === 2 ? 'status: failed' : undefined));
  await start(id);
  await ended(id, 'workflow_error');
  const settled = await recover('complete', id, stepIds[1]!, 'By hand');
  expect(settled).toEqual({ success: true, action: 'complete' });
  expect(await stepsOf(id)).toMatchObject([
    { status: 'completed' },
    { status: 'completed', output: 'By hand' },
  ]);
  expect(await runsOf(id)).toMatchObject([{ status: 'completed' }, { status: 'error' }]);
  expect(await jobOf(id)).toMatchObject({ status: 'done' });
  expect(model.requests.filter(markerIn)).toHaveLength(2);
});

test('begins behind the steps that the user settles before the first run', async () => {
  const { id, stepIds } = await addJob(backend, [{ title: 'One' }, { title: 'Two' }]);
  model.answerAlways(request => finish(request));
  const advanced = { success: true, action: 'advanced', nextStep: 2 };
  expect(await recover('complete', id, stepIds[0]!, 'By hand')).toEqual(advanced);
  await ended(id);
  expect(await stepsOf(id)).toMatchObject([{ output: 'By hand' }, { status: 'completed' }]);
  expect(await runsOf(id)).toMatchObject([{ status: 'completed' }]);
  expect(model.requests.filter(markerIn).map(stepIn)).toEqual([2]);
});

test('a run fails whose next step is for nobody', async () => {
  const { id, stepIds } = await addJob(backend, [{ title: 'One', agent: 'agent-001' }, { title: 'Two' }], {
    agent: undefined,
  });
  model.answerAlways([{ text: 'Hm' }, { wait: 60_000 }]);
  await start(id);
  const error = 'Step has no agent specified';
  expect(await recover('skip', id, stepIds[0]!)).toEqual({ success: false, error });
  expect(await ended(id, 'workflow_error')).toEqual({ jobId: id, error });
  expect(await jobOf(id)).toMatchObject({ status: 'idle', lastExecution: { status: 'error' } });
});

test('keeps the files of a mini app before the eyes of its agents', async () => {
  const { id } = await addJob(backend, [{ title: 'One' }]);
  const folder = join(backend.dataDir, 'app-data', id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'prices.csv'), '');
  await start(id);
  await ended(id);
  const system = model.requests[0]!.body.messages.filter(({ role }: any) => role === 'system');
  expect(system.at(-1).content).toContain(`[App Workspace]\nThis app bundles resource files at: ${folder}\n`);
});
