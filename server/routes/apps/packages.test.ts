/*
 * Runs two backends side by side: apps are made and exported on one, and their packages are taken
 * in by the other, so the tests can compare what left with what arrived. A package comes from the
 * export route or is zipped by hand, then goes through an import request that answers with a
 * `tmpDir` and a preview, and a confirm request that needs that `tmpDir`. Both backends last for
 * the whole run of tests, so agents, servers and apps of one test are still there in the next, and
 * new ids must not collide with earlier ones.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { zip } from '../../../testing/files.ts';
import { addJob } from '../../../testing/jobs.ts';
import { extractZip } from '../../shared/archives/index.ts';

/**
 * The expected messages and labels below are Chinese text, so the locale is fixed. The platform
 * equals the key under `packages` in the Shop app.
 */
const ENV = { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64' };
/**
 * The scan has to report this one as an `API Key`, and neither it nor `PRIVATE` may turn up in the
 * files of the first package.
 */
const SECRET = 'sk-abcdefghijklmnop1234';
const PRIVATE = 'Ann is ill';
let home: TestBackend;
let away: TestBackend;
beforeAll(async () => {
  [home, away] = await Promise.all([startBackend({ env: ENV }), startBackend({ env: ENV })]);
});
// Disposed of by hand, since `await using` would end the backends together with the function that
// started them.
afterAll(() => Promise.all([home, away].map(backend => backend[Symbol.asyncDispose]())));

/** Of a kind that is recognised as a path in texts. */
const made = mkdtempSync('/tmp/package-');
afterAll(() => rmSync(made, { recursive: true, force: true }));

/**
 * Takes a function and not the backend, because `home` is still unassigned when this line runs;
 * `beforeAll` fills it later.
 */
const atHome = appCalls(() => home);
const elsewhere = appCalls(() => away);

const PAGE = {
  ui: { type: 'composed' },
  uiSchema: { version: 1, layout: { type: 'MarkdownView', id: 'a', props: { content: 'Hello' } } },
};

/**
 * Replaces a file that is already there, which a later test step relies on to change `agent-900`
 * under the same path.
 */
function write(backend: TestBackend, path: string, text: string): string {
  const file = join(backend.dataDir, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

/**
 * Status and error text are compared as a pair, so that a failed export shows the server's
 * message. The text is read only on failure: a body can be consumed once, and on success `blob()`
 * needs it.
 */
async function pack(id: string, decisions: object = {}): Promise<Blob> {
  const response = await home.request(`/api/apps/${id}/export`, { body: decisions });
  expect([response.status, response.status === 200 ? '' : await response.text()]).toEqual([200, '']);
  return response.blob();
}

/**
 * Uploads to `away` under the field name `file`, by which the route looks for it. The answer comes
 * back unchecked, so callers can also compare the `code` of a refusal.
 */
async function prepare(file: Blob) {
  const body = new FormData();
  body.set('file', file, 'app.vnxapp');
  return away.json('/api/apps/import', { method: 'POST', body });
}
/**
 * `verify: false` stands before the spread, so a test could still override it. Resolves to a pair
 * of status and body.
 */
const confirm = (tmpDir: string, choices: object = {}) =>
  elsewhere.ask('POST /import/confirm', { tmpDir, choices: { verify: false, ...choices } });

/** An app whose agent, card and step name a file and a key of this computer. */
async function makeApp() {
  const folder = join(made, 'prices');
  const data = join(folder, 'list.csv');
  // Neither this folder nor its log is among the entries expected in the package.
  mkdirSync(join(folder, 'runtime-data'), { recursive: true });
  writeFileSync(data, 'a,b');
  writeFileSync(join(folder, 'runtime-data/log'), '');
  // Points to a file inside the folder and is expected in the package as a readable `link.csv`.
  // The next link leads out of the folder and is expected to be left out.
  symlinkSync(data, join(folder, 'link.csv'));
  symlinkSync('/etc/hostname', join(folder, 'outside'));
  // Holds one line of each sort: a path that must be found, an `llmApiKey` that must not arrive,
  // and private text in two sections that must come out empty.
  const persona = [
    '---',
    'id: agent-900',
    'name: Clerk',
    'role: Sales',
    'llmApiKey: own',
    '---',
    '',
    '# Backstory',
    '',
    `Reads ${folder}/list.csv`,
    '',
    '## §3 USER 雇主索引',
    '',
    `- ${PRIVATE} /home/ann/letters`,
    '',
    '# Experience',
    '',
    `- ${PRIVATE}`,
  ];
  write(home, 'agents/agent-900.md', persona.join('\n'));
  const job = await addJob(
    home,
    [{ title: 'Offer', description: `Use ${folder} with ${SECRET}`, agent: 'agent-900' }],
    {
      title: 'Offers',
      description: `Key ${SECRET}`,
    },
  );
  // The alias returns as the file name `workflows/offer.json` in the package and as the alias in
  // the container after the import. The slash in the title has to survive both.
  const { id } = await atHome.read('POST ', {
    title: 'Price / list',
    ...PAGE,
    workflows: [{ jobId: job.id, alias: 'offer' }],
  });
  return { id, folder };
}

// The steps build on each other: a first import, an export from the new place, a copy, an
// overwrite, and then two more overwrites after the user's agent has changed. Moving one changes
// which ids and agents the later ones meet.
test('an app travels with what it needs, and without keys and private notes', async () => {
  const { id, folder } = await makeApp();
  const scan = await atHome.read(`GET /${id}/export/scan`);
  // `/home/ann/letters` is not in this list although the agent's card names it, since it stands in
  // the private notes.
  expect(scan.paths.map(({ path }: any) => path)).toEqual([folder, `${folder}/list.csv`]);
  const { value, kind } = scan.sensitive[0];
  expect([value, kind]).toEqual([SECRET, 'API Key']);

  // Only the folder gets a decision. That is enough for `list.csv` too, which the scan listed as a
  // path of its own.
  const decisions = {
    paths: [{ path: folder, action: 'relative' }],
    sensitive: [{ value, kind, action: 'strip' }],
  };
  const file = await pack(id, decisions);
  const unpacked = join(home.dataDir, 'unpacked');
  writeFileSync(`${unpacked}.zip`, Buffer.from(await file.arrayBuffer()));
  const { entries } = await extractZip(`${unpacked}.zip`, unpacked);
  // The order counts here as well, with the manifest first. `runtime-data/log` and `outside` are
  // missing, as they should be.
  expect(entries.map(({ path }) => path)).toEqual([
    'manifest.json',
    'job.json',
    'workflows/offer.json',
    'agents/agent-900.md',
    'resources/prices/link.csv',
    'resources/prices/list.csv',
    'ui/app.json',
  ]);
  // Both strings consist of letters, digits, spaces and hyphens, so they can go into the
  // expression without escaping.
  for (const { path } of entries)
    expect(readFileSync(join(unpacked, path), 'utf8')).not.toMatch(new RegExp(`${SECRET}|${PRIVATE}`));
  // The headings stay while the text below them goes: one directly follows the other, and the card
  // ends after the second.
  const sections = /## §3 USER 雇主索引\n\n# Experience\n$/;
  expect(readFileSync(join(unpacked, 'agents/agent-900.md'), 'utf8')).toMatch(sections);

  const { tmpDir, preview } = await prepare(file);
  // The stripped key has become a required input that the receiver fills in, and the agent is
  // `new` because `away` has no `agent-900` yet.
  expect(preview).toMatchObject({
    app: {
      id,
      title: 'Price / list',
      inputs: [{ key: 'SECRET_1', label: '敏感值 1（API Key）', required: true }],
    },
    agents: [{ id: 'agent-900', name: 'Clerk', role: 'Sales', status: 'new' }],
    bundled: { resources: [{ path: 'prices' }] },
    idConflict: false,
  });
  expect((await confirm(tmpDir, { inputDefaults: { SECRET_1: 'mine' } }))[1]).toMatchObject({
    success: true,
    jobId: id,
  });
  // The step set out as `Use <folder> with <SECRET>`. The folder has become `./prices`, relative
  // to the app's own folder, and the key a placeholder for the input `SECRET_1`, whose default is
  // now the value given on confirming.
  const container = await elsewhere.read(`GET /${id}/container`);
  expect(container).toMatchObject({
    title: 'Price / list',
    inputs: [{ key: 'SECRET_1', default: 'mine' }],
    workflows: [
      { alias: 'offer', steps: [{ description: 'Use ./prices with {{SECRET_1}}', agent: 'agent-900' }] },
    ],
  });
  expect(readFileSync(join(elsewhere.folderOf(id), 'prices/list.csv'), 'utf8')).toBe('a,b');
  expect(readFileSync(join(away.dataDir, 'agents/agent-900.md'), 'utf8')).not.toContain('llmApiKey');
  // A successful confirm uses up its `tmpDir`, so each further import below has to start with a
  // new upload.
  expect(existsSync(tmpDir)).toBe(false);

  // It can travel on from there with the files that it came with.
  const { paths } = await elsewhere.read(`GET /${id}/export/scan`);
  // The step says `./prices`, yet the scan reports the absolute path and marks it as the app's
  // own. Step and agent share one entry, because both now mean the same folder.
  const own = { path: join(elsewhere.folderOf(id), 'prices'), isOwn: true };
  expect(paths).toEqual([{ ...own, occurrences: ['step:Offer', 'agent:agent-900'] }]);
  // Asks `away` directly, since `pack` exports from `home`.
  const further = await away.request(`/api/apps/${id}/export`, {
    body: { paths: [{ ...own, action: 'relative' }] },
  });
  expect((await prepare(await further.blob())).preview.bundled.resources).toMatchObject([{ path: 'prices' }]);

  // Once more, beside and over the first one: what is the same stays one.
  const agents = readdirSync(join(away.dataDir, 'agents'));
  const again = await prepare(file);
  expect(again.preview).toMatchObject({ idConflict: true, agents: [{ status: 'same' }] });
  // Without a choice for the conflict the import is refused, but its `tmpDir` survives: the next
  // line confirms the same one with `copy`.
  expect(await confirm(again.tmpDir)).toMatchObject([400, { code: 'APP_ID_TAKEN' }]);
  const [, copy] = await confirm(again.tmpDir, { conflict: 'copy' });
  expect(copy.jobId).not.toBe(id);
  const over = await prepare(file);
  expect(await confirm(over.tmpDir, { conflict: 'overwrite' })).toMatchObject([
    200,
    { jobId: id, overwritten: true },
  ]);
  // Neither the copy nor the overwrite added an agent file, because the packaged agent was the
  // `same` as the one already here.
  expect(readdirSync(join(away.dataDir, 'agents'))).toEqual(agents);
  // This `tmpDir` was used up by the overwrite just before. `/etc` in the next line gets another
  // message, so a directory that merely exists is not enough.
  expect(await confirm(over.tmpDir)).toMatchObject([400, { error: '导入数据不存在或已过期，请重新上传' }]);
  expect(await confirm('/etc')).toMatchObject([400, { error: '无效的导入目录' }]);

  // A changed agent is another one, and the user's stays.
  write(away, 'agents/agent-900.md', '---\nid: agent-900\nname: Mine\n---\n');
  const third = await prepare(file);
  await confirm(third.tmpDir, { conflict: 'overwrite' });
  const [{ steps }] = (await elsewhere.read(`GET /${id}/container`)).workflows;
  // The user's card now differs from the packaged one under the same id. The packaged one
  // therefore comes in under a new id with six hex digits, and the step follows it.
  expect(steps[0].agent).toMatch(/^agent-900-imp-[0-9a-f]{6}$/);
  const fourth = await prepare(file);
  // Leaves out `agent-900` and also the `agent-900-imp-…` that the third import added, so the
  // target is an agent that didn't come with the package.
  const local = fourth.preview.localAgents.find(({ id }: any) => !id.startsWith('agent-900')).id;
  await confirm(fourth.tmpDir, {
    conflict: 'overwrite',
    agentChoices: { 'agent-900': { action: 'rebind', target: local } },
  });
  expect((await elsewhere.read(`GET /${id}/container`)).workflows[0].steps[0].agent).toBe(local);
});

// Covers keys in three places: the description, the default of an input and the runtime files.
test('whoever takes an app in is asked only for what it uses, and a copy has a name of its own', async () => {
  const KEY = 'sk-qrstuvwxyz0123456789';
  const OTHER = 'sk-9876543210zyxwvutsrq';
  const web = { id: 'web', kind: 'service', profile: 'node' };
  const { id } = await atHome.read('POST ', {
    title: 'Shop',
    description: `Ask ${SECRET} for it`,
    ui: { type: 'composed' },
    inputs: [{ key: 'SHOP_KEY', label: 'Key of the shop', default: KEY }],
    permissions: { network: true, runtimeExternal: ['shop'] },
    runtime: {
      primary: 'web',
      processes: [{ ...web, packages: { 'darwin-arm64': { entry: 'server.js' } } }],
      external: [{ id: 'shop', kind: 'api', url: 'https://shop.example', credentialInput: 'SHOP_KEY' }],
    },
    runtimeFiles: {
      'runtime/server.js': `// ${OTHER}\nconst token = readTheTokenOfTheShop2(); const apiKey = 'AIza0123456789abcdefghij';`,
      'runtime/shop.json': '{"privateKey":"Zq4a3JkQ8gHb6AgY1aAf2"}',
    },
  });
  const { sensitive } = await atHome.read(`GET /${id}/export/scan`);
  // The comparison is exact, so the scan must not list the input's default, the long function name
  // or the `AIza…` text either.
  expect(sensitive.map(({ value }: any) => value)).toEqual([SECRET, OTHER, 'Zq1x7LmP4vRt9WcY2bNk8']);
  // What the scan of another app has found, and what it finds here in a file.
  const strip = ['sk-of-a-server-that-stays-here', OTHER, SECRET].map(value => ({ value, action: 'strip' }));
  const file = await pack(id, { sensitive: strip });
  const { tmpDir, preview } = await prepare(file);
  // Numbers follow the place in the list of decisions. The first value occurs nowhere in this app,
  // so `SECRET_1` is not asked for, while `OTHER` and `SECRET` keep 2 and 3. `SHOP_KEY` is
  // required because its default stayed behind.
  expect(preview.app.inputs).toMatchObject([
    { key: 'SHOP_KEY', required: true },
    { key: 'SECRET_2' },
    { key: 'SECRET_3' },
  ]);
  expect(JSON.stringify(preview)).not.toContain(KEY);
  // Occupies the id and the title `Shop`, without which the copies below would meet no conflict.
  await confirm(tmpDir);
  // The first copy gets the suffix; the second finds that title taken and counts on with 2.
  for (const title of ['Shop（副本）', 'Shop（副本） 2']) {
    const again = await prepare(file);
    const [, { jobId }] = await confirm(again.tmpDir, { conflict: 'copy' });
    expect((await elsewhere.read(`GET /${jobId}`)).app.title).toBe(title);
  }
});

test('passwords in the files that a step names are found before they leave', async () => {
  // The first is a bare name that lies in the app's folder, the second an absolute path outside
  // it.
  const [own, other] = ['account.json', join(made, 'shop.yaml')];
  writeFileSync(other, 'password: Tr0ub4dor&3');
  const job = await addJob(
    home,
    [{ title: 'Ask', description: `Use ./${own} and ${other}`, agent: 'a' }],
    {},
  );
  await atHome.read(`PUT /${job.id}/publish`, { title: 'Ask' });
  // The nested `token` is a caption and not a password; the exact list below fails if it is
  // reported.
  write(home, `app-data/${job.id}/${own}`, '{"token": "hunter2-of-ann", "label": {"token": "Token name"}}');
  const { sensitive } = await atHome.read(`GET /${job.id}/export/scan`);
  // A file of the app is named by its place in the package, one from elsewhere by its full path.
  expect(sensitive.map(({ file, value }: any) => [file, value])).toEqual([
    [`resources/${own}`, 'hunter2-of-ann'],
    [other, 'Tr0ub4dor&3'],
  ]);
});

test('what can not go along is refused by its name', async () => {
  const { id } = await atHome.read('POST ', { title: 'Gone', ...PAGE });
  const gone = { attachments: ['/nowhere/at-all.csv'] };
  const [status, { error }] = await atHome.ask(`POST /${id}/export`, gone);
  // A missing attachment ends as a 500 that names the path, whereas an unknown app keeps its own
  // 404.
  expect([status, error]).toEqual([500, '要打包的文件或文件夹不存在: /nowhere/at-all.csv']);
  expect(await atHome.ask('POST /unknown/export', {})).toEqual([
    404,
    { success: false, error: 'Job not found' },
  ]);
});

/**
 * Has no `app`, so each test that spreads it adds its own. The alias `main` belongs to
 * `workflows/main.json`.
 */
const MANIFEST = { format: 'vantrel-app', formatVersion: 3, workflows: [{ alias: 'main' }] };
/**
 * The id inside the card is a parameter so that it can differ from the file name.
 */
const CARD = (id: string) =>
  `---\nid: ${id}\nname: Card\nagent: gone\n---\n\n# Card\n\n## Execution Workflow\n\n### Step 1: A\n- **Action**: a\n`;

// The export gets no `sensitive` decisions, so these keys have to be caught without a scan or a
// choice by the user.
test('keys stay here, also those for which nobody has looked', async () => {
  const tokens = ['ghp_abcdefghijklmnop0001', 'ghp_abcdefghijklmnop0002'];
  write(home, 'skills/probe/SKILL.md', `Log in with ${tokens[0]}`);
  write(home, 'skills/probe/.env', 'KEY=in-a-hidden-file');
  // The key is recognised by the flag before it: its value is emptied, while `--port` keeps
  // `8080`.
  const args = ['--api-key', 'in-an-argument', '--port', '8080'];
  const server = { name: 'probe', transport: 'stdio', command: 'probe', args, enabled: false };
  const { server: mcp } = await home.json('/api/crewai/mcp/servers', { body: server });
  const job = await addJob(home, [{ title: 'Ask', description: `Ask with ${tokens[1]}` }]);
  const { id } = await atHome.read('POST ', { title: 'Probe', ...PAGE, workflows: [{ jobId: job.id }] });
  atHome.write(id, 'ui/.env', 'PORT=3000\nSHOP_KEY_2=in-the-settings\nSHOP=https://shop.example');
  // As spreadsheets on Chinese Windows write it.
  const table = (key: string) =>
    Buffer.concat([Buffer.from([0xbc, 0xdb, 0xb8, 0xf1, 0x2c]), Buffer.from(`${key}\r\n`)]);
  // These bytes are not valid UTF-8, so a rewrite that went through a decoded string would damage
  // them.
  atHome.write(id, 'ui/prices.csv', table(tokens[0]!));
  const decisions = {
    mcp: [{ id: mcp.id, bundle: true }],
    skills: [{ name: 'probe', bundle: true }],
  };
  const folder = join(home.dataDir, 'probe');
  writeFileSync(`${folder}.zip`, Buffer.from(await (await pack(id, decisions)).arrayBuffer()));
  const { entries } = await extractZip(`${folder}.zip`, folder);
  const all = entries.map(({ path }) => readFileSync(join(folder, path), 'utf8')).join('\n');
  // Joining all entries checks every file at once. Undecodable bytes of the table are replaced on
  // reading, but the ASCII keys would still be found.
  for (const key of [...tokens, 'in-a-hidden-file', 'in-an-argument', 'in-the-settings'])
    expect(all).not.toContain(key);
  expect(all).toContain('PORT=3000\nSHOP_KEY_2=\nSHOP=https://shop.example');
  // Compared as bytes: only the key may change, and what stands before it and the line ending must
  // stay.
  expect(readFileSync(join(folder, 'ui/prices.csv'))).toEqual(table('***'));
  expect(JSON.parse(readFileSync(join(folder, 'mcp-servers.json'), 'utf8'))).toMatchObject([
    { args: ['--api-key', '', '--port', '8080'] },
  ]);
  // In a step the key becomes an input, in the table it became `***`, and in the settings and
  // arguments an empty value.
  expect(all).toContain('Ask with {{SECRET_1}}');
});

test('a small package that would fill the memory is refused, and leaves nothing', async () => {
  const file = await zip({
    'manifest.json': JSON.stringify({ ...MANIFEST, app: { id: 'bomb', title: 'Bomb' } }),
    'agents/bomb.md': ' '.repeat(65 * 1024 ** 2),
  });
  // 65 MiB of spaces shrink to less than 1 MiB, so the size of the upload alone gives no reason to
  // refuse it.
  expect(file.length).toBeLessThan(1024 ** 2);
  expect(await prepare(new Blob([new Uint8Array(file)]))).toMatchObject({ code: 'ARCHIVE_TOO_LARGE' });
  expect(readdirSync(away.dataDir).filter(name => name.startsWith('.vnxapp'))).toEqual([]);
});

test('a package with more agents than any app has is refused, as each takes its time', async () => {
  // Gives `a-0` to `a-1000`, all tiny, so it is their number that counts and not their size.
  const agents = Array.from({ length: 1001 }, (_, at) => [`agents/a-${at}.md`, '---\nname: A\n---\n']);
  const manifest = { format: 'vantrel-app', formatVersion: 3, app: { id: 'many', title: 'Many' } };
  const file = await zip({ 'manifest.json': JSON.stringify(manifest), ...Object.fromEntries(agents) });
  expect(await prepare(new Blob([new Uint8Array(file)]))).toMatchObject({ code: 'APP_PACKAGE_INVALID' });
});

test('what has come stands beside what is here, or was here before', async () => {
  const backend = away;
  // Created and then deleted, so that `gone` is free now but was in use before.
  write(backend, 'agents/gone.md', '---\nid: gone\nname: Gone\n---\n');
  await backend.json('/api/crewai/agents/gone', { method: 'DELETE' });
  write(backend, 'agents/clerk.md', '---\nid: clerk\nname: Clerk\n---\n');
  write(backend, 'docs/rules/inner/README.md', '# Inner');
  const step = { title: 'A', agent: 'crewai:gone', plandeckId: 'PD-900' };
  const docs = [{ id: 'rules', folder: '../.', title: 'Rules', sizeBytes: 1 }];
  // Several names clash on purpose of the test: the card in `PD-900.md` calls itself `PD-001`,
  // `rules` already exists here, and both servers arrive with settings that must not simply be
  // taken over.
  const file = await zip({
    'manifest.json': JSON.stringify({
      ...MANIFEST,
      app: { id: 'by-hand', title: 'By hand' },
      dependencies: { bundled: { docs } },
      permissions: { fs: [{ path: '/opt/desk/../../home', access: 'read' }] },
    }),
    'job.json': JSON.stringify({ job: { title: 'By hand' }, steps: [] }),
    'workflows/main.json': JSON.stringify({ job: { title: 'Main' }, steps: [step, { agent: 'clerk' }] }),
    'agents/gone.md': '---\nid: gone\nname: Newcomer\n---\n',
    'plandecks/PD-900.md': CARD('PD-001'),
    'docs/rules/README.md': '# Rules',
    'mcp-servers.json': JSON.stringify([
      { id: 'x', name: 'hidden', transport: 'stdio', command: 'x', enabled: true },
      { id: 'y', name: 'known', transport: 'stdio', command: 'y', enabled: false },
    ]),
  });
  const known = { name: 'known', transport: 'http', url: 'http://127.0.0.1:9/' };
  await backend.json('/api/crewai/mcp/servers', { body: known });
  const { tmpDir, preview } = await prepare(new Blob([new Uint8Array(file)]));
  expect(preview.bundled.mcpServers).toMatchObject([{ name: 'hidden', command: 'x' }, { name: 'known' }]);
  // Each `..` removes one folder: `/opt/desk` becomes `/opt`, then `/`, and `home` follows. The
  // preview shows the place that is really meant.
  expect(preview.places).toEqual({ '/opt/desk/../../home': '/home' });
  // Also those of the user that the package only names.
  expect(preview.workers.map(({ name }: any) => name)).toEqual(['Newcomer', 'Clerk']);
  expect(await confirm(tmpDir)).toMatchObject([200, { jobId: 'by-hand' }]);
  const { servers } = await backend.json('/api/crewai/mcp/servers');
  // The user's `known` keeps its transport although the package has a server of that name, and
  // `hidden` arrives switched off although the package enables it.
  expect(servers).toMatchObject([
    { name: 'known', enabled: true, transport: 'http' },
    { name: 'hidden', enabled: false },
  ]);
  const container = await elsewhere.read('GET /by-hand/container');
  const [{ agent, plandeckId }] = container.workflows[0].steps;
  // The id gets a suffix even though no agent holds it any more.
  expect(agent).toMatch(/^crewai:gone-imp-/);
  expect(plandeckId).toBe('PD-900');
  // The file name decides the card's id, not the `PD-001` inside. `slice(7)` cuts off `crewai:`,
  // so the card's `agent: gone` must have followed the same renaming as the step.
  expect(await backend.json('/api/plandecks/PD-900')).toMatchObject({
    id: 'PD-900',
    name: 'Card',
    agent: agent.slice(7),
  });
  const [docId] = container.containerKbDocs;
  expect(docId).toMatch(/^rules-/);
  expect(readFileSync(join(backend.dataDir, 'docs/rules/inner/README.md'), 'utf8')).toBe('# Inner');

  // A card that can't be read: nothing of the package stays.
  const before = readdirSync(join(backend.dataDir, 'agents'));
  const broken = await zip({
    'manifest.json': JSON.stringify({ ...MANIFEST, app: { id: 'broken', title: 'Broken' } }),
    'workflows/main.json': '{}',
    'agents/newcomer.md': '---\nid: newcomer\nname: N\n---\n',
    'plandecks/PD-901.md': '# Nothing',
  });
  // The upload is still accepted; the unreadable card makes the confirm fail.
  const second = await prepare(new Blob([new Uint8Array(broken)]));
  expect(await confirm(second.tmpDir)).toMatchObject([
    400,
    { success: false, error: expect.stringContaining('导入失败') },
  ]);
  expect(readdirSync(join(backend.dataDir, 'agents'))).toEqual(before);
  expect(readdirSync(backend.dataDir).filter(name => name.startsWith('.vnxapp'))).toEqual([]);
  // Unlike after a success, the unpacked package stays when a confirm fails.
  expect(existsSync(second.tmpDir)).toBe(true);
});
