/*
 * Follows one workflow job of a crew from its start through a stop by chat, a retry and its
 * completion, and then kills the backend to see what the crew still knows. One model server plays
 * the job's steps, the manager and the members, and two variables change its answers on the way.
 * The steps of the story build on each other, so their order can't be changed.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import { addJob, askedIn, finish, markerIn, stepIn } from '../../../testing/jobs.ts';
import { type ModelAnswer, startModelServer } from '../../../testing/modelServer.ts';

/**
 * Keeps a step running for a minute, long enough to be stopped by the user.
 */
const HANG: ModelAnswer = [{ text: 'Hm' }, { wait: 60_000 }];

test('a crew stops its jobs when the user says so, and knows what became of them, also after a restart', async () => {
  await using model = await startModelServer();
  const options = withModel(model, { agents: ['ann', 'ben'] });
  let backend: TestBackend = await startBackend(options);
  const { dataDir } = backend;
  // Disposal runs in reverse order of declaration, so the restarted backend below ends before its
  // directory is removed.
  using folder = new DisposableStack();
  folder.defer(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }));
  let second: ModelAnswer | null = HANG;
  let ann: ModelAnswer = 'Fine.';
  model.answerAlways(request => {
    // Requests of the job are recognized by their marker. Its second step hangs for as long as
    // "second" is set.
    if (markerIn(request)) return stepIn(request) === 2 && second ? second : finish(request);
    const prompt: string = request.body.messages[0].content;
    if (prompt.includes('严格只输出 JSON')) return '{"action":"discuss"}';
    return prompt.includes('workspace/ann') ? ann : 'Good.';
  });

  const crew = { name: 'Desk', agentIds: ['ann', 'ben'], managerAgentId: 'ann' };
  const crewId: string = (await backend.json('/api/crewai/crews', { body: crew })).crew.id;
  /** Answers what the manager's model gets to read before it decides. */
  const tell = async (userInput: string): Promise<string> => {
    const events = await backend.events();
    // Emptied so that the first request afterwards is the one of this run.
    model.requests.length = 0;
    const { taskId } = await backend.json(`/api/crewai/crews/${crewId}/run`, { body: { userInput } });
    const message = { from: 'dashboard', to: crewId, content: userInput, type: 'crew_chat' };
    await backend.json('/api/messages', { body: message });
    await events.next('agent_progress', data => data.taskId === taskId && data.type === 'crew_completed');
    return askedIn(model.requests[0] ?? ({ body: { messages: [{ content: '' }] } } as never));
  };

  const steps = [{ title: 'Find' }, { title: 'Send' }];
  const { id: jobId, stepIds } = await addJob(backend, steps, { title: 'Names', agent: 'ben', crewId });
  const status = async () => (await backend.json(`/api/workflow/status?jobId=${jobId}`)).status;
  const events = await backend.events();
  await backend.json('/api/workflow/start', { body: { jobId } });
  // Waits until the first step is done, so that the stop hits the second.
  await events.next('workflow_step_advanced');
  // An ordinary answer must leave the job running; only the next message stops it.
  await tell('No');
  expect(await status()).toBe('running');
  await tell('Stop!');
  expect(await status()).toBe('cancelled');
  const { messages } = await backend.json(`/api/messages/history?crewId=${crewId}`);
  expect(messages.map(({ content }: any) => content).join()).toContain(
    'The job "Names" has been stopped. "Retry" on its step goes on with it.',
  );

  // Makes ann fail once, which leaves a piece of news to look for after the restart.
  ann = { status: 401, body: { error: { message: 'Wrong key' } } };
  expect(await tell('Go on')).toMatch(/系统: Job "Names" .* cancelled at step 2\/2.*重试/);
  ann = 'Fine.';
  second = null;
  await backend.json('/api/workflow/retry-step', { body: { jobId, stepId: stepIds[1] } });
  await events.next('workflow_completed');
  // The retried step also gets to read what the user has said in the meantime.
  const retried = model.requests.map(askedIn).find(text => text.includes('第 2/2 步'));
  expect(retried).toMatch(/用户：Stop!\n[\s\S]*用户：Go on\n[\s\S]*此后用户让这个工作继续/);

  // SIGKILL can't be handled by the process, so whatever the crew knows afterwards must already
  // have been on disk.
  await backend.stop('SIGKILL');
  backend = await startBackend({ ...options, dataDir });
  await using _ = backend;
  const known = await tell('Which two names?');
  expect(known).toMatch(/系统: \[Agent ann\] Task failed: The API key is invalid/);
  expect(known).toMatch(/系统: Job "Names" .* completed\n结果：Result 2\n\nDone\n用户: Which/);
});
