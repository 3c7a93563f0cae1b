/*
 * Drives the routes below `/api/crewai` for models, agents, crews, MCP servers and search sources,
 * and compares answers with live events and files on disk. All tests share one backend, started as
 * if the built-in agents were deleted, so that agent lists and numbers begin empty. State carries
 * over in file order: persona files that one test writes raise the agent numbers of the next. Test
 * keys begin with `secret-`, which lets one late test search all events and log output so far for
 * a leak.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import type { LiveEvents } from '../../../testing/liveEvents.ts';
import { startModelServer } from '../../../testing/modelServer.ts';
import { isBuiltInAgent } from '../../shared/rules/agentId.ts';

let backend: TestBackend;
let events: LiveEvents;
beforeAll(async () => {
  // The list of deleted agents has to lie in the data directory before the backend looks for it,
  // hence the hook and not a later write.
  backend = await startBackend({ prepare: startWithoutAgents });
  events = await backend.events();
});
afterAll(async () => {
  events.close();
  await backend[Symbol.asyncDispose]();
});

/** As if the user had deleted the built-in ones. */
function startWithoutAgents(dataDir: string): void {
  const builtIn = readdirSync(join(import.meta.dirname, '..', 'default-agents'));
  mkdirSync(join(dataDir, 'agents'), { recursive: true });
  writeFileSync(join(dataDir, 'agents', '.deleted-defaults'), builtIn.join('\n'));
}

/** The status and the answer of a call below `/api/crewai`. */
async function call(method: string, path: string, body?: unknown): Promise<{ status: number; answer: any }> {
  const response = await backend.request(`/api/crewai${path}`, { method, body });
  return { status: response.status, answer: await response.json() };
}
const file = (...path: string[]) => join(backend.dataDir, ...path);
const read = (...path: string[]) => readFileSync(file(...path), 'utf8');

test('every agent that the workbench brings along is known as one', () => {
  const files = readdirSync(join(import.meta.dirname, '..', 'default-agents')).filter(name =>
    name.endsWith('.md'),
  );
  // Compares names and not a count, so a failure tells which agent is unknown. `slice(0, -3)` cuts
  // off `.md`.
  expect(files.filter(name => !isBuiltInAgent(name.slice(0, -3)))).toEqual([]);
});

test('adds, changes, activates and removes models without showing a key', async () => {
  const models = [
    { id: 'a', name: 'A', provider: 'openai', model: 'x', apiKey: 'secret-a' },
    { id: 'b', name: 'B', provider: 'deepseek', model: 'y', apiKey: 'secret-b' },
  ];
  // What a page gets to see: every field as stored, with the key replaced.
  const masked = models.map(model => ({ ...model, apiKey: '***' }));
  const added = await call('POST', '/config', { llms: models, activeLlmId: 'a' });
  expect(added).toMatchObject({
    status: 200,
    answer: { success: true, config: { llms: masked, llm: masked[0] } },
  });

  // Renames a model in the masked list and sends that list back, as a page would. The file must
  // then hold the new name together with the real keys, not the asterisks.
  masked[1]!.name = 'Beta';
  const changed = await call('POST', '/config', { llms: masked, activeLlmId: 'b' });
  expect(changed.answer.config).toMatchObject({ llms: masked, activeLlmId: 'b', llm: masked[1] });
  expect(JSON.parse(read('config', 'models.json'))).toMatchObject({
    llms: [models[0], { ...models[1], name: 'Beta' }],
  });

  // The gateway would restart for nothing.
  const { mtimeMs } = statSync(file('config', 'models.json'));
  // The first call repeats what is stored and the second touches only the search settings, which
  // live in `runtime.json`. Neither may write `models.json`, which the unchanged modification time
  // proves.
  await call('POST', '/config', { llms: masked, activeLlmId: 'b' });
  await call('POST', '/config', { webSearch: { enabled: false } });
  expect(statSync(file('config', 'models.json')).mtimeMs).toBe(mtimeMs);

  const emptied = await call('POST', '/config', { llms: [], activeLlmId: null });
  expect(emptied.answer.config).toMatchObject({ llms: [], activeLlmId: null });
  // Removing the models must remove their keys from the disk too.
  expect(read('config', 'models.json')).not.toContain('secret-');
});

