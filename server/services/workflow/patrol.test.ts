/*
 * Runs the workflow backend in this process against a model server with scripted answers, to see
 * what the patrol does with steps that stall. A typical case starts a job, waits for a certain
 * number of model requests and for the agent to fall idle, runs a pass, and then reads the next
 * prompt or the status of the job. The cases share one database, one agent and one list of
 * requests, so several cancel their job at the end to leave the agent free for the next.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { waitUntil } from '../../../testing/backend.ts';
import { withModel } from '../../../testing/chat.ts';
import { askedIn, finish, markerIn } from '../../../testing/jobs.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';

// The patrol comes once a minute: this test calls it.

let model: ModelServer;
let workflow: typeof import('./index.ts');
let patrol: typeof import('./patrol.ts')['patrol'];
let jobs: typeof import('../../models/job.ts');
let steps: typeof import('../../models/jobSteps.ts');
let db: typeof import('../../models/db.ts');

beforeAll(async () => {
  model = await startModelServer();
  const { env, prepare } = withModel(model, { env: { VANTREL_STEP_TIMEOUT_MS: '60000' } });
  // The settings must be in place before backend code is first imported, as modules may read them
  // while they load. That is why the variables above hold only types until here.
  Object.assign(process.env, env);
  prepare!(process.env.VANTREL_DATA_DIR!);
  db = await import('../../models/db.ts');
  db.initDb();
  const { offerServices } = await import('../../runtime/tools/index.ts');
  offerServices((await import('../toolServices.ts')).toolServices);
  await (await import('../adapters/wiring.ts')).initAdapters();
  workflow = await import('./index.ts');
  ({ patrol } = await import('./patrol.ts'));
  jobs = await import('../../models/job.ts');
  steps = await import('../../models/jobSteps.ts');
});
afterAll(() => model?.close());
beforeEach(() => {
  model.requests.length = 0;
  vi.spyOn(console, 'warn').mockReturnValue();
});

async function startJob(title = 'Report') {
  const { id } = jobs.createJob({ title, agent: 'agent-001' });
  const { id: stepId } = steps.createStep({ jobId: id, title: 'Write' });
  const answer = await workflow.startWorkflow(id, 'input');
  expect(answer).toMatchObject({ success: true });
  return { id, stepId };
}
const statusOf = (id: string) => jobs.getJob(id)!.status;
const errorOf = (id: string) =>
  (db.queryGet<any>('SELECT context_json FROM job_executions WHERE job_id = ?', [id])!
    .context_json as string) ?? '';
/**
 * The patrol sends no reminder to a busy agent, and a turn can outlast its model request, so the
 * tests wait for this before a pass.
 */
const isIdle = async () => {
  const { isAgentBusy } = await import('../turns/index.ts');
  await waitUntil(() => !isAgentBusy('agent-001'));
};

test('an agent that stops without a marker is asked to go on, three times', async () => {
  model.answerAlways('I will go on later.');
  const { id } = await startJob();
  // Request 1 starts the step, so reminder n arrives as request n + 1. Of the two passes, the
  // first clears the mark of the unfinished step before it waits for the message to be sent, and
  // the second then finds nothing to do.
  for (const nudge of [1, 2, 3]) {
    await waitUntil(() => model.requests.length === nudge);
    await isIdle();
    // Two passes at once send one message.
    await Promise.all([patrol(), patrol()]);
    await waitUntil(() => model.requests.length === nudge + 1);
    const asked = askedIn(model.requests.at(-1)!);
    expect(asked).toContain(`的第 1/1 步「Write」时，尚未完成就停止了。这是第 ${nudge}/3 次续跑提醒`);
    expect(asked).toContain(markerIn(model.requests[0]!)!);
  }
  await isIdle();
  // The three reminders are used up, so this pass fails the run and sends nothing: the count stays
  // at 4.
  await patrol();
  expect(statusOf(id)).toBe('idle');
  expect(errorOf(id)).toContain('after 3 follow-up nudges');
  expect(model.requests).toHaveLength(4);
});

