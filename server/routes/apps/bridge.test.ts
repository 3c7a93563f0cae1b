/*
 * Exercises over HTTP what the page of an app may ask for: files, stored values, chats, workflow
 * runs, knowledge and actions in a web page. One backend and one scripted model server are started
 * for the whole run, so agents, documents and recorded model requests carry over from test to
 * test, while each test makes its own apps. Model answers are set before the request that needs
 * them, and unresolved promises hold an answer open while a test looks at the state in between.
 * Event streams are opened before the action whose events are awaited.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { addJob, finish } from '../../../testing/jobs.ts';
import { type ModelServer, startModelServer } from '../../../testing/modelServer.ts';

let model: ModelServer;
let backend: TestBackend;
beforeAll(async () => {
  // The model server comes first because withModel builds the backend's options from it. The
  // locale decides the language of the messages that the tests compare word for word.
  model = await startModelServer();
  const agents = ['agent-001', 'agent-002'];
  backend = await startBackend(withModel(model, { agents, env: { VANTREL_LOCALE: 'zh-CN' } }));
});
afterAll(async () => {
  // The backend stops before the model server that it talks to.
  await backend[Symbol.asyncDispose]();
  await model.close();
});

/**
 * A function is passed, not the backend itself, which is still undefined when this line runs and
 * is set in beforeAll.
 */
const { ask, read, folderOf, write } = appCalls(() => backend);
const PAGE = { ui: { type: 'composed' } };
const fault = (code: string, message: string) => ({ error: { code, message } });

/**
 * The payload is spread last, so a test can replace the title or the composed page, as the web
 * page test does.
 */
async function makeApp(payload: object = {}): Promise<string> {
  return (await read('POST ', { title: 'App', ...PAGE, ...payload })).id;
}

test('a page works with its files, and with nothing that its app was not granted', async () => {
  const given = join(backend.dataDir, 'given');
  mkdirSync(given);
  writeFileSync(join(given, 'a.txt'), 'given');
  // The app may write in its own folder but only read in the outside one; the last refused case
  // below tries to write there.
  const scopes = [
    { path: 'workspace', access: 'read-write' },
    { path: given, access: 'read' },
  ];
  const app = await makeApp({ permissions: { fs: scopes } });
  const fs = (op: string, path: unknown, more: object = {}) =>
    ask(`POST /${app}/bridge/fs`, { op, path, ...more });

  expect(await fs('write', 'notes/日记.txt', { content: '你好' })).toEqual([200, { ok: true }]);
  // AAH/ decodes to the bytes 0, 1 and 255. The last is not valid UTF-8, so treating the content
  // as text on the way would change it.
  expect(await fs('write', 'notes/b', { content: 'AAH/', encoding: 'base64' })).toEqual([200, { ok: true }]);
  expect(readFileSync(join(folderOf(app), 'notes/b'))).toEqual(Buffer.from([0, 1, 255]));
  expect(await fs('read', 'notes/日记.txt')).toEqual([200, { content: '你好' }]);
  expect(await fs('read', join(given, 'a.txt'))).toEqual([200, { content: 'given' }]);

  // The limit itself is still allowed: 10,485,760 bytes can be read, one byte more is refused.
  write(app, 'big', new Uint8Array(10 * 1024 ** 2));
  write(app, 'bigger', new Uint8Array(10 * 1024 ** 2 + 1));
  // One link leads nowhere and one leads out of the app's folder. Neither may break the listing,
  // and reading through the second is refused below.
  symlinkSync('/nowhere', join(folderOf(app), 'notes/dangling'));
  symlinkSync(backend.dataDir, join(folderOf(app), 'notes/out'));
  const { entries } = await read(`POST /${app}/bridge/fs`, { op: 'list', path: 'notes' });
  // Links are listed as files of size 0, whatever they point to. Sizes count bytes, not
  // characters: 你好 takes three bytes for each character, hence 6.
  expect(entries).toEqual([
    { name: 'b', type: 'file', size: 3 },
    { name: 'dangling', type: 'file', size: 0 },
    { name: 'out', type: 'file', size: 0 },
    { name: '日记.txt', type: 'file', size: 6 },
  ]);
  expect((await fs('read', 'big'))[0]).toBe(200);

  // Wrong arguments give 400, a path without a file 500 with the system's code, and a path beyond
  // the granted scopes 403. The denied paths cover climbing with "..", going through the link, an
  // absolute path, and writing where only reading was granted.
  const refused: [[string, unknown, object?], number, object][] = [
    [['read', 'bigger'], 400, fault('INVALID_ARGUMENT', '文件超过 10MB 读取上限')],
    [['read', 'notes'], 400, fault('INVALID_ARGUMENT', '不是文件')],
    [['read', ''], 400, fault('INVALID_ARGUMENT', 'path 必须是非空字符串')],
    [['write', 'a'], 400, fault('INVALID_ARGUMENT', 'content 必须是字符串')],
    [['move', 'a'], 400, fault('INVALID_ARGUMENT', '未知 fs 操作: move')],
    [['read', 'none'], 500, fault('ENOENT', '文件或文件夹不存在')],
    [['read', '../../config/models.json'], 403, { error: { code: 'PERMISSION_DENIED' } }],
    [['read', 'notes/out/config/models.json'], 403, { error: { code: 'PERMISSION_DENIED' } }],
    [['read', '/etc/passwd'], 403, { error: { code: 'PERMISSION_DENIED' } }],
    [['write', join(given, 'a.txt'), { content: '' }], 403, { error: { code: 'PERMISSION_DENIED' } }],
  ];
  for (const [call, status, answer] of refused) expect(await fs(...call)).toMatchObject([status, answer]);
});

