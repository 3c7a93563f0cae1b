import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { addJob } from '../../../testing/jobs.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend({ env: { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64' } });
}, 60_000);
afterAll(() => backend[Symbol.asyncDispose]());

/** Sends what is given and answers the status and the body. */
async function ask(call: string, body?: object): Promise<[number, any]> {
  const [method, path] = call.split(' ') as [string, string];
  const response = await backend.request(`/api/apps${path}`, { method, body });
  return [response.status, await response.json()];
}
const read = async (call: string, body?: object) => (await ask(call, body))[1];
const folderOf = (id: string) => join(backend.dataDir, 'app-data', id);
const write = (id: string, name: string, text: string) => {
  mkdirSync(dirname(join(folderOf(id), name)), { recursive: true });
  writeFileSync(join(folderOf(id), name), text);
};

const PAGE = { ui: { type: 'composed' } };

test('a job becomes an app, is run from its form, and a job again', async () => {
  const job = await addJob(backend, [{ title: 'Write' }], { title: 'Daily Report' });
  expect(await ask('PUT /nobody/publish', {})).toEqual([404, { success: false, error: 'Job not found' }]);
  expect(await ask(`GET /${job.id}`)).toMatchObject([404, { success: false, error: '轻应用不存在或未发布' }]);
  const inputs = [{ key: 'topic', label: '主题', required: true }, { key: 'tone' }];
  const events = await backend.events();
  expect(await read(`PUT /${job.id}/publish`, { icon: '📰', inputs })).toEqual({
    success: true,
    published: true,
  });
  expect(await events.next('app_updated')).toEqual({ appId: job.id });
  const { apps } = await read('GET ');
  expect(apps).toMatchObject([
    {
      id: job.id,
      title: 'Daily Report',
      app: { icon: '📰', tagline: '' },
      verification: null,
      workflows: [{ alias: 'default', title: 'Daily Report', isDefault: true }],
    },
  ]);

  expect(await ask(`POST /${job.id}/run`, { inputs: { topic: ' ' } })).toMatchObject([
    400,
    { error: '缺少必填项：主题' },
  ]);
  expect(await ask(`POST /${job.id}/run`, { workflow: 'other' })).toMatchObject([
    404,
    { error: '应用内不存在该工作流' },
  ]);
  // There is no model, so the run fails; the user reads why.
  const answer = await read(`POST /${job.id}/run`, { inputs: { topic: 0, tone: 'calm' } });
  const { runs } = await read(`GET /${job.id}/runs`);
  expect(runs).toMatchObject([{ inputSummary: '主题：0\ntone：calm' }]);
  expect(answer).toEqual({ success: true, runId: runs[0].id });

  expect(await read(`PUT /${job.id}/publish`, { published: false })).toEqual({
    success: true,
    published: false,
  });
  expect(await read('GET ')).toEqual({ apps: [] });
});

