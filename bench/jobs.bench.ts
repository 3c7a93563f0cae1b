/*
 * Measures how runs of jobs and their history weigh on the backend. It times the way from a start
 * to the model's request, beside a chat message, then the same for a job with 10,000 past runs
 * beside one with 10, and last the list of 1000 jobs with and without past runs. The past runs are
 * inserted directly into the database that the running backend uses. The model's callback notes in
 * `askedAt` when it is asked, and `timeToModel` reads it once the agent is idle.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { startBackend, waitUntil } from '../testing/backend.ts';
import { answerReview, say, withModel } from '../testing/chat.ts';
import { addJob, finish, markerIn } from '../testing/jobs.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { median, report } from './measure.ts';

const FEW_RUNS = 10;
const MANY_RUNS = 10_000;
const JOBS = 1000;
const OUTPUT = 'What a step has written about tents. '.repeat(50);

await using model = await startModelServer();
let askedAt = 0;
model.answerAlways(request => {
  askedAt = performance.now();
  // A marker in the request tells the step of a job from a chat message, and each gets the answer
  // that ends it.
  return markerIn(request) ? finish(request) : (answerReview(request) ?? 'Yes.');
});
await using backend = await startBackend(withModel(model));
const events = await backend.events();

const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
const addRun = db.prepare(
  `INSERT INTO job_executions (id, job_id, status, started_at, completed_at, steps_data)
    VALUES (?, ?, 'completed', datetime('now', ?), datetime('now', ?), ?)`,
);
/**
 * All runs of a call are committed together, which matters with 10,000 of them.
 */
const addRuns = db.transaction((jobId: string, count: number) => {
  const steps = JSON.stringify(['a', 'b', 'c'].map(stepId => ({ stepId, output: OUTPUT })));
  for (let i = 0; i < count; i++) {
    // The runs lie a day apart and the last is the newest: of 10, the first gets '-10 days' and
    // the last '-1 days'.
    const day = `-${count - i} days`;
    addRun.run(`${jobId}-${i}`, jobId, day, day, steps);
  }
});

async function addJobWithRuns(title: string, runs: number): Promise<string> {
  const { id } = await addJob(backend, [{ title: 'One' }], { title });
  addRuns(id, runs);
  return id;
}
const few = await addJobWithRuns('Few', FEW_RUNS);
const many = await addJobWithRuns('Many', MANY_RUNS);

/** Milliseconds from a request until the model is asked; the agent is free again afterwards. */
async function timeToModel(send: () => Promise<unknown>): Promise<number> {
  // The list of events keeps growing, so only those after this position count. Otherwise an 'idle'
  // from an earlier round would end the wait at once.
  const before = events.of('agent_status').length;
  const startedAt = performance.now();
  await send();
  const isFree = () =>
    events
      .of('agent_status')
      .slice(before)
      .some(({ status }) => status === 'idle');
  await waitUntil(isFree, 5000, 2);
  return askedAt - startedAt;
}
const chat = () =>
  timeToModel(() => say(backend, 'agent-001', 'Hm?', { contextResetAt: new Date().toISOString() }));
const run = async (jobId: string) => {
  const time = await timeToModel(() => backend.json('/api/workflow/start', { body: { jobId } }));
  // The agent may be idle before the run is recorded as completed. The next round starts the same
  // job again, so it waits for that too; the time is taken before.
  await waitUntil(
    async () => (await backend.json(`/api/workflow/status?jobId=${jobId}`)).status === 'completed',
  );
  return time;
};

const times = { chat: [] as number[], few: [] as number[], many: [] as number[] };
for (let round = 0; round < 41; round++) {
  times.chat.push(await chat());
  times.few.push(await run(few));
  times.many.push(await run(many));
}
report('start of a run to model request, beside a chat message', median(times.few), median(times.chat), 'ms');
report(`the same after ${MANY_RUNS} runs, over ${FEW_RUNS}`, median(times.many), median(times.few), 'ms');

/** Milliseconds for the list that the board shows. */
async function listTime(): Promise<number> {
  const startedAt = performance.now();
  await backend.json('/api/jobs');
  return performance.now() - startedAt;
}
/**
 * `Array.fromAsync` waits for each call before it makes the next, so the 11 lists don't slow one
 * another down.
 */
const measure = async () => median(await Array.fromAsync({ length: 11 }, listTime));
// Starts at 2, as 'Few' and 'Many' are there already: 998 more make 1000.
for (let i = 2; i < JOBS; i++) await backend.json('/api/jobs', { body: { title: `Job ${i}` } });
const without = await measure();
// Gives 10 runs to each of the first 998 jobs in the list and leaves out the last two. Run ids
// consist of the job's id and a counter, so a job that went through `addRuns` before would get the
// same ids again.
for (const { id } of (await backend.json('/api/jobs')).jobs.slice(0, JOBS - 2)) addRuns(id, FEW_RUNS);
report(`list of ${JOBS} jobs with ${FEW_RUNS} runs each, over none`, await measure(), without, 'ms');
db.close();
