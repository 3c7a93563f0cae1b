/*
 * Checks the way of an app from its export to its import: what comes along, what of the user's
 * stays, what is refused, and what is left after a failure or a kill. A test usually makes an app,
 * exports it with pack, uploads it with prepare, which gives a preview, and settles it with
 * confirm. These helpers work on whatever `backend` holds at the moment. Tests move to another
 * installation by assigning it, and keep the first one in `home` to end both. For that reason the
 * tests that use it must run one after another.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { zip } from '../../../testing/files.ts';

/**
 * The platform is fixed to the one that PROCESS has a package for, so the programs start on
 * whatever machine runs the tests. The language shows in the suffix of copied titles.
 */
const ENV = { VANTREL_LOCALE: 'zh-CN', VANTREL_APP_PLATFORM: 'darwin-arm64' };
let backend: TestBackend;
const { ask, read, folderOf } = appCalls(() => backend);

function write(path: string, text: string): void {
  const file = join(backend.dataDir, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
const readText = (path: string) => readFileSync(join(backend.dataDir, path), 'utf8');
const settings = () => JSON.parse(readText('config/runtime.json'));

async function pack(id: string, decisions: object): Promise<Blob> {
  const response = await backend.request(`/api/apps/${id}/export`, { body: decisions });
  expect(response.status).toBe(200);
  return response.blob();
}
/**
 * Uploads the file and gives the answer as it is, with tmpDir and preview. Nothing is installed
 * until confirm is called with that tmpDir.
 */
async function prepare(file: Blob) {
  const body = new FormData();
  body.set('file', file, 'app.vnxapp');
  return backend.json('/api/apps/import', { method: 'POST', body });
}
/**
 * Gives the status and the answer without expecting success. The choices come after `verify:
 * false`, so a test can turn verification on.
 */
const confirm = (tmpDir: string, choices: object) =>
  ask('POST /import/confirm', { tmpDir, choices: { verify: false, ...choices } });

/**
 * Writes to the database behind the server's back, so a job can count as running without one
 * having to run.
 */
function setStatus(id: string, status: string): void {
  const database = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  database.prepare('UPDATE jobs SET status = ? WHERE id = ?').run(status, id);
  database.close();
}

/**
 * A real server, because the programs have to come up for the status 'running'. It answers each
 * request with an empty 200 and listens on the port it is given.
 */
const SERVER = `require('node:http').createServer((req, res) => res.end()).listen(process.env.PORT, '127.0.0.1')`;
const PROCESS = {
  id: 'web',
  kind: 'service',
  profile: 'node',
  packages: { 'darwin-arm64': { entry: 'server.js' } },
};

/** An app with everything that can come with one. */
async function makeApp(version: string): Promise<{ id: string; decisions: object }> {
  // The version goes into the agent's name, the skill, the document, the app's title and the name
  // of a runtime file, so that a test can tell for each of them which one it finds.
  write('agents/agent-900.md', `---\nid: agent-900\nname: Clerk ${version}\n---\n`);
  write('skills/pricing/SKILL.md', version);
  const library = await backend.json('/api/libraries', { body: { name: 'Prices' } });
  const doc = await backend.json('/api/docs', {
    body: { title: 'Rules', content: `# Rules\n\n${version}`, folder: 'a' },
  });
  const server = {
    name: 'calc',
    transport: 'stdio',
    command: 'calc',
    args: ['--key', 'sk-0123456789abcdefghij'],
    env: { KEY: 'x' },
  };
  const { server: mcp } = await backend.json('/api/crewai/mcp/servers', {
    body: { ...server, enabled: false },
  });
  const { crew } = await backend.json('/api/crewai/crews', {
    body: { name: 'Sales', agentIds: ['agent-900'] },
  });
  const job = { title: 'Prices', agent: 'agent-900', crewId: crew.id };
  const { id } = await backend.json('/api/jobs', { body: job });
  await read(`PUT /${id}/publish`, { title: `Prices ${version}` });
  // server.js is the same in both versions; the second file exists for its name, which stateOf
  // lists.
  const runtimeFiles = { 'runtime/server.js': SERVER, [`runtime/${version}.js`]: '' };
  const ui = { type: 'web', source: 'runtime' };
  const saved = await ask(`PUT /${id}/container`, {
    ui,
    runtime: { processes: [PROCESS], primary: 'web' },
    runtimeFiles,
  });
  expect(saved).toMatchObject([200, { success: true }]);
  // What goes into the package. The value under `sensitive` is the one in the arguments of calc:
  // with 'strip', the package has {{SECRET_1}} in its place.
  const decisions = {
    mcp: [{ id: mcp.id, bundle: true }],
    skills: [{ name: 'pricing', bundle: true }],
    libraries: [{ id: library.id, bundle: true }],
    docs: [{ id: doc.id }],
    sensitive: [{ value: 'sk-0123456789abcdefghij', action: 'strip' }],
  };
  return { id, decisions };
}

test('everything that belongs to an app comes with it, beside what is here', async () => {
  backend = await startBackend({ env: ENV });
  const { id, decisions } = await makeApp('one');
  const file = await pack(id, decisions);
  const home = backend;
  // A second, fresh installation. What the app needs isn't there, so whatever is found later came
  // with the package or was written by this test.
  backend = await startBackend({ env: ENV });
  try {
    // Has the name of a skill in the package but another text, which makes it the one name
    // conflict in the preview.
    write('skills/pricing/SKILL.md', 'mine');
    const { tmpDir, preview } = await prepare(file);
    const { mcpServers, skills, libraries, docs } = preview.bundled;
    // Neither the key in the arguments nor the value of KEY has left the first installation.
    expect(mcpServers).toMatchObject([{ name: 'calc', args: ['--key', '{{SECRET_1}}'], env: { KEY: '' } }]);
    expect([skills, libraries, docs]).toMatchObject([
      [{ name: 'pricing' }],
      [{ name: 'Prices' }],
      [{ title: 'Rules', folder: 'a' }],
    ]);
    expect(preview.nameConflicts).toEqual({ skills: ['pricing'], mcpServers: [], libraries: [], docs: [] });
    expect(preview.runtime).toMatchObject({
      primary: 'web',
      platforms: ['darwin-arm64'],
      currentPlatform: 'darwin-arm64',
    });
    expect(await confirm(tmpDir, {})).toMatchObject([200, { jobId: id, overwritten: false }]);

    // Without a choice for this item, the user's skill wins over the one in the package.
    expect(readText('skills/pricing/SKILL.md')).toBe('mine');
    expect(settings()).toMatchObject({
      crews: [{ name: 'Sales', agentIds: ['agent-900'] }],
      mcpServers: [{ name: 'calc' }],
    });
    expect(await backend.json(`/api/docs/${docs[0].id}`)).toMatchObject({ title: 'Rules', folder: 'a' });
    const listed = await backend.json('/api/libraries');
    expect(JSON.stringify(listed)).toContain(libraries[0].id);
    // Nobody has let its programs start: no page does so by being opened.
    const openPage = async (more = {}) =>
      (await read(`POST /${id}/runtime/ensure`, { clientId: 'page-1', ...more })).runtime;
    expect(await openPage()).toMatchObject({ status: 'stopped', awaitsUser: true });
    // A call through the bridge doesn't start the programs either.
    expect((await ask(`POST /${id}/bridge/runtime`, { path: '/' }))[0]).not.toBe(200);
    const original = await read(`GET /${id}/container`);
    const copied = { title: 'Copy', ui: original.ui, runtime: original.runtime };
    // A copy doesn't get round the question: its programs await the user like those of the app it
    // was made of.
    const copy = await read('POST ', { ...copied, copyOf: id });
    const opened = await read(`POST /${copy.id}/runtime/ensure`, { clientId: 'page-2' });
    expect(opened.runtime).toMatchObject({ status: 'stopped', awaitsUser: true });
    // With isAsked the user has agreed, and that lasts: after the stop below, merely opening the
    // page starts the programs again.
    expect(await openPage({ isAsked: true })).toMatchObject({ status: 'running' });
    await read(`POST /${id}/runtime/stop`, {});
    expect(await openPage()).toMatchObject({ status: 'running' });
    // Without a clientId no page has to keep the programs running. The runId of this answer is
    // compared twice below to see whether they were restarted.
    const ensured = await read(`POST /${id}/runtime/ensure`, {});
    expect(ensured.runtime.status).toBe('running');

    // A crew that was changed here stays, and a job that runs isn't replaced.
    const [crew] = settings().crews;
    await backend.json(`/api/crewai/crews/${crew.id}`, { method: 'PATCH', body: { name: 'Mine' } });
    setStatus(id, 'in-progress');
    const over = await prepare(file);
    // The run is noticed at the confirm, since the upload before it went through. The tmpDir stays
    // usable and is confirmed again further down.
    expect(await confirm(over.tmpDir, { conflict: 'overwrite' })).toMatchObject([
      400,
      { code: 'APP_RUN_IN_PROGRESS' },
    ]);
    // The same runId: the refusal came before the programs were touched.
    expect((await read(`GET /${id}/runtime`)).runtime.runId).toBe(ensured.runtime.runId);

    // When nothing comes of it, the app that was here runs on.
    const broken = await zip({
      'manifest.json': JSON.stringify({
        format: 'vantrel-app',
        formatVersion: 3,
        app: { id, title: 'Broken' },
      }),
      'plandecks/PD-900.md': '# No steps',
    });
    const failing = await prepare(new Blob([new Uint8Array(broken)]));
    // With the job idle again, the 400 below comes from the card without steps and not from a run.
    setStatus(id, 'idle');
    expect((await confirm(failing.tmpDir, { conflict: 'overwrite' }))[0]).toBe(400);
    const { runtime } = await read(`GET /${id}/runtime`);
    // Running, but under another runId: the programs were stopped for the import and started again
    // when it failed.
    expect([runtime.status, runtime.runId === ensured.runtime.runId]).toEqual(['running', false]);
    // Keys are made of the kind and, for a skill, its name or, for a document, its id.
    const itemConflicts = { 'skill:pricing': 'overwrite', [`doc:${docs[0].id}`]: 'copy' };
    expect(await confirm(over.tmpDir, { conflict: 'overwrite', itemConflicts, verify: true })).toMatchObject([
      200,
      { success: true, ready: false, verification: { runtimeReady: { status: 'passed' }, stale: false } },
    ]);
    // The renamed crew is the user's now, so the package's crew is added beside it.
    expect(settings().crews.map(({ name }: any) => name)).toEqual(['Mine', 'Sales']);
    expect(readText('skills/pricing/SKILL.md')).toBe('one');
    const { containerKbDocs } = await read(`GET /${id}/container`);
    // The copied document has an id of its own, and the container refers to that one.
    expect(await backend.json(`/api/docs/${containerKbDocs[0]}`)).toMatchObject({ title: 'Rules（副本）' });
  } finally {
    await Promise.all([home, backend].map(each => each[Symbol.asyncDispose]()));
  }
});

test('the page of an app speaks with the agents that stand in for those of its author', async () => {
  backend = await startBackend({ env: ENV });
  for (const id of ['agent-900', 'agent-901']) write(`agents/${id}.md`, `---\nid: ${id}\nname: ${id}\n---\n`);
  // One panel sits a level deeper than the other, so the agents have to be replaced at any depth
  // of the layout.
  const chat = (agent: string) => ({ type: 'ChatPanel', id: agent, props: { agent } });
  const children = [{ type: 'cols', children: [chat('agent-900')] }, chat('agent-901')];
  const { id } = await read('POST ', {
    title: 'Desk',
    ui: { type: 'composed' },
    uiSchema: { version: 1, layout: { type: 'rows', children } },
    permissions: { agents: ['agent-900', 'agent-901'], knowledge: true },
  });
  const file = await pack(id, {});
  const home = backend;
  backend = await startBackend({ env: ENV });
  try {
    write('agents/kim.md', '---\nid: kim\nname: Kim\n---\n');
    const { tmpDir, preview } = await prepare(file);
    expect(preview.agents.map((agent: any) => agent.id)).toEqual(['agent-900', 'agent-901']);
    // agent-900 is replaced by kim, while agent-901 has no choice and comes with the package. The
    // permissions still name the author's ids, as the preview did.
    const choices = {
      agentChoices: { 'agent-900': { action: 'rebind', target: 'kim' } },
      grantedPermissions: { agents: ['agent-900', 'agent-901'], knowledge: false },
    };
    expect((await confirm(tmpDir, choices))[0]).toBe(200);
    const { uiSchema, permissions, granted } = await read(`GET /${id}/container`);
    const [{ children: nested }, last] = uiSchema.layout.children;
    expect([nested[0].props.agent, last.props.agent]).toEqual(['kim', 'agent-901']);
    // Both what the app asks for and what was granted name kim now. If one of them kept agent-900,
    // the page would ask for an agent that the other list doesn't have.
    expect([permissions.agents, granted.agents]).toEqual([
      ['kim', 'agent-901'],
      ['kim', 'agent-901'],
    ]);
    // The next version begins with what was chosen.
    const { installed } = (await prepare(file)).preview;
    // The app still asks for knowledge, and the earlier refusal stands beside it. The replaced
    // agent is listed under the author's id, which is the one the next package will use.
    expect(installed).toMatchObject({
      permissions: { knowledge: true },
      granted: { knowledge: false },
      agentsInstead: { 'agent-900': 'kim' },
    });
  } finally {
    await Promise.all([home, backend].map(each => each[Symbol.asyncDispose]()));
  }
});

test('an update keeps the keys that the user has typed before', async () => {
  backend = await startBackend({ env: ENV });
  try {
    // credentialInput names the input that holds the key, so KEY counts as a credential and not as
    // an ordinary input.
    const external = [{ id: 'mail', kind: 'api', url: 'https://example.org', credentialInput: 'KEY' }];
    const { id } = await read('POST ', {
      title: 'Sender',
      ui: { type: 'web', source: 'runtime' },
      runtime: { processes: [PROCESS], primary: 'web', external },
      permissions: { network: true, runtimeExternal: ['mail'] },
      inputs: [{ key: 'KEY', default: 'sk-typed' }],
      runtimeFiles: { 'runtime/server.js': SERVER },
    });
    const file = await pack(id, {});
    await ask(`PUT /${id}/permissions`, { grant: { runtimeExternal: ['mail'] } });
    expect((await prepare(file)).preview.installed.external).toMatchObject([
      { resource: { id: 'mail' }, place: 'https://example.org' },
    ]);
    // Reads the stored value from the database itself, to compare what was really kept.
    const storedKey = (app: string) => {
      const database = new Database(join(backend.dataDir, 'db', 'morlith.db'), { readonly: true });
      const meta = database.prepare('SELECT app_meta FROM jobs WHERE id = ?').pluck().get(app) as string;
      database.close();
      return JSON.parse(meta).inputs[0].default;
    };
    // '***' stands for the key that is already stored: it stays sk-typed when the app is
    // overwritten and goes along into the copy. Another text replaces it. That row is last,
    // because the app has the new key from then on.
    for (const [conflict, typed, stored] of [
      ['overwrite', '***', 'sk-typed'],
      ['copy', '***', 'sk-typed'],
      ['overwrite', 'sk-new', 'sk-new'],
    ] as const) {
      const { tmpDir, preview } = await prepare(file);
      // The preview names the credential but doesn't give its value.
      expect(preview.installed).toMatchObject({ inputs: [], credentials: ['KEY'] });
      const [status, { jobId }] = await confirm(tmpDir, { conflict, inputDefaults: { KEY: typed } });
      expect([status, storedKey(jobId)]).toEqual([200, stored]);
    }
  } finally {
    await backend[Symbol.asyncDispose]();
  }
});

/** What an import changes, as far as it stays the same over a restart. */
async function stateOf(id: string) {
  // The three fields taken out here may change when the backend restarts. Of the rest, just the
  // title is used.
  const { runtimeStatus, verification, authoringRevision, ...container } = await read(`GET /${id}/container`);
  // Working folders of an import. One that is left after a restart makes the states differ.
  const names = readdirSync(backend.dataDir).filter(name => name.startsWith('.vnxapp-import-'));
  // Takes plain files alone, as reading a folder as text would fail.
  const texts = ['agents', 'skills/pricing'].flatMap(folder =>
    readdirSync(join(backend.dataDir, folder))
      .filter(name => statSync(join(backend.dataDir, folder, name)).isFile())
      .map(name => readText(join(folder, name))),
  );
  const { crews, mcpServers } = settings();
  return {
    title: container.title,
    files: readdirSync(join(folderOf(id), 'runtime')),
    crews,
    mcpServers,
    texts,
    names,
  };
}

test('an import that is cut off leaves the old state or the new one', async () => {
  backend = await startBackend({ env: ENV });
  const { id, decisions } = await makeApp('new');
  // Nothing in stateOf looks at libraries, so none is packed.
  const file = await pack(id, { ...decisions, libraries: [] });
  // The package is already made, so from here on the installed app is older than the package.
  await makeOlder(id);
  const { dataDir } = backend;
  const old = await stateOf(id);
  const itemConflicts = { 'skill:pricing': 'overwrite', 'mcp:calc': 'overwrite' };
  const outcomes = new Set<string>();
  try {
    // Waits 0, 10, 30, 70, 150 ms and so on before the kill, so it hits the import ever later
    // until one gets through. A round that ends in the old state leaves just what the next one
    // starts from.
    for (let delay = 0; !outcomes.has('Prices new'); delay = delay * 2 + 10) {
      const { tmpDir } = await prepare(file);
      // The kill breaks this request off. Its error is expected and caught at once, so it can't
      // surface as an unhandled rejection while the test sleeps.
      const confirming = confirm(tmpDir, { conflict: 'overwrite', itemConflicts }).catch(() => {});
      await sleep(delay);
      // SIGKILL leaves the process no chance to tidy up, so whatever was half done has to be put
      // right when the next backend starts on the same folder.
      await backend.stop('SIGKILL');
      await confirming;
      backend = await startBackend({ env: ENV, dataDir });
      const now = await stateOf(id);
      outcomes.add(now.title);
      // The title decides which state the rest has to match in full. A mixture fails: old.js
      // beside the new title, say, or a crew of the package beside the old one.
      if (now.title === old.title) expect(now).toEqual(old);
      else expect(now).toMatchObject({ title: 'Prices new', files: ['new.js', 'server.js'], names: [] });
    }
  } finally {
    // The folder outlives each backend of this test, so it is removed by hand at the end.
    await backend.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});

/** The app as it was before: what the package brings differs in everything. */
async function makeOlder(id: string): Promise<void> {
  // Interface and programs are sent back as they were read; the title and the runtime files are
  // what changes.
  const container = await read(`GET /${id}/container`);
  const runtimeFiles = { 'runtime/server.js': SERVER, 'runtime/old.js': '' };
  const { ui, runtime } = container;
  expect((await ask(`PUT /${id}/container`, { title: 'Prices old', ui, runtime, runtimeFiles }))[0]).toBe(
    200,
  );
  // Written as files, past the API, because an import compares and replaces the same files.
  write('agents/agent-900.md', '---\nid: agent-900\nname: Clerk old\n---\n');
  write('skills/pricing/SKILL.md', 'old');
}

test('an import that a plain file stands in the way of changes nothing, and can be tried again', async () => {
  backend = await startBackend({ env: ENV });
  await using _ended = backend;
  // The document of the package belongs into the folder docs/plans, which can't be made while a
  // file has that name.
  write('docs/plans', 'a plain file');
  const docs = [{ id: 'doc-1', title: 'Plan', folder: 'plans' }];
  const app = { id: 'planner', title: 'Planner' };
  const manifest = { format: 'vantrel-app', formatVersion: 3, app, dependencies: { bundled: { docs } } };
  const files = { 'manifest.json': JSON.stringify(manifest), 'docs/doc-1/README.md': '# Plan' };
  const { tmpDir } = await prepare(new Blob([new Uint8Array(await zip(files))]));
  const [status, answer] = await confirm(tmpDir, {});
  // The answer carries no retrySafe, although the second attempt below succeeds.
  expect([status, answer.retrySafe]).toEqual([400, undefined]);
  expect(readdirSync(backend.dataDir).filter(name => name.startsWith('.vnxapp-import-'))).toEqual([]);
  expect(readText('docs/plans')).toBe('a plain file');

  rmSync(join(backend.dataDir, 'docs/plans'));
  // The same tmpDir works again, so a failed confirm doesn't use up the upload.
  expect(await confirm(tmpDir, {})).toMatchObject([200, { jobId: 'planner' }]);
  expect(await backend.json('/api/docs/doc-1')).toMatchObject({ folder: 'plans' });
});

test('a package that lists more than any app has is refused', async () => {
  await using small = await startBackend({ env: ENV });
  const app = { id: 'crowded', title: 'Crowded' };
  // Each of the 100,000 steps names another agent, so the list of agents would grow as long as
  // that of the steps.
  const steps = Array.from({ length: 100_000 }, (_, n) => ({ title: 'x', agent: `agent-${n}` }));
  const file = await zip({
    'manifest.json': JSON.stringify({ format: 'vantrel-app', formatVersion: 3, app }),
    'job.json': JSON.stringify({ job: { title: 'a' }, steps }),
  });
  const body = new FormData();
  body.set('file', new Blob([new Uint8Array(file)]), 'app.vnxapp');
  // Refused at the upload, before there is anything to confirm.
  expect((await small.request('/api/apps/import', { body })).status).toBe(400);
});

// Each replacement is harmless by itself. Doubling one 'a' 28 times gives 2^28, about 268 million
// characters. Looking for 'zz' 300,000 times in a million characters means reading 3 × 10^11 of
// them, and 2000 times still 2 × 10^9, for each of eight files, without a single match.
test.each([
  ['grow without end', Array(28).fill({ from: 'a', to: 'aa' }), 'a'],
  ['would be searched for minutes', Array(300_000).fill({ from: 'zz', to: 'y' }), 'a'.repeat(1_000_000)],
  ['would be searched for seconds', Array(2000).fill({ from: 'zz', to: 'y' }), 'a'.repeat(1_000_000)],
])('a package whose texts %s is refused', async (_, pathMap, text) => {
  // With the heap kept small, a text that really grew would bring down the backend, and the test
  // would get no 400.
  await using small = await startBackend({ env: { ...ENV, NODE_OPTIONS: '--max-old-space-size=1000' } });
  const app = { id: 'growing', title: 'Growing' };
  const manifest = { format: 'vantrel-app', formatVersion: 3, app, pathMap };
  // The limit has to hold for the package as a whole: eight files multiply the work of one.
  const agents = Array.from({ length: 8 }, (_, index) => [`agents/agent-${index}.md`, text]);
  const file = await zip({ 'manifest.json': JSON.stringify(manifest), ...Object.fromEntries(agents) });
  const body = new FormData();
  body.set('file', new Blob([new Uint8Array(file)]), 'app.vnxapp');
  expect((await small.request('/api/apps/import', { body })).status).toBe(400);
});
