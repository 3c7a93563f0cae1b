/*
 * Kills a real backend with SIGKILL in the middle of its work, starts another on the same data
 * folder and checks what has survived. Each test runs the first backend in a block of its own, so
 * it is gone before the second opens the folder. A model server scripted by the test outlives
 * both, and its list of requests shows how far the work had come and what the agent was told
 * afterwards. The retry always goes through the retry-step route.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { addJob, askedIn, finish, markerIn, stepIn } from '../../../testing/jobs.ts';
import { type ModelAnswer, type ModelRequest, startModelServer } from '../../../testing/modelServer.ts';

/**
 * The answer begins and then stalls for a minute, so the kill falls into an unfinished turn.
 */
const HANG: ModelAnswer = [{ text: 'Hm' }, { wait: 60_000 }];

/** What keeps each job when the backend is killed, and at which step. */
const STATES: Record<string, { step: number; answer: (request: ModelRequest) => ModelAnswer }> = {
  working: { step: 2, answer: request => (stepIn(request) === 2 ? HANG : finish(request)) },
  // More than the next step can be told.
  summing: {
    step: 2,
    // A request with a marker gets 6000 times five characters, 30,000 in all, before the end of
    // its step. The request without a marker that follows is left hanging, which stops the run at
    // step 2 with step 1 done.
    answer: request => (markerIn(request) ? `${'word '.repeat(6000)}${finish(request)}` : HANG),
  },
  silent: { step: 1, answer: () => 'Later.' },
  // Its agent is busy with its chat.
  waiting: { step: 1, answer: () => HANG },
};

