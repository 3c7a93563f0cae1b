/*
 * Drives the job tools against a started backend and a model server, from planning a job to
 * deleting it, and checks their replies and what is stored afterwards. The tests share one backend
 * and run in order: each expects an empty list of jobs or leaves one behind. The first follows a
 * single job through many replacements of its steps, where each call builds on the list that the
 * one before has stored. The table at the end checks that refused calls give a reason and leave no
 * job.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { withModel } from '../../../../testing/chat.ts';
import { finish } from '../../../../testing/jobs.ts';
import { type ModelServer, startModelServer } from '../../../../testing/modelServer.ts';
import { setBackendPort } from '../../../shared/loopback.ts';

let model: ModelServer;
let backend: TestBackend;
beforeAll(async () => {
  model = await startModelServer();
  // Every request gets this same answer, so the run further down needs no answers planned for its
  // steps.
  model.answerAlways(finish);
  backend = await startBackend(withModel(model));
  // Has to come before the first tool call, as the port is known only once the backend runs.
  setBackendPort(Number(new URL(backend.url).port));
});
// When the start fails halfway, one of them may be unset, hence the optional calls.
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await model?.close();
});

const { call } = agentTools();
const stepsOf = async (job_id: string) => JSON.parse(await call('get_job_steps', { job_id })).steps;

test('an agent plans a job, changes its steps and runs it', async () => {
  expect(await call('list_jobs')).toBe('No existing jobs found.');
  // Agents are given by name and with a framework prefix, and ways out as an object or as JSON
  // text. In Again, 4 is a position and "Write" a title, which becomes 1: they end as step-4 and
  // step-1. The "x" of Check names no step, and the step after it is taken.
  const steps_json = JSON.stringify([
    { title: 'Write', agentId: 'Agent agent-001' },
    { title: 'Check', stepType: 'review', agent: 'CrewAI:agent-001', transitions: { pass: 'x' } },
    { title: 'Again', stepType: 'review', transitions: '{"pass":4,"fail":"Write"}' },
    { title: 'Send' },
  ]);
  // 16 characters five times make 80, of which the title in the list shows 50.
  const user_input = 'Report on cats. '.repeat(5);
  const created = await call('create_job', { user_input, steps_json });
  const job_id = /^Job (\S+) created with 4 steps \(not started\)/.exec(created)![1]!;
  expect(await call('list_jobs')).toBe(
    `Existing jobs (can be reused as workflow templates):\n- ${job_id}: ${user_input.slice(0, 50)} (status: idle, agent: agent-001)`,
  );
  const steps = await stepsOf(job_id);
  expect(steps).toMatchObject([
    { title: 'Write', agent: 'agent-001', node_id: 'step-1', transitions: null },
    { title: 'Check', agent: 'agent-001', transitions: '{"pass":"step-3","fail":"step-1"}' },
    { title: 'Again', transitions: '{"pass":"step-4","fail":"step-1"}' },
    { title: 'Send', agent: null },
  ]);

  // First has no id and is created; Write keeps its id, and so its node step-1, though it is now
  // second. The other three are left out and go.
  const changed = JSON.stringify([
    { title: 'First', agent: 'agent-001' },
    { ...steps[0], description: 'On dogs' },
  ]);
  expect(await call('update_job_steps', { job_id, steps_json: changed })).toBe(
    `Job ${job_id} workflow updated successfully.`,
  );
  expect(await stepsOf(job_id)).toMatchObject([
    { title: 'First' },
    { id: steps[0].id, title: 'Write', description: 'On dogs', node_id: 'step-1' },
  ]);
  // As the last of three, the review has no step to pass to, and fails to position 2, which is
  // Write.
  const checked = JSON.stringify([...JSON.parse(changed), { title: 'Check', stepType: 'review' }]);
  await call('update_job_steps', { job_id, steps_json: checked });
  expect((await stepsOf(job_id))[2]).toMatchObject({ title: 'Check', transitions: '{"fail":"2"}' });
  // The review stays with its step, whether the agent leaves its way out or copies it.
  const [, write, check] = await stepsOf(job_id);
  const replaceBy = async (list: object[]) => {
    await call('update_job_steps', { job_id, steps_json: JSON.stringify(list) });
    return (await stepsOf(job_id)).at(-1);
  };
  // JSON drops the undefined transitions. Write was at 2 and is now at 1, so the stored way
  // follows it.
  const moved = await replaceBy([write, { ...check, transitions: undefined }]);
  expect(moved).toMatchObject({ id: check.id, transitions: '{"fail":"1"}' });
  // Here the old way {"fail":"1"} is sent back unchanged, and still becomes 2, because New pushes
  // Write down.
  expect(await replaceBy([{ title: 'New' }, write, moved])).toMatchObject({ transitions: '{"fail":"2"}' });
  // None of these ids is stored. "step-1" is the node of Write, which therefore keeps its id under
  // a new title; 2 matches no node, and Check is found by its title.
  await replaceBy([
    { id: 9, title: 'New' },
    { id: 'step-1', title: 'Rewrite' },
    { id: 2, title: 'Check' },
  ]);
  expect((await stepsOf(job_id)).slice(1)).toMatchObject([
    { id: write.id, title: 'Rewrite' },
    { id: check.id },
  ]);
  await call('update_job_steps', { job_id, steps_json: changed });

  // Kept is created before the empty step fails, and nothing is deleted by then: First, Write and
  // Kept make three.
  const failing = JSON.stringify([{ title: 'Kept' }, {}]);
  expect(await call('update_job_steps', { job_id, steps_json: failing })).toBe(
    'Failed to update job steps: title required',
  );
  expect(await stepsOf(job_id)).toHaveLength(3);

  // Listening starts before the run, so that its end can't be missed.
  const events = await backend.events();
  // Back to two steps, which the reply of run_job counts.
  await call('update_job_steps', { job_id, steps_json: changed });
  expect(await call('run_job', { job_id })).toBe(`Job ${job_id} started (2 steps).`);
  // The changes below need a job that is no longer running.
  await events.next('workflow_completed', data => data.jobId === job_id);
  expect(await call('update_job', { job_id, updates_json: '{"title":"Cats"}' })).toBe(
    `Job ${job_id} updated.`,
  );
  // No type is given: recurring follows from the times.
  const updates_json = '{"agent":"Agent agent-001","scheduleTimes":["09:00"]}';
  await call('update_job', { job_id, updates_json });
  const { jobs } = await backend.json('/api/jobs');
  expect(jobs).toMatchObject([{ type: 'recurring', scheduleTimes: ['09:00'], agentId: 'agent-001' }]);
  expect(await call('delete_job', { job_id })).toBe(`Job ${job_id} deleted.`);
});

test('a new job has the title that an agent gives it', async () => {
  // The steps come as a list under another name than steps_json, and are taken all the same.
  const plan = { user_input: 'Report on cats', title: 'Cats', steps: [{ title: 'Write' }] };
  const [, job_id] = /^Job (\S+) created/.exec(await call('create_job', plan))!;
  expect(await call('list_jobs')).toContain(`- ${job_id}: Cats (`);
  // The table below expects that no job is left.
  await call('delete_job', { job_id });
});

// Each row has a tool, its arguments and the start of the reason, without "Failed to". Where the
// job x doesn't exist and an agent is still what is refused, the arguments were checked before the
// job was looked up.
test.each([
  [
    'create_job',
    { user_input: 'x', steps_json: '' },
    'create job: No steps provided and no sourceJobId to reuse',
  ],
  ['create_job', { user_input: 'x', steps_json: '[{"title":"A"},{}]' }, 'create job: title required'],
  [
    'create_job',
    { source_job_id: 'j' },
    'create job: source_job_id starts an existing Job; use run_job instead.',
  ],
  [
    'create_job',
    { user_input: 'x', steps_json: '[{"title":"A","agent":"nobody"}]' },
    'create job: there is no agent "nobody". Agents: agent-001 (Agent agent-001)',
  ],
  [
    'update_job_steps',
    { job_id: 'x', steps_json: '[{"title":"A","agentId":"nobody"}]' },
    'update job steps: there is no agent "nobody". Agents: agent-001 (Agent agent-001)',
  ],
  ['run_job', { job_id: 'none' }, 'run job: Source job not found'],
  ['update_job', { job_id: 'none', updates_json: '{}' }, 'update job: Job not found'],
  [
    'create_job',
    { user_input: 'x', steps_json: '[{"title":"A","stepType":"plandeck","plandeckId":"PD-9"}]' },
    'create job: there is no Plandeck "PD-9". Plandecks: ',
  ],
  [
    'create_job',
    { user_input: 'x', steps_json: '[{"title":"A","stepType":"card"}]' },
    'create job: there is no stepType "card". Types: task, plandeck, review',
  ],
  [
    'create_job',
    { user_input: 'x', steps_json: '[{"title":"A","step_type":"plandeck"}]' },
    'create job: the step "A" has stepType plandeck, and needs a plandeckId',
  ],
  [
    'create_job',
    { user_input: 'x', steps_json: '[{"title":"A","plandeck_id":"PD-9"}]' },
    'create job: there is no Plandeck "PD-9"',
  ],
  [
    'update_job',
    { job_id: 'x', updates_json: '{"name":"A"}' },
    'update job: a job has no name to change. Fields: title, ',
  ],
  [
    'update_job',
    { job_id: 'x', updates_json: '{"status":"in-progress"}' },
    'update job: "in-progress" is no status: statuses that can be set are idle, ',
  ],
  [
    'update_job',
    { job_id: 'x', updates_json: '{"scheduleTimes":["9 am"]}' },
    'update job: ["9 am"] is no scheduleTimes: a list of local times such as "09:00"',
  ],
  [
    'update_job',
    { job_id: 'x', updates_json: '{"agentId":"nobody"}' },
    'update job: there is no agent "nobody". Agents: agent-001',
  ],
  ['update_job', { job_id: 'x', updates_json: '{"appMeta":null}' }, 'update job: appMeta holds'],
  ['update_job_steps', { job_id: 'x', steps_json: '{}' }, 'update job steps: steps must be a JSON array'],
  ['delete_job', { job_id: '../x' }, 'delete job: Job not found'],
])('%s refuses %j', async (name, args, reason) => {
  expect(await call(name, args)).toContain(`Failed to ${reason}`);
  // Also holds for a plan whose second step is the bad one: its first leaves no job behind.
  expect(await call('list_jobs')).toBe('No existing jobs found.');
});