test('keeps agents in persona files', async () => {
  // The blank line inside the goal checks that line breaks are folded: front matter holds one line
  // per field, so `Find\n\nfaults` becomes `Find faults`.
  const agent = { name: 'Ada', role: 'Analyst', goal: 'Find\n\nfaults', llmApiKey: 'secret-agent' };
  const created = await call('POST', '/agents', agent);
  expect(created).toMatchObject({
    answer: { success: true, agent: { id: 'agent-001', maxIter: 25, llmApiKey: '***' } },
  });
  await events.next('agent_created', ({ id }) => id === 'agent-001');
  // Compares the whole file, so it also fixes the order of the fields and the default of each one
  // that the request left out.
  expect(read('agents', 'agent-001.md')).toBe(`---
id: agent-001
name: Ada
role: Analyst
goal: Find faults
tools: []
llm: ''
llmId: null
llmUrl: ''
llmApiKey: secret-agent
llmProvider: ''
department: ''
allowDelegation: true
maxIter: 25
memory: true
allowScriptExecution: allow_all
contextLength: null
---

# Backstory

(暂无背景设定)

# Experience

(暂无经验积累)
`);

  // Each field tests a rule: `id` can't be changed, a masked key keeps the stored one, and false
  // for `allowScriptExecution` is written as `disabled`. `experience` belongs to the text below
  // the front matter.
  const patch = {
    id: 'other',
    role: 'Auditor',
    llmApiKey: '***',
    allowScriptExecution: false,
    experience: 'Much',
  };
  const updated = await call('PATCH', '/agents/agent-001', patch);
  expect(updated.answer.agent).toMatchObject({ id: 'agent-001', role: 'Auditor', llmApiKey: '***' });
  expect(read('agents', 'agent-001.md')).toMatch(
    /llmApiKey: secret-agent\n[\s\S]*allowScriptExecution: disabled/,
  );
  expect((await call('GET', '/agents')).answer.agents).toEqual([
    expect.objectContaining({ id: 'agent-001', experience: 'Much', llmApiKey: '***', status: 'idle' }),
  ]);

  // The id may carry the `CrewAI:` prefix; the event names the agent without it in both fields.
  expect(await call('DELETE', '/agents/CrewAI:agent-001')).toMatchObject({ answer: { success: true } });
  await events.next('agent_deleted', ({ id, pureId }) => id === 'agent-001' && pureId === id);
  expect((await call('GET', '/agents')).answer.agents).toEqual([]);
  // What it has said and done is still shown under its name.
  const { former } = await backend.json('/api/agents');
  // The name outlives the persona file, and is served by the general agent list.
  expect(former).toEqual({ 'agent-001': updated.answer.agent.name });
});

test('numbers agents after the highest number in use', async () => {
  const persona = '---\nname: Ada\n---\n';
  // Written straight into the folder, as a user might do. The number counts even with a suffix
  // after it, so 101 leads to `agent-102`, while `agent-lib-maintainer` has none and must not
  // disturb the search.
  for (const id of ['agent-101-writer', 'agent-lib-maintainer'])
    writeFileSync(file('agents', `${id}.md`), persona);
  const created = await call('POST', '/agents', { name: 'B', role: 'R', goal: 'G' });
  expect(created.answer.agent.id).toBe('agent-102');
});

// Covers texts of spaces, which count as missing, and ids that lead out of the agents folder,
// which count as unknown. `..%2Fconfig%2Fapp` reaches the route as a single parameter, because the
// encoded slash doesn't split the path.
test.each([
  ['POST', '/agents', { name: 'A', role: ' ', goal: 'G' }, 422, { message: 'Field required: role' }],
  ['PATCH', '/agents/nobody', {}, 404, { message: 'Agent not found' }],
  ['PATCH', '/agents/..%2Fconfig%2Fapp', { name: 'A' }, 404, { message: 'Agent not found' }],
  ['POST', '/crews', { name: ' ', agentIds: ['a'] }, 400, { message: '项目组名称不能为空' }],
  ['POST', '/crews', { name: 'C', agentIds: [] }, 400, { message: '项目组必须至少选择一个成员' }],
  [
    'POST',
    '/crews',
    { name: 'C', agentIds: ['a'], process: 'hierarchical' },
    400,
    { message: '自由执行模式必须选择一个 Manager Agent' },
  ],
  ['PATCH', '/crews/none', {}, 404, { detail: 'Crew not found' }],
  [
    'DELETE',
    '/departments/Desk',
    {},
    410,
    { detail: 'Departments are replaced by Crews. Use POST /crews instead.' },
  ],
  ['POST', '/mcp/servers', {}, 422, { message: 'Field required: name' }],
  ['POST', '/mcp/servers', { name: 'M', args: 'x' }, 400, { message: '"args" must be a list of texts' }],
  ['PATCH', '/mcp/servers/none', {}, 404, { detail: 'MCP server not found' }],
])('refuses %s %s with %j', async (method, path, body, status, answer) => {
  // Two forms of failure exist: those with `detail` stand alone, the others come with `success:
  // false`. The comparison is exact, so a mix of both would fail.
  const expected = 'detail' in answer ? answer : { success: false, ...answer };
  expect(await call(method, path, body)).toEqual({ status, answer: expected });
});

