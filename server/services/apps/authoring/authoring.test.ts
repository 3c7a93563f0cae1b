/*
 * Tests how apps are made, filled, changed, saved and verified, with a real database and real
 * folders. The database is set up once, so apps of earlier tests stay in it, and each test goes by
 * the ids it has made itself; the agent's workspace is a new temporary folder for each test. Tests
 * of imports, updates and verification go through createContainer and the stored job, whereas
 * those of permissions and keys call readDraft and savedMeta directly and store nothing. The
 * locale is fixed because refusals are compared by their Chinese text.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { setLocale } from '../../../i18n/index.ts';
import { initDb } from '../../../models/db.ts';
import { getJob, updateJob } from '../../../models/job.ts';
import { createStep } from '../../../models/jobSteps.ts';
import type { AppGrants, AppPermissions, FsScope } from '../../../shared/records/appPermissions.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { endDisk, endSlowDisk } from '../disk/index.ts';
import { refusedOf } from '../permissions/index.ts';
import { earlierRevision } from '../verification/content.ts';
import { checkStatically, contentRevision, latest, storeResult } from '../verification/index.ts';
import { createContainer } from './create.ts';
import { checkNews, readDraft } from './draft.ts';
import { importRuntimeFiles } from './importFiles.ts';
import { savedMeta } from './meta.ts';
import { saveContainer } from './save.ts';
import { updateContainer } from './update.ts';

/**
 * `entry` is relative to `root`, so the program is there once an import has put server.js into
 * runtime/web.
 */
const packages = { 'darwin-arm64': { root: 'runtime/web', entry: 'server.js' } };
const runtime = { processes: [{ id: 'web', kind: 'service', profile: 'node', packages }] };
const ui = { type: 'composed' };

let workspaceRoot: string;
beforeAll(() => {
  initDb();
  setLocale('zh-CN');
});
beforeEach(() => {
  workspaceRoot = mkdtempSync(join(tmpdir(), 'vantrel-agent-'));
  // Vitest runs a function that beforeEach returns as the cleanup after that test.
  return () => rmSync(workspaceRoot, { recursive: true });
});
// Both are shared by the whole file, so they end after the last test and not after each.
afterAll(() => Promise.all([endDisk(), endSlowDisk()]));