test('an app is made whole or not at all', async () => {
  const source = await addJob(backend, [{ title: 'Write' }, { title: 'Check' }], {
    title: 'Daily Report (v2)',
  });
  const jobsBefore = (await backend.json('/api/jobs')).jobs.length;
  const listFolders = () =>
    readdirSync(backend.dataDir, { recursive: true }).filter(name => /^app-data.[^/]+$/.test(String(name)));
  const foldersBefore = listFolders();
  const refused: [object, string][] = [
    [{ title: ' ' }, '应用名称不能为空'],
    [{ title: 'A' }, '至少选择一个工作流'],
    [{ title: 'A', workflows: [{ jobId: 'nobody' }] }, '所选工作流不存在、已是应用或已是其他应用的工作流'],
    [
      { title: 'A', ...PAGE, uiSchema: { layout: { type: 'Clock' } }, permissions: { network: 1 } },
      'permissions.network: 必须是布尔值；layout: 未知宿主组件 "Clock"（可用：ChatPanel, WorkflowBoard, FileList, MarkdownView, MediaView, Form，自定义组件需 custom: 前缀）；layout: 组件 Clock 缺 id（模板引用与事件目标的句柄）',
    ],
    // The programs are only known to be wrong once they are written.
    [
      {
        title: 'A',
        ...PAGE,
        runtime: {
          processes: [
            { id: 'web', kind: 'service', profile: 'node', packages: { 'darwin-arm64': { entry: 'a.js' } } },
          ],
        },
      },
      'runtime.availability.darwin-arm64: manifest.runtime.processes.web.packages.darwin-arm64: 文件不存在 a.js',
    ],
  ];
  for (const [payload, error] of refused) {
    expect(await ask('POST ', payload)).toMatchObject([400, { success: false, error }]);
  }
  expect((await backend.json('/api/jobs')).jobs).toHaveLength(jobsBefore);
  expect(listFolders()).toEqual(foldersBefore);

  const workflows = [{ jobId: source.id }, { jobId: source.id, alias: 'again' }];
  const inlineWorkflow = { title: '周报', steps: [{ title: 'One', transitions: { pass: '1' } }] };
  const { id, authoringRevision } = await read('POST ', {
    title: ' News ',
    ...PAGE,
    workflows,
    inlineWorkflow,
  });
  const { app } = await read(`GET /${id}`);
  expect(app).toMatchObject({ title: 'News', ui: { type: 'composed', entry: 'ui/app.json' } });
  expect(app.contentRevision).toMatch(/^sha256:[0-9a-f]{64}$/);
  const listed = await read(`GET /${id}/workflows`);
  expect(listed).toMatchObject({
    authoringRevision,
    workflows: [
      { alias: 'daily-report-v2', sourceJobId: source.id, isDefault: true, status: 'idle', steps: [{}, {}] },
      { alias: 'again', isDefault: false },
      { alias: 'wf', title: '周报', steps: [{ stepType: 'task', transitions: '{"pass":"1"}' }] },
    ],
  });
  // The workflow that came with the app is an ordinary job, too.
  expect((await backend.json('/api/jobs')).jobs).toHaveLength(jobsBefore + 1);
  expect(JSON.parse(readFileSync(join(folderOf(id), 'ui', 'app.json'), 'utf8')).layout.children).toHaveLength(
    1,
  );
});

test('two editors of one app lose nothing', async () => {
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
  expect(both.map(([status]) => status).sort()).toEqual([200, 409]);

  // A refused save leaves the page as it was, also when only its programs are wrong.
  const before = await read(`GET /${id}/container`);
  expect(await save({ ...page('6'), components: {} })).toMatchObject([
    400,
    { error: 'components.Clock: 包内文件不存在: ui/components/clock.js' },
  ]);
  expect(await save({ ...page('6'), runtimeFiles: {} })).toMatchObject([
    400,
    { error: '写入 runtimeFiles 前必须声明 runtime' },
  ]);
  expect(await read(`GET /${id}/container`)).toEqual(before);
  expect(readdirSync(folderOf(id))).toEqual(['ui']);
});

test('what the user has forbidden stays forbidden, whatever is changed', async () => {
  const permissions = { network: true, media: true, upload: true, agents: ['agent-001'] };
  const { id } = await read('POST ', { title: 'Asking', ...PAGE, permissions });
  const granted = async () => (await read(`GET /${id}`)).app.granted;
  expect(await granted()).toMatchObject({ network: true, media: 'allow', agents: ['agent-001'] });
  await read(`PUT /${id}/permissions`, { grant: { network: false } });
  expect(await ask(`PUT /${id}/permissions`, { grant: { browser: true } })).toMatchObject([
    403,
    { success: false, error: '应用未声明该权限: browser' },
  ]);
  const { permissions: listed } = await read(`PUT /${id}/browser/permissions`, {
    permission: 'media',
    mode: 'deny',
  });
  expect(listed[0]).toEqual({ id: 'media', group: 'device', declared: true, mode: 'deny' });
  await read(`PUT /${id}/permissions`, { grant: { agents: null } });
  const { authoringRevision } = await read(`GET /${id}/container`);
  await read(`PUT /${id}/container`, {
    ...PAGE,
    permissions: { ...permissions, knowledge: true },
    expectedRevision: authoringRevision,
  });
  const after = await granted();
  expect(after).toMatchObject({ network: false, media: 'deny', upload: 'allow', knowledge: true });
  expect(after).not.toHaveProperty('agents');
});

