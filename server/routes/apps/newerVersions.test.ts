/*
 * Checks what becomes of agents, cards, crews, permissions, data and workflows when a package is
 * imported over an app, beside it, or after it was deleted. Packages come from pack, from an
 * export or from a zip built in place; takeIn uploads and confirms them, and the tests then look
 * at the answers and at the files in the data folder. The preview that takeIn returns was made
 * before the confirm, so it describes what the import found. One backend serves all tests, and
 * what a test leaves in its data folder is still there for the next.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appCalls } from '../../../testing/apps.ts';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { zip } from '../../../testing/files.ts';
import { addJob } from '../../../testing/jobs.ts';
import { addNodes, mapCalls } from '../../../testing/map.ts';
import { SERVER_DIR } from '../../config.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startBackend({ env: { VANTREL_LOCALE: 'en-US' } });
});
afterAll(() => backend[Symbol.asyncDispose]());
/**
 * Takes a function because backend gets its value in beforeAll, after this line has run.
 */
const { ask, read, folderOf, write } = appCalls(() => backend);

/**
 * Versions differ in the story alone. The text ends right below the Experience heading, so
 * whatever is appended becomes a note there.
 */
const persona = (id: string, story: string) => `---
id: ${id}
name: Work Assistant
llmId: null
---

# Backstory

${story}

## §3 USER 雇主索引

## §4 IDENTITY

Short.

# Experience
`;
/**
 * The entry is looked for in the package's runtime folder; pack adds runtime/server.js as soon as
 * a runtime is given.
 */
const PROGRAM = {
  id: 'web',
  kind: 'service',
  profile: 'node',
  packages: { 'darwin-arm64': { entry: 'server.js' } },
};
/**
 * The action is the one text that varies. It comes back as workflow[0].action, which tells which
 * version of the card is installed.
 */
const card = (action: string) =>
  `---\nid: PD-900\nname: Card\nagent: clerk\n---\n\n# Card\n\n## Execution Workflow\n\n### Step 1: A\n- **Action**: ${action}\n`;

/** A package of an app whose agents and card are of that version. */
async function pack(id: string, version: string, agents = ['clerk'], more: object = {}): Promise<Blob> {
  // One step for each agent, in the same order, so workersOf can be compared with the list of
  // agents directly.
  const steps = agents.map(agent => ({ title: agent, agent, plandeckId: 'PD-900' }));
  // The fields of `more` come after the defaults and win over them: formatVersion 5 replaces 3.
  // The steps are in workflows/main.json, while job.json has none.
  const file = await zip({
    'manifest.json': JSON.stringify({
      format: 'vantrel-app',
      formatVersion: 3,
      app: { id, title: 'Desk' },
      ui: { type: 'composed' },
      ...more,
      workflows: [{ alias: 'main' }],
    }),
    ...('runtime' in more && { 'runtime/server.js': '' }),
    'ui/app.json': JSON.stringify({ version: 1, layout: { type: 'MarkdownView', id: 'a', props: {} } }),
    'job.json': JSON.stringify({ job: { title: 'Desk', crewId: 'sales' }, steps: [] }),
    'crew.json': JSON.stringify({ id: 'sales', name: `Sales ${version}`, agentIds: agents }),
    'workflows/main.json': JSON.stringify({ job: { title: 'Main' }, steps }),
    'plandecks/PD-900.md': card(version),
    ...Object.fromEntries(agents.map(agent => [`agents/${agent}.md`, persona(agent, version)])),
  });
  return new Blob([new Uint8Array(file)]);
}

/**
 * Both requests have to succeed, so a refused import can't be tested with this. The returned id
 * differs from that of the package when the app is put beside the one that is there. Verification
 * is off unless the choices turn it on.
 */
async function takeIn(file: Blob, choices: object = {}): Promise<{ id: string; preview: any }> {
  const body = new FormData();
  body.set('file', file, 'app.vnxapp');
  const { tmpDir, preview, error } = await backend.json('/api/apps/import', { method: 'POST', body });
  expect(error).toBeUndefined();
  const answer = await ask('POST /import/confirm', { tmpDir, choices: { verify: false, ...choices } });
  // The error is compared along with the status, so a failing test shows the message of the
  // server.
  expect([answer[0], answer[1].error]).toEqual([200, undefined]);
  return { id: answer[1].jobId, preview };
}