test('an upload is stored whole or not at all, whatever it holds', async () => {
  const app = await makeApp();
  const upload = (path: string, type: string, body: string) =>
    backend.json(`/api/apps/${app}/bridge/fs-write?path=${path}`, {
      body,
      headers: { 'Content-Type': type },
    });
  // The body is 7 bytes long and has to be stored as sent, although its content type would let a
  // JSON parser consume it.
  expect(await upload('a/data.json', 'application/json', '{"a":1}')).toEqual({ ok: true, size: 7 });
  expect(await upload('../x', 'text/plain', 'x')).toMatchObject({ error: { code: 'PERMISSION_DENIED' } });

  const file = `${backend.url}/api/apps/${app}/bridge/fs-write?path=a/data.json`;
  // Announces 1000 bytes but sends 4, so the server goes on waiting for the rest.
  const broken = request(file, { method: 'POST', headers: { 'Content-Length': 1000 } });
  // Destroying the request may emit an error, which would end the process if nobody listened.
  broken.on('error', () => {});
  broken.write('half');
  // A second entry beside data.json shows that the unfinished upload is written under another
  // name. Cutting the connection earlier could test nothing, as no byte might have been stored
  // yet.
  await waitUntil(() => readdirSync(join(folderOf(app), 'a')).length === 2);
  broken.destroy();
  // The partial entry has to go, and the earlier content of data.json must be untouched.
  await waitUntil(() => readdirSync(join(folderOf(app), 'a')).length === 1);
  expect(readFileSync(join(folderOf(app), 'a/data.json'), 'utf8')).toBe('{"a":1}');

  // One byte more than 1 GiB, with no body sent: flushHeaders sends the headers alone, so the
  // refusal has to come from the declared length.
  const declared = request(file, { method: 'POST', headers: { 'Content-Length': 1024 ** 3 + 1 } });
  const status = await new Promise(resolve => {
    // An error resolves the promise too, so a broken connection fails the comparison with 400
    // instead of hanging the test.
    declared.on('response', response => resolve(response.statusCode)).on('error', resolve);
    declared.flushHeaders();
  });
  declared.destroy();
  expect(status).toBe(400);
});