test('deletes no file outside the agents folder', async () => {
  writeFileSync(file('notes.md'), 'keep');
  // With `.md` appended, this id would point at `notes.md` in the data directory. The second call
  // tries the backslash, which separates folders on Windows.
  await call('DELETE', '/agents/..%2Fnotes');
  await call('DELETE', '/agents/..%5Cnotes');
  expect(read('notes.md')).toBe('keep');
});

test('says when a persona file could not be deleted', async () => {
  // A folder in place of the persona file makes the deletion fail without any change of
  // permissions.
  mkdirSync(file('agents', 'stuck.md'));
  expect(await call('DELETE', '/agents/stuck')).toMatchObject({ status: 500, answer: { success: false } });
  // An event would make the pages drop an agent that is still there.
  expect(events.of('agent_deleted')).not.toContainEqual(expect.objectContaining({ id: 'stuck' }));
});

test('keeps crews, and the agents they need', async () => {
  const { answer } = await call('POST', '/agents', { name: 'Eve', role: 'Editor', goal: 'Edit' });
  const member: string = answer.agent.id;
  // `gone` names no existing agent and the crew's name has spaces around it; neither prevents the
  // creation.
  const crew = { name: ' Desk ', agentIds: [member, 'gone'], tasks: [{ id: 'task-01', agentId: member }] };
  const created = await call('POST', '/crews', crew);
  const { id } = created.answer.crew;
  expect(id).toMatch(/^crew-\d{8}-\d{6}-[0-9a-f]{6}$/);
  expect(await events.next('crew_updated')).toEqual({ action: 'created', crew: created.answer.crew });
  // The list adds `members`, resolved from the ids. The unknown `gone` is left out there, and the
  // name comes back trimmed.
  expect((await call('GET', '/crews')).answer.crews).toEqual([
    { ...created.answer.crew, name: 'Desk', members: [{ id: member, name: 'Eve', role: 'Editor' }] },
  ]);

  expect(await call('DELETE', `/agents/${member}`)).toEqual({
    status: 400,
    answer: {
      detail: "Agent belongs to crew 'Desk' and cannot be deleted. Remove from crew first.",
      code: 'AGENT_IN_CREW',
      name: 'Desk',
    },
  });
  // The patch has no manager and the crew has none either, so the rule for creating a crew holds
  // for changes too.
  expect(await call('PATCH', `/crews/${id}`, { process: 'hierarchical' })).toMatchObject({ status: 400 });
  const patch = { id: 'other', process: 'hierarchical', managerAgentId: member };
  // `id` after the spread expects the original one: the `other` in the patch must be ignored.
  expect((await call('PATCH', `/crews/${id}`, patch)).answer.crew).toMatchObject({ ...patch, id });

  // The crew has to go first; only then does the deletion refused above succeed.
  expect((await call('DELETE', `/crews/${id}`)).answer).toEqual({ success: true });
  expect((await call('DELETE', `/agents/${member}`)).answer).toEqual({ success: true });
});

