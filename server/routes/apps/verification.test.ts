/*
 * Verifies apps through a real backend and checks when the proof that they work holds, when it
 * goes stale and why it fails. A verification runs the app's programs and checks here, then in
 * full mode exports the app and repeats this in a clean place of its own. What the page showed
 * can't be found out by the backend, so the tests send it along. The tests share a backend and a
 * temporary folder, in which they watch clean places come and go. The last test kills the backend,
 * so it has to stay the last.
 */
import { globSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { descendantsOf, hasEnded } from '../../../testing/processes.ts';

/** The clean places are in there, and those of no other backend. */
const temporary = mkdtempSync(join(tmpdir(), 'vantrel-verification-'));
let backend: TestBackend;
/**
 * `TMPDIR` is where the backend puts its clean places, which lets the tests look for them by name.
 */
const env = { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64', TMPDIR: temporary };
/**
 * Chosen here so that a backend started later can go on with the same data.
 */
const dataDir = mkdtempSync(join(temporary, 'data-'));
beforeAll(async () => {
  backend = await startBackend({ env, dataDir });
});
// The backend goes first, as it works in the folder that is removed.
afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  rmSync(temporary, { recursive: true, force: true });
});

const { ask, read, write } = appCalls(() => backend);

const SERVER = `
require('node:http').createServer((req, res) => {
  if (req.url === '/moved') return res.writeHead(302, { Location: '/' }).end();
  res.end(req.url === '/sum' ? 'sum: ' + (process.env.ANSWER || 42) : 'ok');
}).listen(process.env.PORT, '127.0.0.1');`;
/**
 * Ends with 3 on purpose: what counts is the exit code that the check declares, not whether it is
 * 0.
 */
const JOB = `const { writeFileSync } = require('node:fs');
writeFileSync(process.env.VNXAPP_COMPONENT_DATA_DIR + '/result.txt', 'ready');
process.exit(3);`;

const node = (id: string, kind: string, entry: string) => ({
  id,
  kind,
  profile: 'node',
  packages: { 'darwin-arm64': { entry } },
});
const runtime = {
  primary: 'web',
  processes: [node('web', 'service', 'server.js'), node('job', 'one-shot', 'job.js')],
};
const runtimeFiles = { 'runtime/server.js': SERVER, 'runtime/job.js': JOB };
/**
 * Passes because `/sum` answers `sum: 42`, which includes `42`.
 */
const sum = { id: 'sum', kind: 'http', component: 'web', path: '/sum', expect: { includes: '42' } };
/**
 * Runs the job to its end, then compares its exit code and looks into the file that it left in its
 * component's data folder.
 */
const file = {
  id: 'file',
  kind: 'process',
  component: 'job',
  expect: { exitCode: 3, file: 'result.txt', includes: 'ready' },
};
/**
 * What a page reports once it is shown. Without it the check of the page has nothing to go by.
 */
const SEEN = { uiEvidence: { loaded: true, bridgeReady: true, errors: [] } };

const APP = {
  permissions: { network: true },
  ui: { type: 'composed' },
  runtime,
  runtimeFiles,
  verification: { checks: [sum, file] },
};
/**
 * `more` replaces whole fields of `APP`, so a test that changes one file has to spread
 * `runtimeFiles` itself.
 */
async function make(title: string, more: object = {}): Promise<string> {
  const { id } = await read('POST ', { title, ...APP, ...more });
  return id;
}
const verify = async (id: string, body: object = {}) => (await read(`POST /${id}/verify`, body)).verification;
/**
 * Reads the stored proof and whether it still holds, without verifying anew.
 */
const latest = async (id: string) => (await read(`GET /${id}/runtime`)).verification;