test('pictures are shown, and hidden files are not', async () => {
  const app = await makeApp();
  write(app, 'a.svg', '<svg xmlns="http://www.w3.org/2000/svg"/>');
  write(app, '.secret/a.svg', 'hidden');
  const get = (path: string) =>
    backend.request(`/api/apps/${app}/bridge/fs-file?path=${encodeURIComponent(path)}`);
  const shown = await get('a.svg');
  expect(shown.status).toBe(200);
  // An SVG can carry scripts; the sandbox policy keeps them from running when the picture is
  // opened as a document.
  expect(Object.fromEntries(shown.headers)).toMatchObject({
    'content-type': 'image/svg+xml',
    'content-security-policy': 'sandbox',
    'cross-origin-resource-policy': 'cross-origin',
  });
  // A hidden file, a missing one and a folder get the same answer, so a page can't tell that the
  // hidden one exists.
  for (const path of ['.secret/a.svg', 'none.svg', '.']) {
    const answer = await get(path);
    expect([answer.status, await answer.json()]).toEqual([404, fault('NOT_FOUND', 'file not found')]);
  }
});

test('values outlive the page, under any name and beside a damaged file', async () => {
  const app = await makeApp();
  const storage = (body: object) => ask(`POST /${app}/bridge/storage`, body);
  // The last two names exist on every ordinary object through its prototype. A plain lookup would
  // find something before a value was set, where null is expected.
  for (const key of ['a', 'constructor', '__proto__']) {
    expect(await storage({ op: 'get', key })).toEqual([200, { value: null }]);
    expect(await storage({ op: 'set', key, value: { key } })).toEqual([200, { ok: true }]);
    expect(await storage({ op: 'get', key })).toEqual([200, { value: { key } }]);
  }
  // Setting without a value removes the key, so a is gone from the stored text below.
  await storage({ op: 'set', key: 'a' });
  expect(readFileSync(join(folderOf(app), 'kv.json'), 'utf8')).toBe(
    '{"constructor":{"key":"constructor"},"__proto__":{"key":"__proto__"}}',
  );
  // The first case is wrong twice, and the complaint about the key comes first. In the last,
  // 262,143 letters and the two quotes of their JSON form make 262,145 bytes, one above 256 KB;
  // the letters alone would fit.
  const refused: [object, string][] = [
    [{ op: 'other', key: '' }, 'key 必需'],
    [{ op: 'other', key: 'a' }, '未知 storage 操作: other'],
    [{ op: 'set', key: 'a', value: 'x'.repeat(256 * 1024 - 1) }, 'value 超过 256KB 上限'],
  ];
  for (const [body, message] of refused) {
    expect(await storage(body)).toEqual([400, fault('INVALID_ARGUMENT', message)]);
  }

  // Text cut off in the middle is not valid JSON. The next set has to keep these bytes under
  // another name instead of overwriting them.
  write(app, 'kv.json', '{"a":');
  await storage({ op: 'set', key: 'b', value: 1 });
  const kept = readdirSync(folderOf(app)).find(name => name.startsWith('kv.json.damaged'));
  expect(readFileSync(join(folderOf(app), kept!), 'utf8')).toBe('{"a":');
});