test('what an agent asks stands on its step at once, and comes back to it with the answer', async () => {
  model.answerAlways('Which colour?');
  const { id, stepId } = await startJob();
  const step = () => steps.getStepWithHistory(stepId);
  // The reply has no marker, so the step stays in progress although its output already shows the
  // question.
  await waitUntil(() => step()!.output);
  expect(step()).toMatchObject({ status: 'in-progress', output: 'Which colour?' });
  await isIdle();
  await workflow.retryStep(id, stepId, 'Blue');
  await waitUntil(() => step()!.output);
  expect(askedIn(model.requests[1]!)).toContain(
    '**你上次执行这一步时说：**\n\nWhich colour?\n\n---\n\n**用户补充说明（请注意以下调整）：**\n\nBlue\n',
  );
  await workflow.cancelJob(id);
});

test('whoever goes on with a step knows what was done for it, and what the user has said since', async () => {
  const { sendUserMessage } = await import('../chat/index.ts');
  const call = (name: string, args: object) => [{ toolCall: { name, arguments: args } }];
  const write = (title: string, content = 'x') => call('kb_write', { title, content });
  const text = `Dear customer, ${'here is the price. '.repeat(200)}`;
  // Both texts are long enough to be shortened in later prompts: the offer at its end, the
  // question in its middle.
  const question = `${'Both sell well. '.repeat(300)}Shall I offer blue or red?`;
  model.answer(write('Offer', text), call('kb_tree', {}), question);
  const { id, stepId } = await startJob();
  await waitUntil(() => steps.getStep(stepId)!.output);
  await isIdle();

  model.answer(write('Colours'), [{ text: 'Blue, I have noted it.' }, { finish: 'length' }]);
  const agent = { adapterName: 'crewai', agentId: 'agent-001', isBuiltIn: true };
  await sendUserMessage(agent, { agentId: 'agent-001', content: 'Blue' } as never);
  // Three requests belong to the step (two tool calls and the question) and two to the chat (a
  // tool call and the closing text).
  await waitUntil(() => model.requests.length === 5);
  await isIdle();

  const expectTold = (asked: string) => {
    // The newer call comes first, and the call of kb_tree is left out of the list.
    expect(asked.match(/- kb_write .*/g)).toEqual([
      expect.stringMatching(/^- kb_write \{"title":"Colours","content":"x"\} → \S/),
      expect.stringMatching(/^- kb_write \{"title":"Offer","content":"Dear customer, .*…"\} → \S/),
    ]);
    expect(asked).not.toContain('kb_tree');
    expect(asked).toMatch(/用户：Blue\n\n你：Blue, I have noted it\.\n（已达到模型的输出上限，没有说完）/);
  };
  model.answer('Now what?');
  // The chat hasn't completed the step, so the pass still sends a reminder, as request 6.
  await patrol();
  await waitUntil(() => model.requests.length === 6);
  expectTold(askedIn(model.requests[5]!));
  await isIdle();
  await workflow.retryStep(id, stepId);
  await waitUntil(() => model.requests.length === 7);
  expectTold(askedIn(model.requests[6]!));
  expect(askedIn(model.requests[6]!)).toMatch(
    /你（执行这一步时）：Both .* … .*Shall I offer blue or red\?\n/,
  );

  await workflow.cancelJob(id);
  await isIdle();
  // Unlike a retry, a new start after cancelling tells the agent nothing of the earlier run.
  await workflow.startWorkflow(id);
  await waitUntil(() => model.requests.length === 8);
  expect(askedIn(model.requests[7]!)).not.toMatch(/kb_write|Blue/);
  await workflow.cancelJob(id);
});