test('keeps an agent that a job needs', async () => {
  const db = new Database(file('db', 'morlith.db'));
  // Binds `agent-200` in three ways: j2 names it as its own agent, j1 uses it in a step under the
  // prefixed id, and `copy` uses it in a step while serving as a workflow of `app`. The message
  // must therefore list Audit, Report and Desk, with the app's title in place of `Hidden`.
  db.exec(`INSERT INTO jobs (id, title, agent) VALUES ('j1', 'Report', 'x'), ('j2', 'Audit', 'agent-200'),
      ('app', 'Desk', NULL), ('copy', 'Hidden', NULL);
    INSERT INTO app_workflows (app_job_id, workflow_job_id, alias) VALUES ('app', 'copy', 'main');
    INSERT INTO job_steps (id, job_id, title, step_order, agent) VALUES ('s1', 'j1', 'Write', 1, 'CrewAI:agent-200'),
      ('s2', 'copy', 'Check', 1, 'agent-200')`);
  db.close();
  // There is no persona file for `agent-200`, so the bindings are checked before the file is
  // looked for.
  expect(await call('DELETE', '/agents/agent-200')).toMatchObject({
    status: 400,
    answer: {
      success: false,
      code: 'AGENT_BOUND_TO_JOB',
      message: expect.stringContaining('Audit、Report、Desk.'),
    },
  });
});

test('keeps an agent that carries out a Plandeck', async () => {
  mkdirSync(file('plandecks'), { recursive: true });
  const write = (name: string, text: string) => writeFileSync(file('plandecks', name), text);
  // The empty `createdAt` is there to be left out of the answer, while the missing `tags` must
  // appear as an empty list.
  write('PD-001.json', JSON.stringify({ id: 'PD-001', name: 'Publish', agent: 'agent-300', createdAt: '' }));
  write('PD-002.json', JSON.stringify({ id: 'PD-002', name: 'Other', agent: 'agent-301' }));
  // One unreadable card must not keep the others from being found, or the deletion below would go
  // through.
  write('PD-003.json', '{ broken');
  const { answer } = await call('GET', '/agents/CrewAI:agent-300/plandecks');
  expect(answer).toMatchObject({ agentId: 'CrewAI:agent-300', plandecks: [{ id: 'PD-001', tags: [] }] });
  expect(answer.plandecks[0]).not.toHaveProperty('createdAt');
  expect(await call('DELETE', '/agents/agent-300')).toMatchObject({
    status: 400,
    answer: { code: 'AGENT_BOUND_TO_PLANDECK', message: expect.stringContaining('Plandecks: Publish.') },
  });
});

test('keeps MCP servers', async () => {
  const first = await call('POST', '/mcp/servers', { name: 'Files', transport: 'STDIO', command: 'files' });
  // Lists every field, so it also fixes the defaults. The transport keeps the spelling it was
  // created with.
  expect(first.answer.server).toEqual({
    id: 'mcp-001',
    name: 'Files',
    transport: 'STDIO',
    url: '',
    command: 'files',
    args: [],
    cwd: '',
    env: {},
    headers: {},
    enabled: true,
    allowedAgents: [],
  });
  const env = { TOKEN: 'secret-token' };
  const updated = await call('PATCH', '/mcp/servers/mcp-001', { enabled: false, env });
  // A change writes the transport in lower case, although this patch doesn't mention it.
  expect(updated.answer.server).toMatchObject({ transport: 'stdio', enabled: false });
  expect(await call('PATCH', '/mcp/servers/mcp-001', { transport: 'WS' })).toEqual({
    status: 400,
    answer: { detail: "unsupported transport 'ws'" },
  });
  expect((await call('GET', '/mcp/servers')).answer.servers).toEqual([updated.answer.server]);
  expect((await call('DELETE', '/mcp/servers/mcp-001')).answer).toEqual({ success: true });
  const told = events.of('mcp_updated');
  // Three events for four writing calls: the refused transport sent none.
  expect(told.map(({ action }) => action)).toEqual(['created', 'updated', 'deleted']);
  // The event goes to every open page, so the values in `env` are masked there while their names
  // stay readable.
  expect(told[1]!.server).toEqual({ ...updated.answer.server, env: { TOKEN: '***' } });
});