test('a page and an agent talk among themselves', async () => {
  const app = await makeApp({ title: 'Shop', permissions: { agents: ['agent-001'] } });
  const chat = (body: object) => ask(`POST /${app}/bridge/chat`, body);
  // A message of blanks counts as missing.
  expect(await chat({ agentId: 'agent-001', message: ' ' })).toEqual([
    400,
    fault('INVALID_ARGUMENT', 'agentId 与 message 必需'),
  ]);
  expect(await chat({ agentId: 'agent-002', message: 'Hi' })).toMatchObject([403, {}]);

  // Opened before the chat starts, so that its first delta can't be missed.
  const events = await backend.events();
  const pageMayEnd = Promise.withResolvers<void>();
  // The answer stops after its first part until pageMayEnd resolves, which keeps the task running
  // for the checks below.
  model.answer([{ text: 'For the ' }, { until: pageMayEnd.promise }, { text: 'page.' }]);
  const history = [...Array(60).keys()].map(n => ({ role: 'user', content: `Before ${n}` }));
  const [, { taskId }] = await chat({ agentId: 'agent-001', message: 'Page asks', history });
  const streamed = await events.next('agent_progress', ({ type }: any) => type === 'delta');
  expect(streamed).toMatchObject({ taskId, appId: app, data: { text: 'For the ' } });
  // 60 earlier messages and the new one make 61, of which 51 reach the model: the question and 50
  // from the history.
  expect(model.requests.at(-1)!.body.messages.filter(({ role }: any) => role === 'user')).toHaveLength(51);
  // Looks at the latest request each time it is called, because the same check is made again for
  // the user's message. Backslashes are dropped since JSON escapes the quotes around Shop.
  const isTold = () =>
    /page of the mini app "Shop"/.test(JSON.stringify(model.requests.at(-1)!.body).replaceAll('\\', ''));
  expect(isTold()).toBe(true);
  expect(await read(`GET /${app}/bridge/chat/${taskId}`)).toEqual({ status: 'running' });

  // Neither breaks off an answer to the other.
  const own = await say(backend, 'agent-001', 'User asks');
  const userMayEnd = Promise.withResolvers<void>();
  // Set before the page's answer is let go, so that it is ready once the user's message reaches
  // the model.
  model.answer([{ text: 'For the ' }, { until: userMayEnd.promise }, { text: 'user.' }]);
  pageMayEnd.resolve();
  // Both conversations report on the same stream, so events are told apart by task as well as by
  // type.
  const next = (wanted: string, ofTask: string) =>
    events.next('agent_progress', event => event.type === wanted && event.taskId === ofTask);
  await next('delta', own.taskId);
  // The same agent now answers the user, and nothing about the page may have leaked into that
  // request.
  expect(isTold()).toBe(false);
  // Asked while the answer to the user is still held back; it completes after userMayEnd resolves.
  const { taskId: second } = await read(`POST /${app}/bridge/chat`, {
    agentId: 'agent-001',
    message: 'More',
  });
  userMayEnd.resolve();
  await next('complete', second);
  expect(await read(`GET /${app}/bridge/chat/${taskId}`)).toEqual({
    status: 'complete',
    response: 'For the page.',
  });
  // A task can be read only through the app that started it; another app gets 404.
  expect(await ask(`GET /${await makeApp()}/bridge/chat/${taskId}`)).toMatchObject([404, {}]);
  // What the page said and heard stays out of the user's own history with the agent.
  const { messages } = await backend.json('/api/messages/history?agentId=agent-001');
  expect(messages.map(({ content }: any) => content)).toEqual(['User asks', 'For the user.']);
});

test('a chat of a page ends with its agent, and with the app', async () => {
  const app = await makeApp({ permissions: { agents: ['agent-001', 'agent-002'] } });
  const events = await backend.events();
  // The order matters: the second deletion removes the app, which the first chat still needs.
  const deletions = [
    ['agent-002', '/api/crewai/agents/agent-002'],
    // As the board does, which knows the app as a job.
    ['agent-001', `/api/jobs/${app}`],
  ];
  for (const [agentId, path] of deletions) {
    // The long wait keeps the answer unfinished, so the task ends through the deletion and not by
    // itself.
    model.answer([{ text: 'Let me see' }, { wait: 60_000 }]);
    const { taskId } = await read(`POST /${app}/bridge/chat`, { agentId, message: 'Hi' });
    const next = (wanted: string) =>
      events.next('agent_progress', event => event.type === wanted && event.taskId === taskId);
    // Waiting for the first delta makes sure that there is partial text for the cancelled event to
    // carry.
    await next('delta');
    await backend.json(path!, { method: 'DELETE' });
    expect(await next('cancelled')).toMatchObject({ appId: app, data: { response: 'Let me see' } });
  }
  expect(events.of('app_deleted')).toEqual([{ appId: app }]);
});

