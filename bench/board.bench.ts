/*
 * Measures the workbench in a browser with 1000 jobs: how soon a job of 50 steps is open, beside
 * an empty one, and how many frames are drawn while a run writes its output. A local model server
 * answers with the same hundred lines each time. The steps' long history goes straight into the
 * database, and the page is reloaded afterwards. Opening is timed within the page, from the click
 * to the first frame in which the expected elements are there.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, markerIn } from '../testing/jobs.ts';
import { type ModelStep, startModelServer } from '../testing/modelServer.ts';
import { countFrames, reportFrames } from './frames.ts';
import { median, report } from './measure.ts';

const JOBS = 1000;
const STEPS = 50;
const ROUNDS = 15;
/** What a step has left behind after many runs. */
const HISTORY = JSON.stringify(
  Array.from({ length: 50 }, (_, at) => ({
    output: 'What a step has written. '.repeat(200),
    archivedAt: `${at}`,
  })),
);
/**
 * A hundred lines with 50 ms after each make a step write for about 5 seconds.
 */
const OUTPUT: ModelStep[] = Array.from({ length: 100 }, () => [
  { text: 'Another line of the report, with **numbers** in it.\n\n' },
  { wait: 50 },
]).flat();

await using model = await startModelServer();
// The answer ends with the marker found in the request and a status, by which the step can be told
// to be complete.
model.answerAlways(request => [...OUTPUT, { text: `${markerIn(request)}\nstatus: complete` }]);
await using workbench = await openWorkbench(withModel(model));
const { page, backend } = workbench;
// Starts at 1, so that 999 empty jobs and the long one make 1000.
for (let at = 1; at < JOBS; at++) await backend.json('/api/jobs', { body: { title: `Job ${at}` } });
const { id } = await addJob(
  backend,
  Array.from({ length: STEPS }, (_, at) => ({ title: `Step ${at}`, description: 'What is to be done' })),
  { title: 'Long' },
);
const db = new Database(join(backend.dataDir, 'db', 'morlith.db'));
// There is no WHERE, so each step in the database gets these 50 entries.
db.prepare('UPDATE job_steps SET history = ?').run(HISTORY);
db.close();

await page.reload();
await page.getByRole('button', { name: /^Workflows/ }).click();
/**
 * Gives the text of an expression, not an element, so that it can be put into other scripts. The
 * title stands in single quotes there and must not contain one.
 */
const card = (title: string) =>
  `[...document.querySelectorAll('.job button')].find(card => card.title === '${title}')`;
// `open` calls `click()` on what it finds, which would fail if a card were not there yet.
await page.waitForFunction(`${card('Long')} && ${card(`Job ${JOBS - 1}`)}`);

/** Milliseconds from the press on a card to a frame with what it opens. */
const open = (title: string, isThere: string) =>
  page.evaluate<number>(`new Promise(resolve => {
    const startedAt = performance.now();
    ${card(title)}.click();
    const look = () => requestAnimationFrame(() => (${isThere}) ? resolve(performance.now() - startedAt) : look());
    look();
  })`);
const times = { long: [] as number[], empty: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  const other = `Job ${JOBS - 1}`;
  // The two jobs are opened in turns. Opening the same one twice would find its elements there
  // already and measure nothing.
  times.empty.push(await open(other, `document.querySelector('.job-head h2').textContent === '${other}'`));
  // 50 steps in a row are joined by 49 edges; the job counts as drawn when all of them are there.
  const isDrawn = `document.querySelectorAll('.vue-flow__edge-path').length === ${STEPS - 1}`;
  times.long.push(await open('Long', isDrawn));
}
report(
  `a job of ${STEPS} steps opens among ${JOBS}, beside an empty one`,
  median(times.long),
  median(times.empty),
  'ms',
);

const bare = await page.context().newPage();
const still = await countFrames(bare, () => bare.waitForTimeout(5000));
const running = await countFrames(page, async () => {
  // Listens before the run starts, so that the event can't be missed. The counting ends when the
  // first step gives way to the next, after about 5 seconds of output.
  const events = await backend.events();
  await backend.json('/api/workflow/start', { body: { jobId: id } });
  await events.next('workflow_step_advanced', undefined, 60_000);
  events.close();
});
reportFrames('frames while a run writes its output, beside an empty page', running, still);
process.exit();