test('keeps the keys of search sources', async () => {
  const sources = [
    { id: 's1', provider: 'tavily', apiKey: 'secret-search' },
    { id: 's2', provider: 'custom', authValue: 'secret-auth' },
  ];
  await call('POST', '/config', { webSearch: { enabled: true, sources } });
  const { webSearch } = (await call('GET', '/config')).answer;
  expect(webSearch.sources).toMatchObject([{ apiKey: '***' }, { authValue: '***' }]);

  // Reverses the known sources and puts a new one in front, so that no key sits at its old
  // position. Masks must be resolved by id: matched by position, s3 would receive the key of s1.
  const moved = [{ id: 's3', provider: 'brave', apiKey: '***' }, ...webSearch.sources.toReversed()];
  await call('POST', '/config', { webSearch: { sources: moved } });
  // `enabled` wasn't sent the second time and keeps its value. The new source had no key behind
  // its mask, so it gets an empty one.
  expect(JSON.parse(read('config', 'runtime.json')).webSearch).toEqual({
    enabled: true,
    sources: [{ id: 's3', provider: 'brave', apiKey: '' }, sources[1], sources[0]],
  });
  expect((await call('GET', '/search/templates')).answer.templates).toHaveLength(6);
});

test('never overwrites a damaged settings file', async () => {
  // Cut off in the middle, like a file whose writing was interrupted.
  const damaged = '{"crews": [{"name": "Desk"';
  writeFileSync(file('config', 'runtime.json'), damaged);
  // Reading copes with the damage by showing no crews. The following write is the dangerous step,
  // as it would replace the file for good.
  expect((await call('GET', '/crews')).answer.crews).toEqual([]);
  await call('POST', '/crews', { name: 'New', agentIds: ['a'] });
  // The name of the kept copy isn't known beforehand, so it is taken from the log, where the
  // backend has to mention it.
  const kept = /runtime\.json\.damaged-\S+/.exec(backend.output())![0];
  expect(read('config', kept)).toBe(damaged);
});

test('shows no key in any event or log line', () => {
  // Guards the next check: with no events recorded, the search for keys would succeed without
  // having looked at anything.
  expect(JSON.stringify(events.all)).toContain('agent-001');
  expect(JSON.stringify(events.all) + backend.output()).not.toContain('secret-');
});

test.each([
  ['', 'must begin with http://'],
  ['https://', 'begin with http:// instead of https://'],
])('tells what is wrong with an address that begins with "%s"', async (start, told) => {
  await using model = await startModelServer();
  const baseUrl = model.baseUrl.replace('http://', start);
  const entry = { id: 'mistyped', name: 'M', provider: 'openai', model: 'm', baseUrl };
  // Makes the entry the active one, since the test call below names no model and so falls back to
  // it.
  await call('POST', '/config', { llms: [entry], activeLlmId: entry.id });
  expect((await call('POST', '/test-llm', {})).answer).toMatchObject({
    success: false,
    error: expect.stringContaining(told),
  });
});

test('tests a model over the gateway without touching the model list', async () => {
  await using model = await startModelServer();
  const entry = {
    id: 'tested',
    name: 'T',
    provider: 'openai',
    model: 'm',
    baseUrl: model.baseUrl,
    apiKey: 'secret-tested',
  };
  await call('POST', '/config', { llms: [entry], activeLlmId: entry.id });
  // Taken after the entry is saved, so that any later difference must come from the test calls.
  const written = statSync(file('config', 'models.json')).mtimeMs;

  // Applies to one request only: the next call below gets the usual `Hello.` again.
  model.answer({ status: 401, body: { error: { message: 'wrong key' } } });
  const failed = await call('POST', '/test-llm', { id: 'tested' });
  expect(failed.answer).toMatchObject({ success: false, lastTestFailed: true });
  expect(failed.answer.error).toContain('wrong key');
  // The failure is shown with the model, but isn't kept in `models.json`, as the unchanged time
  // further down confirms.
  expect((await call('GET', '/config')).answer.llms).toMatchObject([{ id: 'tested', lastTestFailed: true }]);

  const passed = await call('POST', '/test-llm', {});
  expect(passed.answer).toEqual({ success: true, response: 'Hello.', lastTestFailed: false });
  expect(statSync(file('config', 'models.json')).mtimeMs).toBe(written);

  // The gateway needs the real key in its own file. Once the last model is removed that file has
  // to disappear, or the key would stay on disk.
  expect(read('litellm-proxy', 'config.yaml')).toContain('secret-tested');
  await call('POST', '/config', { llms: [], activeLlmId: null });
  expect(existsSync(file('litellm-proxy', 'config.yaml'))).toBe(false);
  expect((await call('POST', '/test-llm', {})).answer).toEqual({
    success: false,
    error: 'No model configured.',
  });
});