test('a page runs a workflow, whose agent hears all that was filled in', async () => {
  const job = await addJob(backend, [{ title: 'Write' }], { title: 'Report', agent: 'agent-001' });
  // topic is declared with a label, while tone, given to the run below, is not declared at all.
  const app = await makeApp({
    workflows: [{ jobId: job.id, alias: 'report' }],
    inputs: [{ key: 'topic', label: '主题' }],
  });
  const run = (body: object) => ask(`POST /${app}/bridge/run-workflow`, body);
  const status = (query = '') => ask(`GET /${app}/bridge/workflow-status${query}`);
  // Without a name, the app's single workflow is meant.
  expect(await status()).toMatchObject([200, { status: 'idle', steps: [], output: null }]);
  for (const answer of [await run({ workflow: 'other' }), await status('?workflow=other')]) {
    expect(answer).toEqual([404, fault('NOT_FOUND', '应用内不存在工作流: other')]);
  }

  const mayEnd = Promise.withResolvers<void>();
  // The answer is built from the request, but held back until mayEnd resolves, so the run can be
  // observed while it goes on.
  model.answer(request => [{ until: mayEnd.promise }, { text: String(finish(request)) }]);
  const [, { runId }] = await run({ workflow: 'report', inputs: { topic: 'Tea', tone: 'calm' } });
  // An empty body picks the same workflow, which is still running, so a second run is refused.
  expect(await run({})).toEqual([409, fault('INVALID_ARGUMENT', '该工作流已有运行在进行')]);
  expect(await status()).toMatchObject([
    200,
    { status: 'running', totalSteps: 1, steps: [{ title: 'Write' }] },
  ]);
  // The run is answered before the model has necessarily been asked, hence the wait. A declared
  // input appears under its label, an undeclared one under its key.
  await waitUntil(() => JSON.stringify(model.requests.at(-1)!.body).includes('主题：Tea'));
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('tone：calm');
  const { runs } = await read(`GET /${app}/runs`);
  expect(runs.map(({ id }: any) => id)).toEqual([runId]);
  mayEnd.resolve();
  await waitUntil(async () => (await status())[1].status !== 'running');
  expect(await status()).toMatchObject([200, { status: 'completed', currentStep: 1, output: 'Result 1' }]);

  // With no workflow at all, a run is a conflict with a code of its own, while the status still
  // answers and says so.
  const empty = await makeApp();
  expect(await ask(`POST /${empty}/bridge/run-workflow`, {})).toEqual([
    409,
    fault('NO_WORKFLOW', '该应用尚未配置工作流'),
  ]);
  expect(await read(`GET /${empty}/bridge/workflow-status`)).toMatchObject({ workflowConfigured: false });
});