const agentFile = (id: string) => join(backend.dataDir, 'agents', `${id}.md`);
/**
 * Counts by prefix: clerk.md and a clerk-imp- file would make 2, so 1 means that no copy was made.
 */
const agentsLike = (id: string) =>
  readdirSync(join(backend.dataDir, 'agents')).filter(name => name.startsWith(id)).length;
const workersOf = async (app: string) =>
  (await read(`GET /${app}/container`)).workflows[0].steps.map(({ agent }: any) => agent);

test('a newer version renews what the app has brought, and replaces nothing else', async () => {
  mkdirSync(join(backend.dataDir, 'agents'), { recursive: true });
  // This one is the user's own, and happens to be the same.
  writeFileSync(agentFile('own'), persona('own', 'one'));
  // All three keep their ids on the first import, even `own`: its file has the very text that the
  // package brings.
  const agents = ['clerk', 'helper', 'own'];
  await takeIn(await pack('desk', 'one', agents));
  expect(await workersOf('desk')).toEqual(agents);

  // The agent learns, gets another model, and is written anew by the workbench; the other one is changed.
  const learnt = persona('clerk', 'one')
    .replace('索引\n', '索引\n\n- Call her Ann\n')
    .concat('\n- Ann likes tea\n');
  // One note goes under the heading about the user, the other to the end, under Experience. The
  // Backstory stays as the app brought it, so the agent still counts as the app's own.
  writeFileSync(agentFile('clerk'), learnt);
  const patch = (id: string, body: object) =>
    backend.json(`/api/crewai/agents/${id}`, { method: 'PATCH', body });
  await patch('clerk', { llmId: 'fast' });
  await patch('helper', { goal: 'My own' });

  // The second round starts from an app that already works with the copies of helper and own. It
  // has to renew those and not add further ones.
  for (const version of ['two', 'three']) {
    await takeIn(await pack('desk', version, agents), { conflict: 'overwrite' });
    const text = readFileSync(agentFile('clerk'), 'utf8');
    for (const part of [version, 'Call her Ann', 'Ann likes tea', 'llmId: fast'])
      expect(text).toContain(part);
    // Notes and a model leave clerk the app's agent, which is renewed in place. helper has a
    // changed goal and own was there before the app, so both files stay and the app works with
    // copies.
    const [clerk, helper, own] = await workersOf('desk');
    expect([clerk, helper, own]).toEqual([
      'clerk',
      expect.stringMatching(/^helper-imp-/),
      expect.stringMatching(/^own-imp-/),
    ]);
    expect(readFileSync(agentFile('helper'), 'utf8')).toContain('My own');
    expect(readFileSync(agentFile('own'), 'utf8')).toBe(persona('own', 'one'));
    // One clerk, and two each of helper and own: the user's file and the app's copy. The numbers
    // are the same after 'three' as after 'two'.
    expect(agents.map(agentsLike)).toEqual([1, 2, 2]);
    const { plandecks } = await backend.json('/api/plandecks');
    const cards = plandecks.filter(({ id }: any) => id.startsWith('PD-900'));
    expect(cards).toMatchObject([{ id: 'PD-900', workflow: [{ action: version }] }]);
    const { crews } = JSON.parse(readFileSync(join(backend.dataDir, 'config/runtime.json'), 'utf8'));
    // This is the complete list of crews, so one that an earlier test had left would show up here.
    expect(crews.map(({ name }: any) => name)).toEqual([`Sales ${version}`]);
  }
});

test('whether an agent of an app may run scripts is up to the user, also in its next version', async () => {
  const agents = ['ann', 'ben', 'cleo'];
  // Has the same order as `agents`, because the values are later compared with the workers one by
  // one.
  const allowed: Record<string, string> = { ann: 'disabled', ben: 'allow_all', cleo: 'disabled' };
  const first = await pack('office', 'one', agents);
  await takeIn(first);
  const patch = (id: string, body: object) =>
    backend.json(`/api/crewai/agents/${id}`, { method: 'PATCH', body });
  for (const [id, allowScriptExecution] of Object.entries(allowed)) await patch(id, { allowScriptExecution });
  // The package is the same as before, so 'same' three times shows that the right to run scripts
  // doesn't count as a difference.
  const again = await takeIn(first, { conflict: 'overwrite' });
  expect(again.preview.agents.map(({ status }: any) => status)).toEqual(['same', 'same', 'same']);

  // This one is another than the app has brought, which gets a new one.
  await patch('cleo', { goal: 'My own' });
  const second = await pack('office', 'two', agents);
  await takeIn(second, { conflict: 'overwrite' });
  const workers = await workersOf('office');
  expect(workers).toEqual(['ann', 'ben', expect.stringMatching(/^cleo-imp-/)]);
  // Reads the right from the front matter of the agent's file; undefined if it has no such line.
  const rightOf = (id: string) =>
    /^allowScriptExecution: (.*)$/m.exec(readFileSync(agentFile(id), 'utf8'))?.[1];
  // The copy of cleo is a new file, yet it has 'disabled' like the agent it stands in for.
  expect(workers.map(rightOf)).toEqual(Object.values(allowed));
  // Nor does an app beside it bring one that may do more.
  await patch('ann', { goal: 'My own' });
  const beside = await takeIn(await pack('office', 'three', ['ann']), { conflict: 'copy' });
  expect((await workersOf(beside.id)).map(rightOf)).toEqual(['disabled']);
});