test('a killed run has failed, whatever it was doing, and goes on from where it was', async () => {
  await using model = await startModelServer();
  // Disposal runs in reverse order of declaration, so a backend declared further down is closed
  // before its folder is removed.
  using folder = new DisposableStack();
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-jobs-'));
  folder.defer(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
  const agents = Object.keys(STATES);
  const options = { ...withModel(model, { agents, contextLength: 60_000 }), dataDir };
  const jobs = new Map<string, string>();

  // The answer is chosen by the agent's name after the opening bracket, which works because jobs
  // and steps are titled with that name. A request that names none of them hangs.
  model.answerAlways(request => {
    const agent = agents.find(name => askedIn(request).includes(`「${name}`));
    return agent ? STATES[agent]!.answer(request) : HANG;
  });
  {
    await using backend = await startBackend(options);
    // Sent before any job starts, so that this agent's turn is already taken when its job arrives.
    await say(backend, 'waiting', 'Hello');
    for (const agent of agents) {
      const steps = [{ title: `${agent} 1` }, { title: `${agent} 2` }];
      const { id } = await addJob(backend, steps, { title: agent, agent });
      await backend.json('/api/workflow/start', { body: { jobId: id } });
      jobs.set(agent, id);
    }
    // One for the chat, two, two and one for the jobs.
    await waitUntil(() => model.requests.length === 6);
    await backend.stop('SIGKILL');
  }

  // From here on each step is finished at once, so a retried run can reach its end.
  model.answerAlways(finish);
  await using backend = await startBackend(options);
  const events = await backend.events();
  const { messages: rows } = await backend.json('/api/messages/history?type=system');
  for (const [agent, jobId] of jobs) {
    const { step } = STATES[agent]!;
    const [run] = (await backend.json(`/api/jobs/${jobId}/executions`)).executions;
    expect(run).toMatchObject({ status: 'error', stepsData: [{}, {}] });
    const notices = rows.filter(({ type, job_id }: any) => type === 'workflow_error' && job_id === jobId);
    // toMatchObject compares the length of arrays too, so this also proves that the job has
    // exactly one such notice.
    expect(notices).toMatchObject([{ to_agent: agent }]);
    expect(notices[0].content).toContain(
      `step ${step}/2 failed (Agent Agent ${agent}): The system was closed`,
    );
    const { steps } = await backend.json(`/api/jobs/${jobId}/steps`);
    // findIndex gives -1 when no step has failed, which becomes 0 and matches neither step 1 nor
    // step 2.
    expect(steps.findIndex(({ status }: any) => status === 'error') + 1).toBe(step);

    const body = { jobId, stepId: steps[step - 1].id };
    expect(await backend.json('/api/workflow/retry-step', { body })).toMatchObject({ success: true });
    await events.next('workflow_completed', data => data.jobId === jobId);
  }
});

test('what was done for a step, and what a review has against it, outlives the backend', async () => {
  await using model = await startModelServer();
  using folder = new DisposableStack();
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-jobs-'));
  folder.defer(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
  const options = { ...withModel(model), dataDir };
  const judge = (verdict: string) => (request: ModelRequest) =>
    finish(request, `status: complete\nreview: ${verdict}`);
  const write: ModelAnswer = [
    { toolCall: { name: 'kb_write', arguments: { title: 'Offer', content: 'x' } } },
  ];
  // Leaves out the last two messages, the tool call and its result, so that finish sees the
  // request as it was before the call.
  const beforeCall = (request: ModelRequest): ModelRequest => {
    return { ...request, body: { messages: request.body.messages.slice(0, -2) } };
  };
  // Request 1 calls the tool, 2 ends the writing, 3 is the review that rejects it, and 4 is the
  // second try at writing, which hangs until the kill.
  model.answer(write, request => judge('pass')(beforeCall(request)), judge('驳回'), HANG);

  // A failed review leads back to step 1.
  const transitions = '{"fail":"1"}';
  let body = {};
  {
    await using backend = await startBackend(options);
    const steps = [{ title: 'Write' }, { title: 'Check', stepType: 'review', transitions }];
    const { id: jobId, stepIds } = await addJob(backend, steps);
    body = { jobId, stepId: stepIds[0] };
    await backend.json('/api/workflow/start', { body });
    // The fourth request is only made once the rejection has moved the run back, so the objection
    // is stored before the kill.
    await waitUntil(() => model.requests.length === 4);
    await backend.stop('SIGKILL');
  }
  model.answerAlways(judge('pass'));
  await using backend = await startBackend(options);
  const events = await backend.events();
  expect(await backend.json('/api/workflow/retry-step', { body })).toMatchObject({ success: true });
  await events.next('workflow_completed');
  // Index 4 is the first request after the restart and index 3 the last before it. Both have to
  // list the earlier tool call.
  const asked = askedIn(model.requests[4]!);
  for (const text of [askedIn(model.requests[3]!), asked])
    expect(text).toContain('\n- kb_write {"title":"Offer"');
  expect(asked).toContain('时的输出\n\nResult 1\n');
  // The objection begins with the short message of the reply, "Done", followed by its text, as
  // objectionIn puts them together.
  expect(asked).toContain('**审核驳回意见（请根据以下意见修改后重新提交）：**\n\nDone\n\nResult 2\n');
});

test('a step that was killed knows afterwards what it had done, and what may have been done', async () => {
  await using model = await startModelServer();
  using folder = new DisposableStack();
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-jobs-'));
  folder.defer(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
  const options = { ...withModel(model), dataDir };
  const run = (command: string) => [{ toolCall: { name: 'shell_command', arguments: { command } } }];
  model.answer(run('echo sent'), run('sleep 60'));

  let body = {};
  {
    await using backend = await startBackend(options);
    const events = await backend.events();
    const { id: jobId, stepIds } = await addJob(backend, [{ title: 'Send' }]);
    body = { jobId, stepId: stepIds[0] };
    await backend.json('/api/workflow/start', { body });
    // Waiting for the start of the second command makes sure that the first has ended and the
    // second is still running at the kill.
    const isStarted = ({ type, data }: any) => type === 'tool_started' && data.params.includes('sleep');
    await events.next('agent_progress', isStarted);
    await backend.stop('SIGKILL');
  }
  await using backend = await startBackend(options);
  await backend.json('/api/workflow/retry-step', { body });
  // Two requests came before the kill, one for each command; the third belongs to the retry.
  await waitUntil(() => model.requests.length === 3);
  const [first, second, ...others] = askedIn(model.requests[2]!).match(/^- shell_command.*/gm)!;
  expect(first).toMatch(/"echo sent".* → .*sent/);
  // The Chinese words say that the call was interrupted while it ran and that its result is
  // unknown.
  expect(second).toMatch(/"sleep 60".* → 执行时被中断，结果未知/);
  // Each call is listed once, although the step has been begun twice.
  expect(others).toEqual([]);
});
