/*
 * Checks over HTTP how apps are edited, how keys for their programs are kept from readers, and how
 * an app is opened. The tests share one backend, each with apps or jobs of its own. Edits go
 * through the container route, where a revision read earlier guards against overwriting newer
 * work. Opening joins three steps: the open request waits, an event carries its openId, and the
 * ready call with that id settles it.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { addJob } from '../../../testing/jobs.ts';

let backend: TestBackend;
beforeAll(async () => {
  // A fixed platform lets the darwin-arm64 packages below match on whatever machine the tests run.
  backend = await startBackend({ env: { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64' } });
});
afterAll(() => backend[Symbol.asyncDispose]());

const { ask, read, folderOf, write } = appCalls(() => backend);

const PAGE = { ui: { type: 'composed' } };

test('two editors of one app lose nothing', async () => {
  // Schema and program belong together, as the schema names the program's path. Only the content
  // differs between calls, which is enough for a new revision.
  const page = (content: string) => ({
    uiSchema: {
      version: 1,
      layout: { type: 'custom:Clock', id: 'a', props: { content } },
      components: { Clock: 'components/clock.js' },
    },
    components: { 'components/clock.js': 'export default () => {};' },
  });
  const { id, authoringRevision: first } = await read('POST ', { title: 'Shared', ...PAGE, ...page('1') });
  const save = (payload: object) => ask(`PUT /${id}/container`, { ...PAGE, ...payload });
  const [, { authoringRevision: second }] = await save({ ...page('2'), expectedRevision: first });
  expect(second).not.toBe(first);
  // null is refused just like an outdated revision. Leaving the field out is different: later
  // saves do so and are accepted.
  for (const expectedRevision of [first, null]) {
    expect(await save({ ...page('3'), expectedRevision })).toEqual([
      409,
      {
        success: false,
        error: '应用在编辑期间已发生变化，请选择如何处理当前草稿',
        code: 'APP_REVISION_CONFLICT',
        currentRevision: second,
      },
    ]);
  }
  // Two at the same time with the same state: one of them has to look again.
  const both = await Promise.all([4, 5].map(n => save({ ...page(String(n)), expectedRevision: second })));
  // Either save may win, so the statuses are sorted before they are compared.
  expect(both.map(([status]) => status).sort()).toEqual([200, 409]);

  // A refused save leaves the page as it was, also when only its programs are wrong.
  const before = await read(`GET /${id}/container`);
  // The schema still names clock.js, but the empty components no longer supply it.
  expect(await save({ ...page('6'), components: {} })).toMatchObject([
    400,
    { error: 'components.Clock: 包内文件不存在: ui/components/clock.js' },
  ]);
  expect(await save({ ...page('6'), runtimeFiles: {} })).toMatchObject([
    400,
    { error: '写入 runtimeFiles 前必须声明 runtime' },
  ]);
  expect(await read(`GET /${id}/container`)).toEqual(before);
  // Neither the refused runtime files nor anything temporary is left beside ui.
  expect(readdirSync(folderOf(id))).toEqual(['ui']);
});

test('programs are edited as texts, and the rest of their folder stays', async () => {
  const program = {
    id: 'web',
    kind: 'service',
    profile: 'node',
    packages: { 'darwin-arm64': { entry: 'server.js' } },
  };
  // credentialInput ties the external service to the input KEY, whose default is the secret
  // followed through this test.
  const external = [{ id: 'mail', kind: 'api', url: 'https://example.org', credentialInput: 'KEY' }];
  const runtime = { processes: [program], external };
  const permissions = { network: true, runtimeExternal: ['mail'] };
  const inputs = [{ key: 'KEY', default: 'sk-secret' }];
  const payload = { title: 'Server', ...PAGE, runtime, permissions, inputs };
  const { id } = await read('POST ', {
    ...payload,
    runtimeFiles: { 'runtime/server.js': '1', 'runtime/old.js': '' },
  });
  write(id, 'runtime/logo.png', 'a\0b');
  // A lone 0xE9 is not valid UTF-8, and the picture above contains a zero byte, so neither can be
  // edited as text.
  write(id, 'runtime/latin.txt', Buffer.from([0xe9]));
  write(id, 'runtime/node_modules/a/index.js', '');
  const container = await read(`GET /${id}/container`);
  expect(container).toMatchObject({
    runtimeFiles: { 'runtime/server.js': '1', 'runtime/old.js': '' },
    currentPlatform: 'darwin-arm64',
    runtimeStatus: { status: 'stopped', primary: 'web', platforms: ['darwin-arm64'] },
    inputs: [{ key: 'KEY', default: '***' }],
    workspaceDir: folderOf(id),
  });

  // Sends the inputs back as they were read, with *** in place of the key.
  const save = (fields: object) =>
    ask(`PUT /${id}/container`, { ...payload, inputs: container.inputs, ...fields });
  // Refused because server.js, the entry of the program, would be gone; the old file has to
  // survive that.
  expect(await save({ runtimeFiles: { 'runtime/other.js': '' } })).toMatchObject([400, { success: false }]);
  expect(readFileSync(join(folderOf(id), 'runtime/server.js'), 'utf8')).toBe('1');
  expect((await save({ runtimeFiles: { 'runtime/server.js': '2' } }))[0]).toBe(200);
  // old.js was a text and is no longer among those sent, so it is deleted. What can't be sent as
  // text, the installed modules and the unreadable files, stays.
  expect(readdirSync(join(folderOf(id), 'runtime')).sort()).toEqual([
    'latin.txt',
    'logo.png',
    'node_modules',
    'server.js',
  ]);

  // The key stays with the app, and nobody reads it.
  const stored = async () =>
    JSON.stringify(await backend.json('/api/jobs')) + JSON.stringify(await read('GET '));
  expect(await stored()).not.toContain('sk-secret');
  // A copy also takes along the modules, which were not in the payload.
  const copy = await read('POST ', { ...payload, inputs: container.inputs, copyOf: id });
  expect(existsSync(join(folderOf(copy.id), 'runtime/node_modules/a/index.js'))).toBe(true);
  // Without programs there is nobody whom it is for.
  await read(`PUT /${copy.id}/container`, { ...PAGE });
  // The input itself survives the save without a runtime, but its default is gone.
  expect((await read(`GET /${copy.id}`)).app.inputs).toEqual([
    { key: 'KEY', label: 'KEY', type: 'text', required: false },
  ]);
});

test('keys for the programs are told to nobody else', async () => {
  const job = await addJob(backend, [{ title: 'Send' }], { title: 'Sender' });
  const external = [{ id: 'mail', kind: 'api', url: 'https://example.org', credentialInput: 'KEY' }];
  const packages = { 'darwin-arm64': { entry: 'a.js' } };
  const runtime = { processes: [{ id: 'web', kind: 'service', profile: 'node', packages }], external };
  const inputs = [{ key: 'KEY', label: 'Key', type: 'text', required: true, default: 'sk-first' }];
  const change = (appMeta: object) =>
    backend.json(`/api/jobs/${job.id}`, { method: 'PATCH', body: { appMeta } });
  await change({ published: true, runtime, inputs });
  const listed = async () => {
    const { jobs } = await backend.json('/api/jobs');
    return jobs.find(({ id }: any) => id === job.id);
  };
  const shown = await listed();
  expect(shown.appMeta.inputs).toEqual([{ ...inputs[0], default: '***' }]);
  expect(JSON.stringify(shown) + JSON.stringify(await read(`GET /${job.id}/container`))).not.toContain(
    'sk-first',
  );
  // Reads the database directly, since the API shows the key only as ***. It is opened anew for
  // each look, so later changes are seen.
  const stored = () => {
    const database = new Database(join(backend.dataDir, 'db', 'morlith.db'), { readonly: true });
    const row = database.prepare('SELECT app_meta FROM jobs WHERE id = ?').get(job.id) as {
      app_meta: string;
    };
    database.close();
    return JSON.parse(row.app_meta).inputs[0].default;
  };
  // Who sends back what he has read changes nothing; who types a new one into the form does.
  await change(shown.appMeta);
  expect(stored()).toBe('sk-first');
  // The mask sent as an input is not taken for a new key.
  await read(`POST /${job.id}/run`, { inputs: { KEY: '***' } });
  expect(stored()).toBe('sk-first');
  // Puts the job back to idle, so that the run before doesn't stand in the way of the next one.
  await backend.json(`/api/jobs/${job.id}`, { method: 'PATCH', body: { status: 'idle' } });
  await read(`POST /${job.id}/run`, { inputs: { KEY: 'sk-second', topic: 'Mail' } });
  expect(stored()).toBe('sk-second');
  // Run records keep no key either; the prefix sk- covers both the old and the new one.
  expect(JSON.stringify(await backend.json(`/api/jobs/${job.id}/executions`))).not.toContain('sk-');
});

test('an app is opened once for all who ask', async () => {
  const { id } = await read('POST ', { title: 'New', ...PAGE });
  const { authoringRevision: expectedRevision } = await read(`GET /${id}/container`);
  // The title changes through a save, and opening has to report this newer one.
  await read(`PUT /${id}/container`, { title: 'Open', ...PAGE, expectedRevision });
  const events = await backend.events();
  // Neither is awaited yet, as both stay open until the ready call below.
  const both = [ask(`POST /${id}/open`), ask(`POST /${id}/open`)];
  const { openId } = await events.next('vnxapp_open');
  // A wrong openId is refused and leaves the two requests waiting.
  expect(await ask(`POST /${id}/open/ready`, { openId: 'other' })).toEqual([
    404,
    { error: { code: 'NOT_FOUND', message: '未知或过期的 openId' } },
  ]);
  // The second one may still be on its way.
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(await ask(`POST /${id}/open/ready`, { openId })).toEqual([200, { ok: true }]);
  const opened = { result: { appId: id, title: 'Open', opened: true } };
  expect(await Promise.all(both)).toEqual([
    [200, opened],
    [200, opened],
  ]);

  const failing = ask(`POST /${id}/open`);
  // Skips the event of the first opening, which has another openId.
  const next = await events.next('vnxapp_open', event => event.openId !== openId);
  // With ok: false the page reports that it failed, and the waiting request ends with 500.
  await ask(`POST /${id}/open/ready`, { openId: next.openId, ok: false });
  expect(await failing).toEqual([500, { error: { code: 'UPSTREAM_ERROR', message: '轻应用打开失败' } }]);
});