test('an app is ready once its package has worked in a clean place', async () => {
  // Rewrites the persona of the agent that the app names, changing nothing but what the agent has
  // learnt. Called again after the proof, it must not make the proof stale.
  const learn = (experience: string) => {
    const user = `## §3 USER 雇主索引\n\n${experience}\n`;
    const persona = `---\nid: ann\nname: Ann\n---\n# Backstory\n\nWrites.\n\n${user}\n# Experience\n\n${experience}\n`;
    writeFileSync(join(dataDir, 'agents/ann.md'), persona);
  };
  learn('None yet.');
  const id = await make('Proven', { permissions: { network: true, agents: ['ann'] } });
  // The local mode stops before the export, so `localReady` is true and `ready` can't be.
  const local = await verify(id, { mode: 'local', ...SEEN });
  expect(local).toMatchObject({
    ready: false,
    localReady: true,
    exportable: { status: 'not_applicable', message: '本次未生成真实安装包' },
    cleanImport: { status: 'not_applicable' },
    reason: '仅完成本机验收，尚未完成真实导出与干净实例验收',
  });
  const full = await verify(id, SEEN);
  expect(full).toMatchObject({
    ready: true,
    status: 'ready',
    selfContained: true,
    deliveryLabel: '自包含包',
    businessChecks: [
      { id: 'sum', status: 'passed', details: { status: 200, evidence: '42' } },
      { id: 'file', status: 'passed', details: { exitCode: 3, file: 'result.txt' } },
    ],
    cleanImport: { status: 'passed', details: { installed: true, operationalReady: true } },
  });
  // Neither the clean place nor the package made for it is left behind.
  expect(readdirSync(temporary).filter(name => name.startsWith('vnxapp-'))).toEqual([]);
  expect(readdirSync(join(backend.dataDir, 'exports/apps'))).toEqual([]);
  expect(await latest(id)).toMatchObject({ ready: true, stale: false });
  // It is used.
  write(id, 'browser-shots/1.png', 'picture');
  // Stored values and what a file manager leaves behind, even inside `runtime`, are no change of
  // the app.
  write(id, 'kv.json', '{}');
  write(id, 'runtime/.DS_Store', 'a look into the folder');
  learn('The user likes short notes.');
  await read(`POST /${id}/runtime/stop`, {});
  // Not awaited, so the page may let go while its programs are still starting. Such a start that
  // is given up is no crash and costs no proof.
  const look = read(`POST /${id}/runtime/ensure`, { clientId: 'page-1' });
  await read(`POST /${id}/runtime/release`, { clientId: 'page-1' });
  await look;
  await read(`POST /${id}/runtime/restart`, {});
  expect(await latest(id)).toMatchObject({ ready: true, stale: false });
  // The proof has to outlive the backend that found it.
  await backend.stop();
  backend = await startBackend({ env, dataDir });
  expect(await latest(id)).toMatchObject({ ready: true, stale: false });

  // Whatever changes, the proof no longer holds, and what runs is no proof of what is there.
  await read(`POST /${id}/runtime/ensure`, {});
  // Changes the file behind the back of the running program, which would still answer `sum: 42`.
  // The next verification fails with `sum: 43`, so it can't have asked the old program.
  write(id, 'runtime/server.js', SERVER.replace('42', '43'));
  expect(await latest(id)).toMatchObject({ ready: false, stale: true, staleReason: 'content_changed' });
  expect(await verify(id, SEEN)).toMatchObject({ status: 'failed', businessReady: { status: 'failed' } });
});

test('what was seen of an older page proves nothing', async () => {
  const id = await make('Repainted');
  const revisionOf = async () => (await read(`GET /${id}/container`)).authoringRevision;
  const uiRevision = await revisionOf();
  const see = (revision: string) => verify(id, { mode: 'local', ...SEEN, uiRevision: revision });
  expect((await see(uiRevision)).uiVerified.status).toBe('passed');
  await read(`PUT /${id}/container`, { ...APP, title: 'Repainted anew', expectedRevision: uiRevision });
  // Evidence with the revision from before the save counts as not given, rather than as a failure.
  expect((await see(uiRevision)).uiVerified.status).toBe('not_applicable');
});

