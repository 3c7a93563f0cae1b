/*
 * Drives the programs of apps through the HTTP API of a real backend: an ensure call starts them,
 * the bridge asks them, release or stop lets them go, and their state and logs show what became of
 * them. The tests share one backend, so each makes its own apps and judges by those. Two small
 * scripts stand in for an app's programs, a web server that obeys its address and a worker that
 * ignores SIGTERM, unless a test replaces them. The last test kills the shared backend, starts a
 * second and stops that too, so a test added below it would find none running.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { hasEnded } from '../../../testing/processes.ts';

/**
 * The platform is the key under which `packaged` files its entries, and the locale is why messages
 * are expected in Chinese. The last variable is there to show that it doesn't reach a program.
 */
const ENV = { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64', SECRET_OF_THE_HOST: 'x' };
let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend({ env: ENV });
});
// The variable is read when the hook runs, so the backend of that moment is disposed of, also
// after the last test has put another in its place.
afterAll(() => backend[Symbol.asyncDispose]());

/**
 * Takes a function, not the backend itself: at this point none has started yet, and the last test
 * exchanges it.
 */
const { ask, read, folderOf } = appCalls(() => backend);

/** Answers with its process id and its variables, and does what its address says. */
const SERVER = `
const { createServer } = require('node:http');
console.log('key in the output');
createServer((req, res) => {
  if (req.url === '/busy') console.log('busy');
  if (req.url === '/busy') for (const end = Date.now() + 2500; Date.now() < end; );
  if (req.url === '/crash') process.exit(7);
  if (req.url === '/ill') globalThis.isIll = true;
  if (req.url === '/tell') console.log('Asked with ' + process.env.VNXAPP_EXTERNAL_SHOP_CREDENTIAL);
  res.statusCode = globalThis.isIll && req.url === '/health' ? 503 : 200;
  res.setHeader('Content-Type', 'application/json');
  res.end(JSON.stringify({ pid: process.pid, env: process.env }));
}).listen(process.env.PORT, '127.0.0.1');`;
/**
 * The handler is set before the process id is written, so whoever finds the file knows that
 * SIGTERM is already ignored. The interval keeps the process alive.
 */