function write(folder: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    // Makes the folders on the way, so that a name may be nested; a file that is there already is
    // overwritten.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/** An app whose program isn't there yet; only an import brings it. */
async function makeApp(): Promise<{ id: string; folder: string }> {
  const { id } = await createContainer({ title: 'Server', ui });
  // The runtime is added to the stored job afterwards, because createContainer would run
  // checkPackage on it while its files are still missing.
  updateJob(id, { appMeta: { ...getJob(id)!.appMeta, runtime } });
  return { id, folder: workspaceDir(id) };
}

test('an agent brings what it has built and installed, and the rest of the app stays', async () => {
  const { id, folder } = await makeApp();
  // One file inside the destination of the import and one beside it: merge has to keep both,
  // replace only the second.
  write(folder, { 'runtime/web/kept.txt': 'kept', 'runtime/other/a.js': '' });
  write(workspaceRoot, {
    'site/server.js': 'listen();',
    'site/package.json': '{"dependencies":{"fast":"1"}}',
    'site/package-lock.json': '{}',
    'site/node_modules/fast/package.json': '{}',
    'site/node_modules/fast/cli.js': '// http://localhost:3000',
  });
  mkdirSync(join(workspaceRoot, 'site/node_modules/.bin'));
  // A link as package managers make them. It is left out of the import, whereas a link named as
  // the source itself is refused in the next test.
  symlinkSync('../fast/cli.js', join(workspaceRoot, 'site/node_modules/.bin/fast'));
  chmodSync(join(workspaceRoot, 'site/server.js'), 0o755);
  const mappings = [{ source: 'site', destination: 'runtime/web' }];
  // Five are the files written above; the link in .bin isn't counted. The localhost address inside
  // the installed package must not give a warning either.
  expect(await importRuntimeFiles(id, mappings, { workspaceRoot })).toMatchObject({
    mode: 'merge',
    files: 5,
    destinations: ['runtime/web'],
    validation: { warnings: [], availability: { 'darwin-arm64': { status: 'available', issues: [] } } },
  });
  // The right to execute comes along with the file.
  expect(statSync(join(folder, 'runtime/web/server.js')).mode & 0o777).toBe(0o755);
  expect(existsSync(join(folder, 'runtime/web/node_modules/.bin'))).toBe(false);
  expect(readFileSync(join(folder, 'runtime/web/kept.txt'), 'utf8')).toBe('kept');

  // The same mapping again, but now the destination is emptied of what the source doesn't have.
  await importRuntimeFiles(id, mappings, { workspaceRoot, mode: 'replace' });
  expect(existsSync(join(folder, 'runtime/web/kept.txt'))).toBe(false);
  expect(existsSync(join(folder, 'runtime/other/a.js'))).toBe(true);
  // What doesn't fit the app leaves it as it was.
  rmSync(join(workspaceRoot, 'site/node_modules/fast'), { recursive: true });
  // package.json still names `fast`, which has just been removed from the source, so the import is
  // refused for a dependency that doesn't come with it.
  await expect(importRuntimeFiles(id, mappings, { workspaceRoot, mode: 'replace' })).rejects.toThrow(
    '生产依赖未随包: fast',
  );
  // This file is from the import before: the refused replace hasn't taken it away.
  expect(existsSync(join(folder, 'runtime/web/node_modules/fast/cli.js'))).toBe(true);
});

// Each row has the mappings and the refusal they must meet. Sources are refused for leading out by
// name (`../`), for being a link, and for leading out by their real path (`outside/x`, which looks
// harmless as text). Destinations have to name something below runtime: `runtime/` names nothing
// there, and `runtime/a/../../b` comes down to `b`. In the last row one destination lies within
// the other, so the result would depend on their order.
test.each<[object[], string]>([
  [[], '导入映射必须是非空数组'],
  [[{ source: '../', destination: 'runtime/a' }], '导入源不存在或越出 Agent 工作区: ../'],
  [[{ source: 'link', destination: 'runtime/a' }], '导入源不得包含符号链接'],
  [[{ source: 'outside/x', destination: 'runtime/a' }], '导入源真实路径越出 Agent 工作区: outside/x'],
  [[{ source: 'a', destination: 'runtime/' }], '非法导入目标: runtime/'],
  [[{ source: 'a', destination: 'runtime/a/../../b' }], '非法导入目标: runtime/a/../../b'],
  [
    [
      { source: 'a', destination: 'runtime/a' },
      { source: 'a', destination: 'runtime/a/b' },
    ],
    '导入目标不得重复或互相嵌套',
  ],
])('nothing is imported from or to elsewhere: %j', async (mappings, error) => {
  const { id, folder } = await makeApp();
  const elsewhere = mkdtempSync(join(tmpdir(), 'vantrel-elsewhere-'));
  write(elsewhere, { x: '' });
  write(workspaceRoot, { 'a/b': '' });
  // `link` stays inside the workspace and is refused all the same; `outside` leads to the other
  // folder.
  symlinkSync('a', join(workspaceRoot, 'link'));
  symlinkSync(elsewhere, join(workspaceRoot, 'outside'));
  await expect(importRuntimeFiles(id, mappings, { workspaceRoot })).rejects.toThrow(error);
  // makeApp writes no runtime folder, so one that exists here could only come from the refused
  // import.
  expect(existsSync(join(folder, 'runtime'))).toBe(false);
  rmSync(elsewhere, { recursive: true });
});

test('an agent changes what it means to, on the app as it is then', async () => {
  const inlineWorkflow = { title: 'Main', steps: [{ title: 'One' }] };
  const { id } = await createContainer({ title: 'App', tagline: 'old', ui, inlineWorkflow });
  // Not awaited on purpose: the save of the user is still under way when the agent's update is
  // asked for.
  const byUser = saveContainer(id, { ui, tagline: 'by the user' });
  // Listed in the wrong order, to show that stepOrder decides and not the place in the list.
  const steps = [
    { title: 'Last', stepOrder: 1 },
    { title: 'First', stepOrder: 0, agentId: 'crewai:agent-002' },
  ];
  // The title is made from the tagline that `now` has. `by the user!` therefore proves that the
  // update saw the finished save and not the `old` of the beginning. The change names no tagline,
  // and the one of the user stays.
  const view = await updateContainer(id, now => ({ ui: now.ui, title: `${now.app.tagline}!` }), { steps });
  await byUser;
  expect(view).toMatchObject({
    title: 'by the user!',
    app: { tagline: 'by the user' },
    workflows: [{ steps: [{ title: 'First', agent: 'agent-002' }, { title: 'Last' }] }],
  });
  updateJob(view.workflows[0]!.sourceJobId!, { status: 'in-progress' });
  // The app has no workflow called `none`. The title sent along must not be saved either: an
  // update is refused as a whole.
  await expect(updateContainer(id, () => ({ ui, title: 'No' }), { alias: 'none', steps })).rejects.toThrow(
    '应用内不存在该工作流',
  );
  expect(getJob(id)?.appMeta?.title).toBe('by the user!');
});

test('what was found out about an app holds until the app changes', async () => {
  const { id } = await createContainer({ title: 'Proven', ui });
  const folder = workspaceDir(id);
  // Stores a result that fits the app as it is at this moment. Static checks alone leave the
  // status `unverified`, so `ready` is set by hand to have something that can be lost.
  const examine = async () => {
    const job = getJob(id)!;
    const result = {
      ...(await checkStatically(job)),
      ready: true,
      contentRevision: await contentRevision(job),
    };
    storeResult(id, result);
    return result;
  };
  expect(await latest(id)).toBeNull();
  expect(await examine()).toMatchObject({
    saved: { status: 'passed' },
    exportable: { status: 'passed' },
    status: 'unverified',
  });
  // What an app writes while it is used doesn't count as its content, so the result still holds.
  write(folder, { 'runtime-data/log': 'is no content', 'kv.json': '{}', 'orders.csv': 'tea' });
  expect(await latest(id)).toMatchObject({ stale: false, ready: true });
  write(folder, { 'ui/app.json': '{}' });
  // The stored result says ready, but a stale one is never reported so here.
  expect(await latest(id)).toMatchObject({ stale: true, staleReason: 'content_changed', ready: false });
  await examine();
  // Its package brings the steps of its workflows.
  createStep({ jobId: id, title: 'Another' });
  // No file has changed this time, only a step in the database.
  expect(await latest(id)).toMatchObject({ staleReason: 'content_changed' });
  await examine();
  // Earlier versions have named all of its files.
  write(folder, { 'kv.json': '{"a":1}' });
  // The result is stored with a revision reckoned in the earlier way. It has to be accepted, and
  // to hold on when kv.json changes after the first reading.
  storeResult(id, { ...(await examine()), contentRevision: await earlierRevision(getJob(id)!) });
  expect(await latest(id)).toMatchObject({ ready: true });
  write(folder, { 'kv.json': '{}' });
  expect(await latest(id)).toMatchObject({ ready: true });
  // A new title gives another reason than changed files do.
  await saveContainer(id, { ui, title: 'Renamed' });
  expect(await latest(id)).toMatchObject({ staleReason: 'authoring_changed' });
});

test('a save keeps the keys and the choices of the user', () => {
  // `credentialInput` is what makes KEY a credential: credentialKeys collects it from resources of
  // the kind `api`.
  const external = [{ id: 'mail', kind: 'api', url: 'https://example.org', credentialInput: 'KEY' }];
  const field = { key: 'KEY', label: 'Key', type: 'text', required: false };
  const stored = {
    runtime: { ...runtime, external },
    inputs: [{ ...field, default: 'sk-1' }],
    permissions: { knowledge: true },
    // As an import stores them: a no to what the package has asked for, and to all else.
    granted: { knowledge: false, network: false, agents: null },
  } as unknown as AppMeta;
  // Starts from what is stored, as an editor does that sends everything back, with `change` laid
  // over it.
  const save = (change: object) => {
    const payload = { ...stored, selfGrant: false, ...change };
    return savedMeta(stored, readDraft(payload, { id: 'a', title: 'A', aliases: [] }), payload);
  };
  const permissions = { knowledge: true, network: true, agents: ['agent-001'], runtimeExternal: ['mail'] };
  // `granted: undefined` takes the choices out of the payload, so those that are stored have to
  // count. The field comes without a default, and keepCredentials fills in the stored one.
  const given = { granted: undefined, inputs: [{ ...field, label: 'Another' }] };
  // Knowledge was asked for and refused, so it stays refused. Network and agents were refused too,
  // but not asked for then, so asking now gets them.
  expect(save({ permissions, ...given })).toMatchObject({
    inputs: [{ key: 'KEY', label: 'Another', default: 'sk-1' }],
    granted: { knowledge: false, network: true, agents: ['agent-001'] },
  });
  // Only a missing or masked default keeps the stored one; any other that is sent takes its place.
  expect(save({ inputs: [{ ...field, default: '' }] }).inputs).toEqual([{ ...field, default: '' }]);
});

// Each row has a name, what the app asks for, what the user has chosen, and what must be left when
// it asks again. In the last one /data is refused altogether and /notes lowered from read-write to
// read.
test.each<[string, AppPermissions, AppGrants, object]>([
  [
    'switches and modes',
    { network: true, media: true, saveAs: true, upload: true },
    { network: false, media: 'deny', saveAs: 'ask', upload: 'allow' },
    { network: false, media: 'deny', saveAs: 'ask', upload: 'allow' },
  ],
  ['one agent', { agents: ['a', 'b'] }, { agents: ['a'] }, { agents: ['a'] }],
  ['all agents', { agents: '*' }, { agents: null }, { agents: null }],
  [
    'folders',
    {
      fs: [
        { path: '/data', access: 'read' },
        { path: '/notes', access: 'read-write' },
      ],
    },
    { fs: [{ path: '/notes', access: 'read' }] },
    { fs: [{ path: '/notes', access: 'read' }] },
  ],
])('an app gets nothing refused by asking for it again: %s', (_, asked, chosen, expected) => {
  // Goes from one save to the next, so a refusal has to survive in what savedMeta returns.
  let meta: AppMeta = { permissions: asked, granted: chosen };
  const save = (permissions: object | null, more = {}) => {
    const payload = { permissions, selfGrant: false, ...more };
    meta = savedMeta(meta, readDraft(payload, { id: 'a', title: 'A', aliases: [] }), payload);
    return meta.granted;
  };
  // Two saves in which the app doesn't ask for it, and then the same request: the choice must not
  // be forgotten in between.
  save(null);
  save({ knowledge: true });
  expect(save(asked)).toMatchObject(expected);
  // Choices sent with the payload go before earlier refusals. The result then equals that of an
  // app that asks for the first time.
  save(null);
  // The user takes it back.
  expect(save(asked, { granted: asked })).toEqual(
    savedMeta({}, readDraft({ permissions: asked }, { id: 'a', title: 'A', aliases: [] }), {}).granted,
  );
});

test('nor by another name, or with a larger one', () => {
  const choices = {
    permissions: { agents: '*', fs: [{ path: '/data/mail', access: 'read' }], runtimeExternal: ['crm'] },
    granted: { agents: ['a'], fs: [], runtimeExternal: [] },
  } as AppMeta;
  // Unlike the test before, each request starts from the same choices.
  const ask = (permissions: object) =>
    savedMeta(choices, readDraft({ permissions }, { id: 'a', title: 'A', aliases: [] }), {}).granted;
  // All agents were asked for and only `a` allowed, so naming `b` gets nothing more.
  expect(ask({ agents: ['a', 'b'] })).toMatchObject({ agents: ['a'] });
  const folder = (path: string): FsScope => ({ path, access: 'read' });
  // In turn: a folder around the refused /data/mail, the same one with a slash, one below it by a
  // detour, and one that merely begins with the same letters. Only the last has nothing to do with
  // it, so paths must be compared by their parts and not as text.
  const folders = ['/data', '/data/mail/', '/data/x/../mail/old', '/data/mails'].map(folder);
  expect(ask({ fs: folders })).toEqual({ fs: [folder('/data/mails')] });
  // Nobody has refused the folder around it.
  const around = { permissions: { fs: [folder('/')] }, granted: { fs: [] }, refused: refusedOf(choices) };
  // Were `/` itself recorded as refused, every folder below it would be refused from then on.
  expect(refusedOf(around)?.fs).toEqual([folder('/data/mail')]);
  const without = { refused: refusedOf(choices) };
  const payload = { permissions: { runtimeExternal: ['crm', 'shop'] } };
  const draft = readDraft(payload, { id: 'a', title: 'A', aliases: [] });
  // Refusals count even when neither permissions nor choices are stored beside them: `crm` stays
  // out, and `shop` is new.
  expect(savedMeta(without, draft, payload).granted).toEqual({ runtimeExternal: ['shop'] });
});

test('an agent names only workflows that the app has', async () => {
  const board = (workflow: string) => ({
    version: 1,
    layout: { type: 'rows', children: [{ type: 'WorkflowBoard', id: 'board', props: { workflow } }] },
  });
  // Returns a function, since toThrow has to make the call itself.
  const names = (uiSchema: object) => () => checkNews({ uiSchema }, ['weekly-report']);
  // `default` is in the list though only weekly-report was passed: checkNews adds it.
  expect(names(board('weekly'))).toThrow('应用没有工作流“weekly”，只有 default, weekly-report');
  for (const known of ['', 'default', 'weekly-report']) expect(names(board(known))).not.toThrow();
  const form = { type: 'Form', id: 'form', on: { onSubmit: { action: 'runWorkflow', target: 'gone' } } };
  // Targets of events are examined as well, and the refusal names the path to the faulty one.
  expect(names({ layout: form })).toThrow('layout.on.onSubmit.target');
});