test('work that lacked nothing but its marker counts when that comes alone', async () => {
  model.answer('The whole report.', request => `${markerIn(request)}\nstatus: complete\nmessage: Done`);
  const { id, stepId } = await startJob();
  await waitUntil(() => steps.getStep(stepId)!.output);
  await isIdle();
  await patrol();
  await waitUntil(() => statusOf(id) === 'done');
  expect(askedIn(model.requests[1]!)).toContain('你上一回合写道：\n\nThe whole report.');
  // The reply that holds only the marker is joined to the text of the turn before, so the report
  // stays in the output.
  expect(steps.getStep(stepId)!.output).toMatch(/^The whole report\.\n\n\[WORKFLOW/);
});

test('a nudge brings the run to its end, also when the agent had named another run', async () => {
  // The first reply names another execution in its marker and so doesn't complete the step; the
  // reply to the reminder names the right one.
  model.answer(request =>
    finish(request)
      .toString()
      .replace(/execution-[\w-]+/, 'execution-another'),
  );
  model.answerAlways(finish);
  const { id } = await startJob();
  await waitUntil(() => model.requests.length === 1);
  await isIdle();
  expect(statusOf(id)).toBe('in-progress');
  await patrol();
  await waitUntil(() => statusOf(id) === 'done');
});

test('a review whose verdict nobody can read is asked again, and told what the user had added', async () => {
  const { id } = jobs.createJob({ title: 'Report', agent: 'agent-001' });
  // Step 1 is a task, so the unreadable review line there just advances the run. Step 2 is a
  // review with a way for a failure, so the same line leaves it unclear and the run stays put.
  const transitions = '{"pass":"3","fail":"1"}';
  for (const [stepOrder, stepType] of ['task', 'review', 'task'].entries()) {
    steps.createStep({ jobId: id, title: 'Step', stepOrder, stepType, transitions });
  }
  model.answerAlways(request => finish(request, 'status: complete\nreview: It reads well'));
  await workflow.startWorkflow(id, 'input');
  await waitUntil(() => model.requests.length === 2);
  await isIdle();
  expect(statusOf(id)).toBe('in-progress');
  const note = 'Mind the Sunday';
  await workflow.retryStep(id, steps.getStepsForJob(id)[1]!.id, note);
  await waitUntil(() => model.requests.length === 3);
  await isIdle();
  await patrol();
  // Request 1 was the task, 2 the review and 3 the retry with the note. The reminder is the fourth
  // and has to repeat the note, because the agent remembers nothing of the turn before.
  await waitUntil(() => model.requests.length === 4);
  const asked = askedIn(model.requests[3]!);
  expect(asked).toContain('没有给出能够识别的审核结果');
  expect(asked).toContain(note);
  await workflow.cancelJob(id);
});

test('a step that takes too long fails and frees its agent; waiting for the agent and sleep do not count', async () => {
  // The answer stays open for a minute, so the first turn keeps the agent busy and the second job
  // has to wait for it.
  model.answerAlways([{ text: 'Hm' }, { wait: 60_000 }]);
  const first = await startJob('First');
  await waitUntil(() => model.requests.length === 1);
  const second = await startJob('Second');

  let clock = performance.now();
  const patrolAfter = async (ms: number) => {
    clock += ms;
    const now = vi.spyOn(performance, 'now').mockReturnValue(clock);
    await patrol();
    now.mockRestore();
  };
  try {
    await patrolAfter(50_000);
    expect(statusOf(first.id)).toBe('in-progress');
    // The first job has now worked for about 100 seconds, above its limit of 60; at the pass
    // before, it was about 50.
    await patrolAfter(50_000);
    expect(errorOf(first.id)).toContain('Step timed out (no response for 1 minutes)');
    await model.requests[0]!.closed;
    await waitUntil(() => model.requests.length === 2);
    // The clock has moved on just as far for the second job, but the agent was taken by the first,
    // so it hasn't timed out.
    expect(statusOf(second.id)).toBe('in-progress');
  } finally {
    await workflow.cancelJob(second.id);
  }
});

test('a run whose end could not be stored is ended later', async () => {
  const { id } = jobs.createJob({ title: 'Left' });
  const { createExecution } = await import('../../models/jobExecutions.ts');
  const { beginWorkflowState } = await import('../../models/workflowState.ts');
  jobs.setJobStatus(id, 'in-progress');
  // A running state with no assignment behind it is what remains when the end of a run can't be
  // stored. The pass recognises the run by that gap and fails it.
  beginWorkflowState(id, createExecution(id).id, 1);
  await patrol();
  expect(statusOf(id)).toBe('idle');
  expect(errorOf(id)).toContain('no agent works on it');
});