const STUBBORN = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);
require('node:fs').writeFileSync(process.env.VNXAPP_COMPONENT_DATA_DIR + '/pid', String(process.pid));`;

/**
 * Spreading this over a process replaces its whole `packages`, as the first test does to add
 * `env`.
 */
const packaged = (entry: string, more: object = {}) => ({ packages: { 'darwin-arm64': { entry, ...more } } });
const web = { id: 'web', kind: 'service', profile: 'node', ...packaged('server.js') };
const worker = (more: object = {}) => ({
  id: 'work-er',
  kind: 'worker',
  profile: 'node',
  ...packaged('worker.js'),
  ...more,
});

/**
 * `files` are laid over the two default scripts by path. `more` comes last and replaces whole
 * fields: a `runtime` in there also replaces the processes given first.
 */
async function make(processes: object[], files: object = {}, more: object = {}): Promise<string> {
  const runtimeFiles = { 'runtime/server.js': SERVER, 'runtime/worker.js': STUBBORN, ...files };
  const ui = { type: 'web', source: 'runtime', entry: '/start' };
  const payload = { title: 'Programs', ui, runtime: { processes, primary: 'web' }, runtimeFiles, ...more };
  const { id } = await read('POST ', payload);
  return id;
}
/**
 * With a `clientId` the caller counts as a page that holds the programs until it releases them.
 */
const ensure = async (id: string, body: object = {}) =>
  (await read(`POST /${id}/runtime/ensure`, body)).runtime;
const stateOf = async (id: string) => (await read(`GET /${id}/runtime`)).runtime;
/**
 * The answer is what `SERVER` wrote, so the process id and variables are those of the program that
 * runs now.
 */
const call = async (id: string, path = '/') =>
  (await read(`POST /${id}/bridge/runtime`, { path })).body as { pid: number; env: Record<string, string> };
/**
 * Throws when the worker hasn't written its file yet, so it is called only after an ensure has
 * come back.
 */
const stubbornPid = (id: string) =>
  Number(readFileSync(join(folderOf(id), 'runtime-data/components/work-er/pid'), 'utf8'));

test('the programs of an app start for its pages, and end with the last one', async () => {
  // The path is seen from the component's own data folder, where the worker writes its process id.
  // So `stubbornPid` can be read as soon as the app is running.
  const readiness = { type: 'file', path: 'pid' };
  const env = { A: '{{PORT}}|{{DATA_DIR}}', NODE_OPTIONS: '--allow-fs-read=*' };
  const processes = [{ ...web, ...packaged('server.js', { env }) }, worker({ readiness, port: 'api' })];
  const id = await make(processes);
  // Opened before the programs start, or the update with `starting` could be missed.
  const events = await backend.events();
  // Two pages ask at the same moment and must share one run, not start two.
  const [first, second] = await Promise.all(['a', 'b'].map(clientId => ensure(id, { clientId })));
  expect(first).toMatchObject({ status: 'running', error: null, runId: second.runId });
  expect(first.entryUrl).toBe(`${first.baseUrl}/start`);
  expect(first.components).toMatchObject([
    { id: 'web', status: 'running', attempt: 1 },
    { id: 'work-er', status: 'running', attempt: 1 },
  ]);
  expect(await events.next('app_runtime_updated')).toMatchObject({ appId: id, status: 'starting' });

  const answer = await call(id);
  const data = join(folderOf(id), 'runtime-data');
  const port = new URL(first.baseUrl).port;
  // The placeholders in `A` are filled in: with port 4100 it reads `4100|` and then the app's
  // `runtime-data` folder.
  expect(answer.env).toMatchObject({
    A: `${port}|${data}`,
    PORT: port,
    VNXAPP_BASE_URL: first.baseUrl,
    VNXAPP_PORT_HTTP: port,
    VNXAPP_PORT_API: expect.any(String),
    VNXAPP_COMPONENT_DATA_DIR: join(data, 'components/web'),
    NODE_ENV: 'production',
  });
  // The first two belong to the host and the backend. The third was asked for by the package
  // itself and is withheld all the same, as it would change how Node runs.
  for (const name of ['SECRET_OF_THE_HOST', 'VANTREL_DATA_DIR', 'NODE_OPTIONS']) {
    expect(answer.env).not.toHaveProperty(name);
  }

  // One of two holders leaves, which must not end the programs of the other.
  await read(`POST /${id}/runtime/release`, { clientId: 'a' });
  expect((await stateOf(id)).status).toBe('running');
  const stubborn = stubbornPid(id);
  const { runtime } = await read(`POST /${id}/runtime/release`, { clientId: 'b' });
  expect(runtime).toMatchObject({ status: 'stopped', runId: first.runId, baseUrl: null });
  // The worker doesn't heed SIGTERM, so this also covers a program that won't end when it is
  // merely asked to.
  await waitUntil(() => hasEnded(stubborn) && hasEnded(answer.pid));
  const { entries } = await read(`GET /${id}/runtime/logs?componentId=web`);
  // Node itself may have something to say.
  const own = entries.filter(({ stream }: any) => stream !== 'stderr');
  // Arrays have to match in length too, so apart from stderr these three lines are the whole log.
  // A line that merely has the word `key` in it is kept as it is.
  expect(own.map(({ stream, text }: any) => [stream, text])).toMatchObject([
    ['host', `启动 ${process.execPath}`],
    ['stdout', 'key in the output'],
    ['host', `进程退出（${process.platform === 'win32' ? 'code 1' : 'SIGTERM'}）`],
  ]);
});

test('a busy program is left alone, and an ill, failed or changed one is replaced once', async () => {
  const id = await make([web]);
  const { runId } = await ensure(id);
  // Not awaited: the program blocks its event loop for 2.5 seconds and can answer nothing
  // meanwhile, not even `/health`.
  const busy = call(id, '/busy');
  // The program prints `busy` before it begins to block, so the line in the log tells that it has
  // been reached by the call.
  const isBusy = async () => {
    const { entries } = await read(`GET /${id}/runtime/logs?componentId=web`);
    return entries.some(({ text }: any) => text === 'busy');
  };
  await waitUntil(isBusy);
  // Asked in the middle of the block. A program that is slow to answer must not be taken for an
  // ill one, or its work would be lost.
  expect((await ensure(id)).runId).toBe(runId);
  expect(await busy).toHaveProperty('pid');

  // Three callers at once must all get the same new run. If each replaced the program for itself,
  // the set would hold more than one id.
  const replaced = async () => {
    const all = await Promise.all([1, 2, 3].map(() => ensure(id)));
    const [one] = all;
    expect(new Set(all.map(({ runId }) => runId)).size).toBe(1);
    expect(one.status).toBe('running');
    return one.runId as string;
  };
  // Only `/health` answers 503 from now on, so this call itself still succeeds and yields the
  // process id.
  const { pid } = await call(id, '/ill');
  const afterIllness = await replaced();
  expect(afterIllness).not.toBe(runId);
  // There is no waiting here: the old program has to be gone by the time the new run is handed
  // out.
  expect(hasEnded(pid)).toBe(true);

  await read(`POST /${id}/bridge/runtime`, { path: '/crash' });
  // No ensure comes in between, so the backend has to notice the exit by itself and keep the error
  // until somebody asks for the app again.
  await waitUntil(async () => (await stateOf(id)).status === 'error');
  expect(await stateOf(id)).toMatchObject({
    error: '组件意外退出（code 7）',
    errorDetail: { code: 'PROCESS_EXIT', componentId: 'web', details: { code: 7 } },
  });
  const afterCrash = await replaced();
  const container = await read(`GET /${id}/container`);
  const runtimeFiles = { ...container.runtimeFiles, 'runtime/new.js': '' };
  await read(`PUT /${id}/container`, { ...container, verification: undefined, runtimeFiles });
  // Saving new files leaves the running programs alone. The next ensure notices the difference and
  // replaces them.
  expect((await stateOf(id)).runId).toBe(afterCrash);
  expect(await replaced()).not.toBe(afterCrash);
});

test('a worker that ends is started again a few times, and then the app has failed', async () => {
  // Prints the number of its attempt and fails at once, so stderr shows how often it was started.
  const crash = { 'runtime/worker.js': 'console.error(process.env.VNXAPP_ATTEMPT); process.exit(3)' };
  const id = await make([web, worker({ restart: 'bounded' })], crash);
  const { status } = await ensure(id);
  expect(status).toBe('running');
  const { pid } = await call(id);
  await waitUntil(async () => (await stateOf(id)).status === 'error');
  const { components, errorDetail } = await stateOf(id);
  // One start and three more make `attempt` 4 with a `restartCount` of 3. The web program did
  // nothing wrong, but is stopped along with the app.
  expect(components).toMatchObject([{ status: 'stopped' }, { status: 'error', attempt: 4, restartCount: 3 }]);
  expect(errorDetail).toMatchObject({ code: 'PROCESS_EXIT', attempt: 4, retryable: true });
  await waitUntil(() => hasEnded(pid));
  const logs = await read(`GET /${id}/runtime/logs?componentId=work-er&stream=stderr&attempts=true`);
  expect(logs.entries.map(({ text }: any) => text)).toEqual(['1', '2', '3', '4']);
  expect(logs.attempts).toHaveLength(4);

  // Without one that isn't required the app works.
  const optional = await make([web, worker({ required: false })], crash);
  await ensure(optional);
  // Components come in the order in which the processes were given, so the worker is the second.
  await waitUntil(async () => (await stateOf(optional)).components[1].status === 'error');
  expect((await stateOf(optional)).status).toBe('running');

  // One that never gets ready doesn't run on.
  const readiness = { type: 'stdout', contains: 'never', timeoutMs: 1000 };
  const late = await make([web, worker({ required: false, readiness })]);
  expect(await ensure(late)).toMatchObject({ status: 'running', components: [{}, { status: 'error' }] });
  // By the time ensure has answered, the late worker is already gone, although it ignores SIGTERM.
  expect(hasEnded(stubbornPid(late))).toBe(true);
});

test('a program that ends on a full disk ends no backend', async () => {
  const id = await make([web]);
  await ensure(id);
  // A second connection to the file that the running backend uses, so what is changed here holds
  // for the backend as well.
  const database = new DatabaseSync(join(backend.dataDir, 'db', 'morlith.db'));
  database
    .prepare(
      `UPDATE jobs SET app_meta = json_set(app_meta, '$.verificationResult', json('{"ready":true}')) WHERE id = ?`,
    )
    .run(id);
  // Makes updates of `jobs` fail with the words of a full disk, while reads go on working, which
  // `stateOf` below relies on.
  database.exec(`CREATE TRIGGER full BEFORE UPDATE ON jobs
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  await ask(`POST /${id}/bridge/runtime`, { path: '/crash' });
  await waitUntil(async () => (await stateOf(id)).status === 'error');
  // The trigger is stored in the database, not in this connection, and would outlast `close`.
  database.exec('DROP TRIGGER full');
  database.close();
  expect((await ensure(id)).status).toBe('running');
});

