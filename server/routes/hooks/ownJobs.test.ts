import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../testing/chat.ts';
import { addJob, finish, markerIn } from '../../../testing/jobs.ts';
import { type ModelStep, startModelServer } from '../../../testing/modelServer.ts';

const call = (name: string, args: object): ModelStep[] => [{ toolCall: { name, arguments: args } }];

test('"when any job is done, run Archive" isn’t woken by Archive, and is by other jobs', async () => {
  await using model = await startModelServer();
  await using backend = await startBackend(withModel(model, { agents: ['agent-001', 'agent-002'] }));
  const [report, archive] = [
    await addJob(backend, [{ title: 'Write' }], { agent: 'agent-002' }),
    await addJob(backend, [{ title: 'Put away' }], { agent: 'agent-002' }),
  ];
  model.answerAlways(request => {
    const review = answerReview(request);
    if (review) return review;
    if (markerIn(request)) return finish(request);
    const { role, content } = request.body.messages.at(-1);
    if (role === 'tool') return 'Done.';
    if (String(content).includes('本回合由钩子')) return call('run_job', { job_id: archive.id });
    const trigger = {
      description: 'Archive',
      type: 'event',
      event: 'workflow_completed',
      instruction: 'Run it',
    };
    return call('register_trigger', trigger);
  });
  const events = await backend.events();
  await say(backend, 'agent-001', 'When any job is done, run Archive');
  await events.next('hook_created');
  const run = async (jobId: string) => {
    await backend.json('/api/workflow/start', { body: { jobId } });
    await events.next('workflow_completed', done => done.jobId === jobId);
  };
  await run(report.id);
  await events.next('workflow_completed', ({ jobId }) => jobId === archive.id);

  const db = new Database(join(backend.dataDir, 'db', 'morlith.db'), { readonly: true });
  const waiting = () => db.prepare('SELECT event_json FROM hook_events WHERE fire_id IS NULL').all();
  expect(waiting()).toEqual([]);
  const other = await addJob(backend, [{ title: 'Count' }], { agent: 'agent-002' });
  await run(other.id);
  expect(waiting()).toEqual([{ event_json: expect.stringContaining(other.id) }]);
  db.close();
});