test('agents read and operate an open web page', async () => {
  const permissions = { browser: true, network: true, upload: true };
  const web = { ui: { type: 'web', source: 'remote', entry: 'https://example.org/', renderer: 'webview' } };
  const app = await makeApp({ ...web, permissions });
  const request = (payload: object) => ask(`POST /${app}/browser/request`, { payload });
  // The user's decision outweighs what the app declared when it was created.
  await ask(`PUT /${app}/permissions`, { grant: { browser: false, upload: 'deny' } });
  expect(await request({ kind: 'snapshot' })).toMatchObject([403, { error: { code: 'PERMISSION_DENIED' } }]);
  await ask(`PUT /${app}/permissions`, { grant: { browser: true } });
  expect(await request({ kind: 'look' })).toEqual([
    400,
    fault('INVALID_ARGUMENT', 'payload.kind 必须是 snapshot | act'),
  ]);
  const upload = { action: 'upload', files: [join(backend.dataDir, 'config', 'models.json')] };
  expect(await request({ kind: 'act', action: upload })).toMatchObject([403, {}]);
  // With uploads allowed, the refusal now comes from the file itself and carries another code than
  // the one for a missing permission.
  await ask(`PUT /${app}/permissions`, { grant: { browser: true, upload: 'allow' } });
  expect(await request({ kind: 'act', action: upload })).toEqual([
    403,
    fault('FILE_IS_SECRET', '密钥和密码文件不能上传'),
  ]);

  // The names run from 1000.png to 1059.png. With equal lengths, sorting them as text also sorts
  // them by number.
  const pictures = [...Array(60).keys()].map(n => `${1000 + n}.png`);
  for (const name of pictures) write(app, `browser-shots/${name}`, '');
  const events = await backend.events();
  const respond = (body: object) => ask(`POST /${app}/browser/respond`, body);
  const answers = [
    [{ ok: true, result: { url: 'x' } }, [200, { result: { url: 'x' } }]],
    [{ error: 'gone', errorCode: 'STALE' }, [500, fault('STALE', 'gone')]],
  ] as const;
  const answered: string[] = [];
  for (const [answer, heard] of answers) {
    // Not awaited yet: the request stays open until respond has delivered the answer for its
    // reqId.
    const asked = request({ kind: 'snapshot' });
    // Skips the events of earlier rounds, whose requests are already settled.
    const isNew = ({ reqId }: any) => !answered.includes(reqId);
    const { reqId, ...event } = await events.next('vnxapp_browser_request', isNew);
    answered.push(reqId);
    expect(event).toEqual({ appId: app, payload: { kind: 'snapshot' }, record: true });
    expect(await respond({ reqId, ...answer })).toEqual([200, { ok: true }]);
    expect(await asked).toEqual(heard);
    // A reqId is good for one answer; the second report finds nobody waiting.
    expect(await respond({ reqId, ok: true })).toEqual([404, fault('NOT_FOUND', '未知或过期的 reqId')]);
  }
  // Nothing goes on for an agent that was interrupted.
  const left = new AbortController();
  // Uses fetch directly because the call has to be broken off through a signal.
  const given = fetch(`${backend.url}/api/apps/${app}/browser/request`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: '{"payload":{"kind":"snapshot"}}',
    signal: left.signal,
  });
  const { reqId } = await events.next(
    'vnxapp_browser_request',
    (event: any) => !answered.includes(event.reqId),
  );
  // Aborted only after the event has arrived, so the request is known to be waiting. The cancel
  // event must name the same reqId.
  left.abort();
  await expect(given).rejects.toThrow();
  await events.next('vnxapp_browser_cancel', (event: any) => event.reqId === reqId);

  const kept = () => readdirSync(join(folderOf(app), 'browser-shots'));
  // Clearing up may end later than the answers. Of 60 pictures the 50 newest names remain,
  // 1010.png to 1059.png.
  await waitUntil(() => kept().length === 50);
  expect(kept().sort()).toEqual(pictures.slice(10));
});

test('a page finds what the app has brought along, and all else when the user allows it', async () => {
  const create = (title: string, content: string) => backend.json('/api/docs', { body: { title, content } });
  const doc = await create('Own', 'Green tea is steamed.');
  await create('Other', 'Black tea is oxidised.');
  const app = await makeApp({ containerKbDocs: [doc.id], permissions: { knowledge: true } });
  // Without the permission, the search still covers the document that the app brought along.
  await ask(`PUT /${app}/permissions`, { grant: { knowledge: false } });
  const query = (body: object) => ask(`POST /${app}/bridge/knowledge`, body);
  expect(await query({ query: ' ' })).toEqual([400, fault('INVALID_ARGUMENT', 'query 必需')]);
  const sources = async () => (await query({ query: 'tea' }))[1].results.map(({ source }: any) => source);
  expect(await sources()).toEqual([`kb:${doc.id}`]);
  await ask(`PUT /${app}/permissions`, { grant: { knowledge: true } });
  // Both documents now come from the general source, and the app's own one is not reported twice.
  expect(await sources()).toEqual(['kb', 'kb']);
});

test('pages are closed once their app is', async () => {
  const app = await makeApp();
  // Unpublishing is enough to shut the page out; the app need not be deleted.
  await ask(`PUT /${app}/publish`, { published: false });
  expect(await ask(`POST /${app}/bridge/storage`, { op: 'get', key: 'a' })).toEqual([
    404,
    fault('NOT_FOUND', 'App not found'),
  ]);
});
