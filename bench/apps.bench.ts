/*
 * Measures how long the backend takes to list 50 apps and to save one of them, when that one has
 * 20,000 files, beside a bare walk over its folder. A first backend is filled with the apps, which
 * are then marked as examined directly in its database. A second one starts on the same data, so
 * the first list meets a process that has nothing in memory yet. `watch` times one piece of work
 * along with the stalls it causes, and `measure` repeats that for the medians.
 */
import { lstatSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { startBackend } from '../testing/backend.ts';
import { median, report } from './measure.ts';

const APPS = 50;
const FILES = 20_000;
const SAVES = 12;

const env = { VANTREL_APP_PLATFORM: 'darwin-arm64' };
let backend = await startBackend({ env });
const { dataDir } = backend;
const db = new Database(join(dataDir, 'db', 'morlith.db'));

const ui = { type: 'composed' };
const packages = { 'darwin-arm64': { entry: 'server.js' } };
const runtime = { processes: [{ id: 'web', kind: 'service', profile: 'node', packages }] };
const runtimeFiles = { 'runtime/server.js': 'listen();' };
const ids: string[] = [];
for (let count = 0; count < APPS; count++) {
  // Only the first app gets a program; for the others `false` is spread, which adds nothing.
  const body = { title: `App ${count}`, ui, ...(count === 0 && { runtime, runtimeFiles }) };
  ids.push((await backend.json('/api/apps', { body })).id);
}
const [large = ''] = ids;
const folder = join(dataDir, 'app-data', large);
// One less, as server.js is a file too: 19,999 + 1 = 20,000. Each folder takes 100 of them, so
// file 250 goes to module-2, and a folder is made when its first file comes.
for (let count = 0; count < FILES - 1; count++) {
  const module = join(folder, 'runtime', 'node_modules', `module-${Math.floor(count / 100)}`);
  if (count % 100 === 0) mkdirSync(module, { recursive: true });
  writeFileSync(join(module, `file-${count}.js`), `export default ${count};\n`.repeat(100));
}

/** All apps count as examined, so that each list asks whether they still are what they were. */
for (const id of ids) {
  // Read after the files were written, so that the mark names the revision the backend gives for
  // the app as it is now.
  const { contentRevision } = (await backend.json(`/api/apps/${id}`)).app;
  const result = JSON.stringify({
    contentRevision,
    stale: false,
    ready: true,
    status: 'ready',
    checkedAt: '',
  });
  // `json(?)` has SQLite store the text as an object; a plain parameter would end up as one long
  // string.
  db.prepare(
    `UPDATE jobs SET app_meta = json_set(app_meta, '$.verificationResult', json(?)) WHERE id = ?`,
  ).run(result, id);
}

/** How long the work takes, and the longest time in which the backend answered nobody else. */
async function watch(work: () => Promise<unknown>): Promise<{ time: number; stall: number }> {
  let isDone = false;
  let stall = 0;
  // Asks again 2 ms after each answer. While the backend is busy the question waits, and the
  // longest wait is kept.
  const pings = (async () => {
    while (!isDone) {
      const startedAt = performance.now();
      await (await fetch(`${backend.url}/health`)).text();
      stall = Math.max(stall, performance.now() - startedAt);
      await sleep(2);
    }
  })();
  const startedAt = performance.now();
  await work();
  const time = performance.now() - startedAt;
  isDone = true;
  // Waits for the question still under way, which may be the one that was held up longest.
  await pings;
  return { time, stall };
}

async function measure(what: string, work: () => Promise<unknown>, bare: () => void): Promise<void> {
  const ours: { time: number; stall: number }[] = [];
  const others: number[] = [];
  // Each round times the backend and then the bare work, so both meet the machine in much the same
  // state.
  for (let round = 0; round < SAVES; round++) {
    ours.push(await watch(work));
    const startedAt = performance.now();
    bare();
    others.push(performance.now() - startedAt);
  }
  report(what, median(ours.map(({ time }) => time)), median(others), 'ms');
  console.log(`  longest stall of the backend: ${Math.max(...ours.map(({ stall }) => stall)).toFixed(1)} ms`);
}

/**
 * Names every entry below the folder and asks for its status, without reading contents or
 * following links.
 */
const lookAtFiles = () => {
  for (const name of readdirSync(folder, { recursive: true })) lstatSync(join(folder, String(name)));
};
const list = async () => {
  const { apps } = await backend.json('/api/apps');
  // A list with a changed app would stand for other work than the one to be measured, so the bench
  // ends here.
  if (apps.some((app: any) => app.verification?.stale)) throw new Error('An app counts as changed');
};

await backend.stop();
// `watch`, `list` and `save` read this variable at each call and so reach the new backend.
backend = await startBackend({ env, dataDir });
const { time, stall } = await watch(list);
console.log(`first list after a start: ${time.toFixed(0)} ms, longest stall ${stall.toFixed(1)} ms`);
await measure(`list of ${APPS} apps, one with ${FILES} files`, list, lookAtFiles);
let count = 0;
/**
 * The number goes into the program's text, so each save brings content that differs from the last:
 * `listen(1);`, then `listen(2);`.
 */
const save = async () => {
  count += 1;
  const texts = { 'runtime/server.js': `listen(${count});` };
  const body = { title: 'Large', ui, runtime, runtimeFiles: texts };
  const { success, error } = await backend.json(`/api/apps/${large}/container`, { method: 'PUT', body });
  if (!success) throw new Error(error);
};
await measure('save of the large one', save, lookAtFiles);

db.close();
await backend.stop();
process.exit();