test('a start says why it fails, and can be cancelled', async () => {
  const never = { readiness: { type: 'stdout', contains: 'never', timeoutMs: 1000 } };
  // Processes, files laid over the defaults, and the part of `errorDetail` to expect. The first
  // case collides because the web program's port already has the name `http`, as
  // `VNXAPP_PORT_HTTP` in the first test shows.
  const cases: [object[], object, object][] = [
    [[web, worker({ port: 'http' })], {}, { code: 'DUPLICATE_PORT', message: '命名端口重复: http' }],
    [
      [web, worker(never)],
      {},
      { code: 'READINESS_TIMEOUT', message: '组件就绪超时: work-er', retryable: true },
    ],
    [[web], { 'runtime/server.js': 'throw new Error()' }, { code: 'PROCESS_EXIT' }],
    [[{ ...web, capabilities: ['network'] }], {}, { code: 'NETWORK_GRANT_REQUIRED' }],
  ];
  for (const [processes, files, errorDetail] of cases) {
    const id = await make(processes, files);
    const [code, answer] = await ask(`POST /${id}/runtime/ensure`, {});
    expect([code, answer]).toMatchObject([
      500,
      { success: false, runtime: { status: 'error', errorDetail } },
    ]);
  }
  // This program stays alive but never listens, so it can't become ready and the start hangs until
  // it is stopped.
  const slow = await make([{ ...web, readiness: { type: 'http', path: '/health' } }], {
    'runtime/server.js': 'setInterval(() => {}, 1000)',
  });
  const starting = ensure(slow);
  // Stopping earlier could come before there is a start to cancel.
  await waitUntil(async () => (await stateOf(slow)).components[0].status === 'starting');
  const { runtime } = await read(`POST /${slow}/runtime/stop`, {});
  expect(runtime).toMatchObject({ status: 'stopped', error: null });
  // The caller who was still waiting for the start learns the same: being cancelled is no error.
  expect(await starting).toMatchObject({ status: 'stopped', error: null });
});