test('programs are edited as texts, and the rest of their folder stays', async () => {
  const program = {
    id: 'web',
    kind: 'service',
    profile: 'node',
    packages: { 'darwin-arm64': { entry: 'server.js' } },
  };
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
  writeFileSync(join(folderOf(id), 'runtime', 'latin.txt'), Buffer.from([0xe9]));
  write(id, 'runtime/node_modules/a/index.js', '');
  const container = await read(`GET /${id}/container`);
  expect(container).toMatchObject({
    runtimeFiles: { 'runtime/server.js': '1', 'runtime/old.js': '' },
    currentPlatform: 'darwin-arm64',
    runtimeStatus: { status: 'stopped', primary: 'web', platforms: ['darwin-arm64'] },
    inputs: [{ key: 'KEY', default: '***' }],
    workspaceDir: folderOf(id),
  });

  const save = (fields: object) =>
    ask(`PUT /${id}/container`, { ...payload, inputs: container.inputs, ...fields });
  expect(await save({ runtimeFiles: { 'runtime/other.js': '' } })).toMatchObject([400, { success: false }]);
  expect(readFileSync(join(folderOf(id), 'runtime/server.js'), 'utf8')).toBe('1');
  expect((await save({ runtimeFiles: { 'runtime/server.js': '2' } }))[0]).toBe(200);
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
  const copy = await read('POST ', { ...payload, inputs: container.inputs, copyOf: id });
  expect(existsSync(join(folderOf(copy.id), 'runtime/node_modules/a/index.js'))).toBe(true);
  // Without programs there is nobody whom it is for.
  await read(`PUT /${copy.id}/container`, { ...PAGE });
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
  await read(`POST /${job.id}/run`, { inputs: { KEY: '***' } });
  expect(stored()).toBe('sk-first');
  await backend.json(`/api/jobs/${job.id}`, { method: 'PATCH', body: { status: 'idle' } });
  await read(`POST /${job.id}/run`, { inputs: { KEY: 'sk-second', topic: 'Mail' } });
  expect(stored()).toBe('sk-second');
  expect(JSON.stringify(await backend.json(`/api/jobs/${job.id}/executions`))).not.toContain('sk-');
});

test('workflows are renewed from their source and taken away, but not while they run', async () => {
  const source = await addJob(backend, [{ title: 'One' }], { title: 'Source' });
  const { id } = await read('POST ', { title: 'Tools', workflows: [{ jobId: source.id }] });
  expect(await ask(`DELETE /${id}/workflows/source`)).toMatchObject([
    400,
    { error: '应用至少保留一个工作流' },
  ]);
  await backend.json(`/api/jobs/${source.id}/steps`, { body: { title: 'Two', stepOrder: 1 } });
  const { authoringRevision } = await read(`POST /${id}/workflows/source/sync`);
  const { workflows } = await read(`GET /${id}/workflows`);
  expect(workflows).toMatchObject([{ steps: [{ title: 'One' }, { title: 'Two' }] }]);
  expect(
    await read(`POST /${id}/workflows`, { jobId: source.id, expectedRevision: authoringRevision }),
  ).toMatchObject({
    success: true,
    alias: 'source-2',
  });
  expect(await ask(`POST /${id}/workflows/default/sync`)).toMatchObject([
    404,
    { error: '应用内不存在该工作流' },
  ]);
  await backend.json(`/api/jobs/${workflows[0].jobId}`, { method: 'PATCH', body: { status: 'in-progress' } });
  for (const call of [
    `DELETE /${id}`,
    `DELETE /${id}/workflows/source`,
    `POST /${id}/workflows/source/sync`,
  ]) {
    expect(await ask(call)).toMatchObject([409, { error: '已有运行进行中，请等待完成或先取消' }]);
  }
  expect(await ask(`DELETE /${id}/workflows/source-2`)).toMatchObject([200, { success: true }]);
});

test('an app is opened once for all who ask', async () => {
  const { id } = await read('POST ', { title: 'Open', ...PAGE });
  const events = await backend.events();
  const both = [ask(`POST /${id}/open`), ask(`POST /${id}/open`)];
  const { openId } = await events.next('vnxapp_open');
  expect(await ask(`POST /${id}/open/ready`, { openId: 'other' })).toEqual([
    404,
    { error: { code: 'NOT_FOUND', message: '未知或过期的 openId' } },
  ]);
  // The second one may still be on its way.
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(await ask(`POST /${id}/open/ready`, { openId })).toEqual([200, { ok: true }]);
  const opened = { result: { appId: id, title: 'Open', opened: true } };
  expect(await Promise.all(both)).toEqual([
    [200, opened],
    [200, opened],
  ]);

  const failing = ask(`POST /${id}/open`);
  const next = await events.next('vnxapp_open', event => event.openId !== openId);
  await ask(`POST /${id}/open/ready`, { openId: next.openId, ok: false });
  expect(await failing).toEqual([500, { error: { code: 'UPSTREAM_ERROR', message: '轻应用打开失败' } }]);
});