test('what is missing or wrong is named', async () => {
  // Leaves a single check. A new `expect` replaces the old one entirely, status and text alike.
  const check = (more: object) => ({ verification: { checks: [{ ...sum, ...more }] } });
  const unseen = await verify(await make('Unseen'), { mode: 'full' });
  expect(unseen).toMatchObject({
    ready: false,
    uiVerified: { status: 'not_applicable' },
    businessReady: { status: 'passed' },
  });
  // In the second case the text fits and the status doesn't: 200 came, 201 was declared. In the
  // third the redirect isn't followed, though its target would answer.
  const cases: [object, string][] = [
    [{ expect: { includes: '43' } }, '业务响应未包含声明证据'],
    [{ expect: { includes: '42', status: 201 } }, 'HTTP 状态不符: 200'],
    [{ path: '/moved' }, '业务请求失败: unexpected redirect'],
  ];
  for (const [more, message] of cases) {
    const result = await verify(await make(message, check(more)), SEEN);
    expect(result).toMatchObject({
      status: 'failed',
      businessReady: { status: 'failed', details: [{ message }] },
      reason: '本机保存、界面、运行或业务检查尚未全部通过',
    });
  }
  // `undefined` overrides the checks of `APP`. An app without checks hasn't failed, it is
  // unverified.
  const none = await verify(await make('No checks', { verification: undefined }), SEEN);
  expect(none).toMatchObject({ ready: false, operationalReady: false, status: 'unverified' });

  const broken = await make('Broken', {
    runtimeFiles: { ...runtimeFiles, 'runtime/server.js': 'process.exit(1);' },
  });
  const failed = await verify(broken, { mode: 'local', ...SEEN });
  expect(failed).toMatchObject({ stale: false, reason: failed.runtimeReady.message });
  // The program fails again in the same way, which is no news and must not make the result stale.
  await ask(`POST /${broken}/runtime/ensure`, {});
  expect(await latest(broken)).toMatchObject({ stale: false, runtimeReady: { status: 'failed' } });

  const shop = { id: 'shop', kind: 'api', url: 'https://shop.example', required: true };
  // The app asks for the shop in `permissions`, and `granted` withholds it.
  const forbidden = await make('Forbidden', {
    permissions: { network: true, runtimeExternal: ['shop'] },
    granted: { runtimeExternal: [] },
    runtime: { ...runtime, external: [shop] },
  });
  const refused = verify(forbidden, SEEN);
  // The page that is looked at needs the programs, too.
  await ask(`POST /${forbidden}/runtime/ensure`, { clientId: 'page-1' });
  expect(await refused).toMatchObject({ stale: false, reason: '外部 API尚未授权' });

  // The frame has loaded, and is blank.
  const refusing = SERVER.replace('res.end(req', "res.setHeader('X-Frame-Options', 'DENY'); $&");
  // `$&` puts the matched text back, so the header is set just before the answer. The evidence
  // says that the page has loaded, and the header outweighs it.
  const blank = await make('Blank', {
    ui: { type: 'web', source: 'runtime', entry: '/' },
    runtimeFiles: { ...runtimeFiles, 'runtime/server.js': refusing },
  });
  expect(await verify(blank, SEEN)).toMatchObject({
    uiVerified: { status: 'failed', details: ['页面拒绝在框架中显示'] },
  });

  // It works on this computer alone.
  const own = await make('Own', {
    runtimeFiles: { ...runtimeFiles, 'runtime/server.js': `${SERVER} process.env.HOME;` },
  });
  write(own, 'runtime-data/answer', '');
  // The start page now needs a file from `runtime-data`. It exists here, but doesn't travel with
  // the package, so the app works locally and fails in the clean place.
  const needsData = SERVER.replace(
    "'ok'",
    "require('node:fs').readFileSync(process.env.VNXAPP_DATA_DIR + '/answer')",
  );
  write(own, 'runtime/server.js', needsData);
  const result = await verify(own, SEEN);
  expect(result).toMatchObject({ localReady: true, ready: false, cleanImport: { status: 'failed' } });
  expect(await ask(`POST /${own}/runtime/stop`, {})).toMatchObject([200, { runtime: { status: 'stopped' } }]);
});

test('a proof is worth nothing when the app has changed meanwhile, or one of its programs has crashed', async () => {
  // Adds an address that ends the program, in front of the existing condition, which `$&` keeps.
  const crashing = SERVER.replace(
    "if (req.url === '/moved')",
    "if (req.url === '/crash') process.exit(1); $&",
  );
  const id = await make('Changing', { runtimeFiles: { ...runtimeFiles, 'runtime/server.js': crashing } });
  const verifying = verify(id, SEEN);
  // The folder exists only while a verification is under way, so the change below falls into the
  // middle of it.
  await waitUntil(() => globSync(join(temporary, 'vnxapp-clean-room-data-*')).length > 0);
  await read(`PUT /${id}/permissions`, { grant: { network: false } });
  expect(await verifying).toMatchObject({ stale: true, staleReason: 'runtime_changed_during_verification' });
  expect(await verify(id, SEEN)).toMatchObject({ ready: true, stale: false });
  // Its files have changed before, which is noticed while the app is verified again.
  write(id, 'runtime/server.js', `${crashing}\n`);
  const again = verify(id, SEEN);
  await waitUntil(() => globSync(join(temporary, 'vnxapp-clean-room-data-*')).length > 0);
  // Until the new verification is done, the older proof is what is read.
  expect(await latest(id)).toMatchObject({ stale: true, staleReason: 'content_changed' });
  expect(await again).toMatchObject({ ready: true, stale: false });
  const { baseUrl } = (await read(`GET /${id}/runtime`)).runtime;
  // The program dies before it can answer, so the request fails, which is expected.
  await fetch(`${baseUrl}/crash`).catch(() => {});
  await waitUntil(async () => (await latest(id)).staleReason === 'runtime_exited');
});

test('a backend that is killed takes the clean place with it', async () => {
  // Listening 1.5 seconds late keeps the programs in their start long enough for the backend to be
  // killed meanwhile.
  const id = await make('Killed', {
    runtimeFiles: { ...runtimeFiles, 'runtime/server.js': `setTimeout(() => { ${SERVER} }, 1500);` },
  });
  // The programs of the app have been started in the clean place.
  const started = () => globSync(join(temporary, 'vnxapp-clean-room-data-*/app-data/*/runtime-data/logs'));
  // The connection breaks with the backend, and the rejected request must not fail the test.
  const verifying = verify(id, SEEN).catch(() => {});
  await waitUntil(() => started().length > 0);
  // Has to be gathered before the kill: afterwards the processes can no longer be traced back to
  // the backend.
  const all = descendantsOf(backend.process.pid!);
  await backend.stop('SIGKILL');
  await verifying;
  await waitUntil(() => all.every(hasEnded));
});