test('a new key reaches programs of which nobody asks anything, and other changes of the form end none', async () => {
  // `credentialInput` names the field of the form whose value the program gets as
  // `VNXAPP_EXTERNAL_SHOP_CREDENTIAL`.
  const shop = { id: 'shop', kind: 'api', url: 'https://shop.example', credentialInput: 'KEY' };
  const inputs = [{ key: 'KEY', default: 'old' }, { key: 'topic' }];
  const permissions = { network: true, runtimeExternal: ['shop'] };
  const runtime = { processes: [web], primary: 'web', external: [shop] };
  const id = await make([web], {}, { permissions, inputs, runtime });
  const { ui } = await read(`GET /${id}/container`);
  // Sends the unchanged parts along, so that a save differs just by its `changes`.
  const save = (changes: object) =>
    read(`PUT /${id}/container`, { ui, permissions, runtime, inputs, ...changes });
  const { runId } = await ensure(id);
  const keyNow = async () => (await call(id)).env.VNXAPP_EXTERNAL_SHOP_CREDENTIAL;
  expect(await keyNow()).toBe('old');

  // `***` sent back is no new key, and neither is a form without the field. The same run goes on
  // with `old`.
  await save({ inputs: [{ key: 'KEY', default: '***' }, { key: 'subject' }], title: 'Renamed' });
  await save({ inputs: [{ key: 'subject' }] });
  expect([await keyNow(), (await stateOf(id)).runId]).toEqual(['old', runId]);

  await save({ inputs: [{ key: 'KEY', default: 'new-key-of-mine' }] });
  // Just the state is read here. No ensure and no call asks for the programs, so the new run must
  // come from the save alone.
  await waitUntil(async () => {
    const state = await stateOf(id);
    return state.runId !== runId && state.status === 'running';
  });
  expect(await keyNow()).toBe('new-key-of-mine');
  await call(id, '/tell');
  const { entries } = await read(`GET /${id}/runtime/logs?componentId=web`);
  // The program printed the key itself, and the log has `***` in its place.
  expect(entries.at(-1).text).toBe('Asked with ***');
});

test('nothing runs on when its app or the backend has ended', async () => {
  const readiness = { type: 'file', path: 'pid' };
  const [deleted, left] = [
    await make([web, worker({ readiness })]),
    await make([web, worker({ readiness })]),
  ];
  // Two ids for each app, the web program's and the worker's: the first two belong to the deleted
  // app, the others to the one that is left.
  const pids: number[] = [];
  for (const id of [deleted, left]) {
    await ensure(id);
    pids.push((await call(id)).pid, stubbornPid(id));
  }
  await backend.json(`/api/jobs/${deleted}`, { method: 'DELETE' });
  await waitUntil(() => pids.slice(0, 2).every(hasEnded));
  expect(existsSync(join(folderOf(left), 'runtime'))).toBe(true);
  // SIGKILL gives the backend no chance to clean up, and still its programs have to end, the
  // stubborn ones included.
  await backend.stop('SIGKILL');
  await waitUntil(() => pids.every(hasEnded));

  const { dataDir } = backend;
  // The same data folder, so the app that was left is known to the new backend.
  backend = await startBackend({ env: ENV, dataDir });
  await ensure(left);
  const again = [(await call(left)).pid, stubbornPid(left)];
  await backend.stop();
  // Unlike after SIGKILL nothing is waited for: an orderly stop returns when the programs have
  // ended.
  expect(again.every(hasEnded)).toBe(true);
  expect(backend.output()).not.toContain('takes too long');
  rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
});