test('what was refused stays so, also after a version that did not ask for it', async () => {
  // Each call asks for the network and for the given folders; the version in the texts stays
  // 'one'.
  const asking = (...fs: [path: string, access: string][]) =>
    pack('plans', 'one', [], {
      permissions: { network: true, fs: fs.map(([path, access]) => ({ path, access })) },
      formatVersion: 5,
      runtime: { primary: 'web', processes: [PROGRAM] },
    });
  // Hides the request helper of that name within this test. Of what is asked for, just reading
  // /opt/both is granted: the network, /opt/plans and writing to /opt/both are refused.
  const read = [{ path: '/opt/both', access: 'read' }];
  await takeIn(await asking(['/opt/plans', 'read'], ['/opt/both', 'read-write']), {
    grantedPermissions: { network: false, fs: [...read] },
  });
  // This version asks for nothing, so the refusals have to be remembered apart from what the
  // installed version asks for.
  await takeIn(await pack('plans', 'two', []), { conflict: 'overwrite', grantedPermissions: {} });
  // Other spellings of the same folders: /opt/./plans is /opt/plans, and /opt/x/../both is
  // /opt/both. A refusal has to hold for the place, not for the text.
  const again = await asking(
    ['/opt/./plans', 'read'],
    ['/opt/x/../both', 'read-write'],
    ['/opt/new', 'read'],
  );
  const { preview } = await takeIn(again, {
    conflict: 'overwrite',
    grantedPermissions: { fs: [{ path: '/opt/./plans', access: 'read' }] },
  });
  expect(preview.installed.awaitsStart).toBe(true);
  // /opt/new is missing because nobody has refused it yet. /opt/both is listed with the access
  // asked for, as reading alone was granted.
  expect(preview.installed.refused).toEqual({
    network: false,
    fs: [
      { path: '/opt/./plans', access: 'read' },
      { path: '/opt/x/../both', access: 'read-write' },
    ],
  });
  // The user has changed their mind.
  const next = await takeIn(await asking(['/opt/plans', 'read']), { conflict: 'overwrite' });
  // The import before granted /opt/./plans, which lifts the refusal of /opt/plans too.
  expect(next.preview.installed.refused.fs).toEqual([]);
});

test('agents that differ in nothing but their notes, their model and their language are the same', async () => {
  const id = 'agent-101-gongzuo';
  const source = readFileSync(join(SERVER_DIR, 'routes/default-agents', `${id}.md`), 'utf8');
  // Adds a name in the notes and another model; a further note is appended when the package is
  // built.
  const noted = source.replace('- 称呼：', '- 称呼：老陈').replace('llmId: null', 'llmId: fast');
  // The backend runs in English, so its own copy of this agent differs from the default file that
  // the package is made of.
  expect(readFileSync(agentFile(id), 'utf8')).toContain('name: Work Assistant');
  const file = await zip({
    'manifest.json': JSON.stringify({
      format: 'vantrel-app',
      formatVersion: 3,
      app: { id: 'helped', title: 'Helped' },
    }),
    'job.json': JSON.stringify({ job: { agent: id }, steps: [] }),
    [`agents/${id}.md`]: `${noted}\n- 老陈 likes tea\n`,
  });
  const { preview } = await takeIn(new Blob([new Uint8Array(file)]));
  expect(preview.agents).toMatchObject([{ id, status: 'same' }]);
  expect(agentsLike(id)).toBe(1);
});

test('the data of a deleted app are for the same app alone', async () => {
  const file = await pack('diary', 'one');
  const notes = join(folderOf('diary'), 'kv.json');
  const { preview } = await takeIn(file);
  expect(preview.formerData).toBe(false);
  write('diary', 'kv.json', '{"notes":"MY PRIVATE NOTES"}');
  await ask('DELETE /diary');

  const again = await takeIn(file, { keepsData: true });
  expect(again.preview.formerData).toBe(true);
  // Its logins are there, too: those of each app lie under its id and this number.
  const generation = async () => (await read('GET /diary')).app.generation;
  expect(await generation()).toBe(0);
  expect(readFileSync(notes, 'utf8')).toContain('MY PRIVATE NOTES');
  await ask('DELETE /diary');

  // Nobody has read the question.
  const { id } = await takeIn(file);
  // Without keepsData the app keeps its id but gets the next generation, 1 after 0, and starts
  // without the notes.
  expect([id, await generation()]).toEqual(['diary', 1]);
  expect(existsSync(notes)).toBe(false);
  // The former data are set aside, not erased. The dot in the prefix leaves out the app's current
  // folder, which is just 'diary'.
  const folders = readdirSync(join(backend.dataDir, 'app-data')).filter(name => name.startsWith('diary.'));
  expect(readFileSync(join(backend.dataDir, 'app-data', folders[0]!, 'kv.json'), 'utf8')).toContain('NOTES');
  write('diary', 'kv.json', '{"notes":"new"}');
  const newer = await takeIn(await pack('diary', 'two'), { conflict: 'overwrite' });
  // The app is still installed here, so its data aren't those of a deleted one and stay in use.
  expect([newer.id, newer.preview.formerData]).toEqual(['diary', false]);
  expect(readFileSync(notes, 'utf8')).toContain('new');
});

test('a workflow stays one when the app that was made of it is renewed, and outlives that', async () => {
  const { id } = await addJob(backend, [{ title: 'Pay' }], { title: 'Payroll' });
  const { id: jobId } = await addJob(backend, [{ title: 'Write' }], { title: 'Letters' });
  // The app has the id of the workflow it is made of, so both are reached by the same id below.
  await read(`PUT /${id}/publish`, { title: 'Salaries' });
  await read(`POST /${id}/workflows`, { jobId });
  const file = await (await backend.request(`/api/apps/${id}/export`, { body: {} })).blob();
  expect((await takeIn(file, { conflict: 'overwrite' })).id).toBe(id);
  const { app } = await read(`GET /${id}`);
  expect(app).toMatchObject({ workflow: 'Payroll', workflows: [{ alias: 'default' }, { title: 'Letters' }] });
  const beside = await takeIn(file, { conflict: 'copy' });
  expect((await read(`GET /${beside.id}`)).app.title).toMatch(/^Salaries.+/);
  await read(`DELETE /${id}`);
  // Deleting the app took away the publication; the workflow still has its step until the job
  // itself is deleted.
  expect(await backend.json(`/api/jobs/${id}/steps`)).toMatchObject({ steps: [{ title: 'Pay' }] });
  await backend.request(`/api/jobs/${id}`, { method: 'DELETE' });
  expect((await takeIn(file)).preview.formerData).toBe(true);
});

test('of a workflow and the copy of its app, nothing has the same name', async () => {
  const { id } = await addJob(backend, [{ title: 'Greet' }], { title: 'Guest mail' });
  await read(`PUT /${id}/publish`, { title: 'Welcome letters' });
  const file = await (await backend.request(`/api/apps/${id}/export`, { body: {} })).blob();
  const copy = await takeIn(file, { conflict: 'copy' });
  const { app } = await read(`GET /${copy.id}`);
  // Title and workflow name differ from each other, and each gets the suffix of its own.
  expect(app).toMatchObject({ title: 'Welcome letters (Copy)', workflow: 'Guest mail (Copy)' });

  // On the map it is still called as it was there.
  const [nodeId] = await addNodes(backend, 'Desk');
  const mount = { nodeId, itemType: 'app', itemId: id };
  await mapCalls(backend)('POST /mounts', mount);
  await backend.request(`/api/jobs/${id}`, { method: 'DELETE' });
  const { businesses } = await mapCalls(backend)('GET ');
  // The mount points to the deleted original. It keeps that app's title, not the one of the copy.
  expect(businesses[0].pipelines[0].nodes[0].mounts).toMatchObject([{ alias: 'Welcome letters' }]);
});
