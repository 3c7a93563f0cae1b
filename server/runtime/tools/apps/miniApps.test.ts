/*
 * Drives the mini app tools the way an agent does: each is called by its name with string
 * arguments, and the text it answers is what gets checked. The tests write source files into the
 * workspace of one agent, import them into apps and then look at answers, stored files or running
 * programs. Database, settings and workspace are shared by the tests, so each one creates its own
 * app, while files such as web/server.js are written anew before use. Tools with scripts disabled
 * stand beside the unrestricted ones, to show which changes are refused and which still pass.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { DATA_DIR } from '../../../config.ts';
import { setLocale } from '../../../i18n/index.ts';
import { initDb } from '../../../models/db.ts';
import { getJob, updateJob } from '../../../models/job.ts';
import { programs } from '../../../services/apps/index.ts';
import { extractZip } from '../../../shared/archives/index.ts';
import { writeAgentMd } from '../../../storage/personas/index.ts';
import { saveRuntime } from '../../../storage/settings/index.ts';

// Imports are evaluated before the other statements of a module, so a plain assignment would come
// after the runtime modules had loaded. The value has to be the same key that node() uses for its
// packages, as programs are looked up by platform.
vi.hoisted(() => {
  process.env.VANTREL_APP_PLATFORM = 'darwin-arm64';
});
// The locale decides the language of the reasons that services give, and several tests compare
// them in Chinese. The tables must exist before the first tool is called.
beforeAll(() => {
  setLocale('zh-CN');
  initDb();
});
// Programs run until they are stopped, and some tests end with theirs still running. The result is
// returned, so the runner waits if it is a promise.
afterAll(() => programs.shutdown());

/**
 * Relative sources in mappings_json are looked up here: the source "web" is the folder web of this
 * workspace.
 */
const workspace = join(DATA_DIR, 'workspace', 'a1');
/**
 * Takes a path relative to the workspace, makes missing folders and overwrites a file that is
 * there, which the tests use to mend a program.
 */
function write(path: string, text: string): void {
  mkdirSync(dirname(join(workspace, path)), { recursive: true });
  writeFileSync(join(workspace, path), text);
}
const { call } = agentTools();
/**
 * Tools answer text. A record starts with a brace and is parsed; a refusal is a sentence and comes
 * back as it is, so a failed expectation shows the reason instead of a JSON error.
 */
async function ask(name: string, args: object): Promise<any> {
  const text = await call(name, args);
  return text.startsWith('{') ? JSON.parse(text) : text;
}

/**
 * A form app can't be created without steps. The password test replaces the words "Add up" in this
 * string, so they have to stay in it.
 */
const STEPS = JSON.stringify([{ title: 'Sum', description: 'Add up', agentId: 'a1' }]);
/**
 * Declares one program. Its entry is relative to the root runtime/web, the destination to which
 * the tests import the folder web, so root and mapping have to agree.
 */
const node = (id: string, kind: string, entry: string, more: object = {}) => ({
  id,
  kind,
  profile: 'node',
  packages: { 'darwin-arm64': { root: 'runtime/web', entry } },
  ...more,
});
/**
 * Listens on the port it is given through the environment and answers each path alike, so a check
 * on /sum that looks for 42 passes as soon as this server is up.
 */
const SERVER = `require('node:http').createServer((req, res) => res.end('sum: 42')).listen(process.env.PORT, '127.0.0.1');`;

test('an agent builds an app, mends it, proves it and hands it on', async () => {
  const created = await ask('create_vnxapp', { user_input: 'Adds up', title: 'Sums', steps_json: STEPS });
  expect(created).toMatchObject({
    title: 'Sums',
    description: 'Adds up',
    workflows: [{ steps: [{ title: 'Sum' }] }],
  });
  // The order of the keys matters: long answers are cut at their end, so the sources come last and
  // are lost first.
  expect(Object.keys(created).slice(-2)).toEqual(['components', 'runtimeFiles']);
  const app = { app_id: created.id };

  // The first version fails on purpose while loading, so that the start, the logs and the repair
  // have something to show. The worker beside it only stays alive by its timer.
  write('web/server.js', "throw new Error('no such table')");
  write('web/worker.js', 'setInterval(() => {}, 1000)');
  const mappings_json = JSON.stringify([{ source: 'web', destination: 'runtime/web' }]);
  expect(await ask('import_vnxapp_files', { ...app, mappings_json })).toMatchObject({
    files: 2,
    mode: 'merge',
  });
  const runtime = {
    primary: 'web',
    processes: [node('web', 'service', 'server.js'), node('work', 'worker', 'worker.js')],
  };
  // Is run against the component web: the page /sum has to contain 42, which the broken server
  // can't deliver and the mended one does.
  const checks = [{ id: 'sum', kind: 'http', component: 'web', path: '/sum', expect: { includes: '42' } }];
  const declared = { runtime_json: JSON.stringify(runtime), verification_json: JSON.stringify({ checks }) };
  expect(await ask('update_vnxapp', { ...app, ...declared })).toMatchObject({
    title: 'Sums',
    runtime: { primary: 'web' },
  });

  // One failing program fails the whole start: web exits and carries the error detail, and the
  // worker, sound in itself, is reported as stopped.
  expect(await ask('start_vnxapp', app)).toMatchObject({
    status: 'error',
    components: [{ errorDetail: { componentId: 'web', code: 'PROCESS_EXIT' } }, { status: 'stopped' }],
  });
  // The output of a start that failed can still be read. One start was made so far, hence one
  // attempt.
  const logs = await ask('get_vnxapp_runtime_logs', {
    ...app,
    component_id: 'web',
    stream: 'stderr',
    include_attempts: true,
  });
  expect(JSON.stringify(logs.entries)).toContain('no such table');
  expect(logs.attempts).toHaveLength(1);

  write('web/server.js', SERVER);
  // An empty mode counts as none and so means merge. Merging still overwrites a file that the
  // source has, or else the old server would go on failing.
  await ask('import_vnxapp_files', { ...app, mappings_json, mode: '' });
  expect(await ask('verify_vnxapp', app)).toMatchObject({ ready: true });
  // Nothing has called start_vnxapp since the repair: verifying starts the programs itself and
  // leaves them running.
  const { runtime: now, verification } = await ask('get_vnxapp_runtime', app);
  expect([now.status, verification.ready]).toEqual(['running', true]);
  // The export is ready because the verification just before it passed, and the platforms come
  // from the packages that the programs declare.
  const exported = await ask('export_vnxapp', app);
  expect(exported).toMatchObject({
    ready: true,
    reason: null,
    platforms: ['darwin-arm64'],
    runtimeIncluded: true,
  });
  expect(existsSync(exported.filePath)).toBe(true);

  // What isn't sent stays; what is null goes, with what only the programs needed.
  const changed = await ask('update_vnxapp', {
    ...app,
    runtime_json: 'null',
    verification_json: 'null',
    tagline: 'Fast',
  });
  expect(changed).toMatchObject({ title: 'Sums', runtime: null, app: { tagline: 'Fast' } });
  // An app without programs is no error for this tool; it answers with a status of its own.
  expect(await ask('start_vnxapp', app)).toMatchObject({ status: 'not_applicable' });
});

test('the review of an app sends the work back, wherever it is planned to lead, and agents are known by their names', async () => {
  // The persona has the id ada and the name Ada. Steps may give either one, and the id is what is
  // stored.
  writeAgentMd({ id: 'ada', name: 'Ada', backstory: '', experience: '' });
  const planned = [
    { title: 'Write', agentId: 'Ada' },
    { title: 'Check', stepType: 'review', agentId: 'ada' },
    { title: 'Check again', stepType: 'review', transitions: { fail: 'Write' } },
    { title: 'Send' },
  ];
  // Targets are positions counted from 1, kept as JSON text. "Check" is step 2 and names no way:
  // pass leads to the next step, 3, and fail to step 1. "Check again" is step 3: its fail names
  // "Write", which becomes 1, and its missing pass becomes 4. Steps that aren't reviews have null.
  const ways = [null, '{"pass":"3","fail":"1"}', '{"pass":"4","fail":"1"}', null];
  const steps_json = JSON.stringify(planned);
  const created = await ask('create_vnxapp', { user_input: 'Letters', steps_json });
  const changed = await ask('update_vnxapp', { app_id: created.id, steps_json });
  // Creating and updating have to read the same steps alike, so both answers go through the same
  // expectations.
  for (const { workflows } of [created, changed]) {
    const { steps } = workflows[0];
    expect(steps.map((step: any) => step.transitions)).toEqual(ways);
    expect(steps.map((step: any) => step.agent)).toEqual(['ada', 'ada', null, null]);
  }
});

test('an agent reads the long files of an app by their names, and leaves them as they are', async () => {
  // The long source has 24 + 5000 = 5024 characters, above the 2000 up to which a file is quoted;
  // the short one has 24 and is quoted whole.
  const [long, short] = [`export default () => {};${' '.repeat(5000)}`, 'export default () => {};'];
  const components = { Long: 'components/long.js', Short: 'components/short.js' };
  const block = (name: string) => ({ type: `custom:${name}`, id: name });
  const page = { components, layout: { type: 'rows', children: [block('Long'), block('Short')] } };
  const created = await ask('create_vnxapp', {
    title: 'Long',
    ui_json: '{"type": "composed"}',
    ui_schema_json: JSON.stringify(page),
    components_json: JSON.stringify({ 'components/long.js': long, 'components/short.js': short }),
  });
  const named = { 'components/long.js': { characters: long.length } };
  expect(created.components).toEqual({ ...named, 'components/short.js': short });
  const app_id = created.id;
  // Sends back what was read, so the long file goes out as its size alone. The update has to put
  // the stored source in its place, while the short file really changes.
  const components_json = JSON.stringify({ ...created.components, 'components/short.js': `${short}//` });
  expect(await ask('update_vnxapp', { app_id, components_json })).toMatchObject({ components: named });
  // Asks through call, as a single file is answered as raw text and not as a record. That the
  // source comes back whole proves that the size didn't replace it.
  expect(await call('get_vnxapp', { app_id, file: 'components/long.js' })).toBe(long);
  expect(await call('get_vnxapp', { app_id, file: 'components/short.js' })).toBe(`${short}//`);
  expect(await call('get_vnxapp', { app_id, file: 'components/gone.js' })).toContain('components/gone.js');
});

test('a page that an agent writes has no button that does nothing', async () => {
  // Builds a page with one block that has one event, so that the cases below differ in nothing but
  // the type of the block and the name of the event.
  const page = (type: string, event: string) => ({
    ui_schema_json: JSON.stringify({
      components: { Own: 'components/own.js' },
      layout: { type: 'rows', children: [{ type, id: 'one', on: { [event]: { action: 'runWorkflow' } } }] },
    }),
    components_json: '{"components/own.js": "export default () => {}"}',
  });
  const fields = { title: 'Events', ui_json: '{"type": "composed"}' };
  // The answer names the exact place in the layout and, where the block has events at all, the
  // ones that exist: submit is refused for Form, with onSubmit as the hint.
  const refused = [
    ['Form', 'submit', 'layout.children[0].on.submit: Form 没有这个事件，只有 onSubmit'],
    ['MarkdownView', 'onSelect', 'layout.children[0].on.onSelect: MarkdownView 没有任何事件'],
  ] as const;
  for (const [type, event, why] of refused)
    expect(await call('create_vnxapp', { ...fields, ...page(type, event) })).toContain(why);
  // The events of an app's own component aren't known beforehand, so a custom block may use
  // whatever name it likes.
  const { id } = await ask('create_vnxapp', { ...fields, ...page('custom:Own', 'anything') });
  expect(await call('update_vnxapp', { app_id: id, ...page('Form', 'submit') })).toContain('onSubmit');
  expect(await ask('update_vnxapp', { app_id: id, ...page('Form', 'onSubmit') })).toMatchObject({ id });

  // The keys differ by a trailing space alone, and the answer names the key without it.
  const inputs_json = '[{"key": "a"}, {"key": "a "}]';
  expect(await call('update_vnxapp', { app_id: id, inputs_json })).toContain('“a”');

  // One that was stored before goes on as it is.
  const file = join(DATA_DIR, 'app-data', id, 'ui/app.json');
  // Goes to the disk directly, since the tools refuse this page, as shown above. An update that
  // sends no page mustn't fail over the stored one.
  writeFileSync(file, page('Form', 'submit').ui_schema_json);
  expect(await ask('update_vnxapp', { app_id: id, title: 'Older' })).toMatchObject({ title: 'Older' });
});

test('what has to be on a page goes along when the app shows another one', async () => {
  // Looks for an element on the page, which is possible as long as the app shows a remote site.
  const check = { id: 'list', kind: 'ui', selector: '#list', expect: { present: true } };
  const verification_json = JSON.stringify({ checks: [check] });
  const remote = { type: 'web', source: 'remote', entry: 'https://shop.example', renderer: 'webview' };
  const { id, verification } = await ask('create_vnxapp', {
    title: 'List',
    permissions_json: JSON.stringify({ network: true }),
    ui_json: JSON.stringify(remote),
    verification_json,
  });
  expect(verification).toEqual({ checks: [check] });
  const composed = await ask('update_vnxapp', { app_id: id, ui_json: '{"type":"composed"}' });
  // The check isn't lost when the app turns to a composed page: it moves from checks to page, and
  // checks is left empty.
  expect(composed.verification).toEqual({ checks: [], page: [check] });
});

test('programs that were bound to a folder can be removed', async () => {
  // The placeholder is filled from the runtime bindings under the same id, so external.board needs
  // a binding called board.
  const external = [{ id: 'board', kind: 'project', path: '{{external.board}}' }];
  const runtime = { primary: 'web', processes: [node('web', 'service', 'server.js')], external };
  const { id } = await ask('create_vnxapp', { title: 'Bound', steps_json: STEPS });
  write('web/server.js', SERVER);
  const mappings_json = JSON.stringify([{ source: 'web', destination: 'runtime/web' }]);
  await ask('import_vnxapp_files', { app_id: id, mappings_json });
  // Declaration and binding go in one update: the binding belongs to an id that the new runtime
  // declares.
  const bound = {
    runtime_json: JSON.stringify(runtime),
    runtime_bindings_json: JSON.stringify({ board: workspace }),
  };
  expect(await ask('update_vnxapp', { app_id: id, ...bound })).toMatchObject({
    runtimeBindings: { board: workspace },
  });
  // Removing the programs has to take the bindings along, as they would otherwise name an external
  // resource that no runtime declares.
  expect(await ask('update_vnxapp', { app_id: id, runtime_json: 'null' })).toMatchObject({
    runtime: null,
    runtimeBindings: {},
  });
});

test('failures are told in the words of the tools', async () => {
  const { id } = await ask('create_vnxapp', { title: 'Words', steps_json: STEPS });
  // Each case holds a tool, its arguments and a part of the answer. The beginning is the tool's
  // own English, while reasons from the services follow the locale. The JSON case stops at the
  // colon, since the words after it are the parser's. Opening by title fails too, but the answer
  // lists the known apps with their ids.
  const cases: [string, object, string][] = [
    ['create_vnxapp', { user_input: 'x' }, 'Failed to create Mini App: 至少选择一个工作流'],
    [
      'create_vnxapp',
      { title: 'x', steps_json: '[]' },
      'Failed to create Mini App: 所选工作流没有步骤，无法挂载',
    ],
    [
      'create_vnxapp',
      { title: 'x', steps_json: '[' },
      'Failed to create Mini App: steps_json must be valid JSON: ',
    ],
    ['update_vnxapp', { app_id: id, workflow_alias: 'x' }, 'Nothing to update: pass at least one field.'],
    [
      'update_vnxapp',
      { app_id: id, title: 'New', permissions_json: '{' },
      'Failed to update Mini App: permissions_json must',
    ],
    ['get_vnxapp', { app_id: 'gone' }, 'Failed to read Mini App: Mini App not found: gone'],
    ['open_vnxapp', { app_id: 'Words' }, `${id} (Words)`],
    ['import_vnxapp_files', { app_id: id, mappings_json: '[]' }, 'Failed to import Mini App files: '],
  ];
  for (const [name, args, text] of cases) expect(await call(name, args)).toContain(text);
  // One case sent a new title together with broken permissions. The old title shows that such an
  // update saves nothing at all.
  expect(await ask('get_vnxapp', { app_id: id })).toMatchObject({ title: 'Words' });
});

test('an agent exports no passwords, as nobody is asked about them', async () => {
  // Relies on the step text in STEPS: without a match, replace would change nothing and there
  // would be no password to hide.
  const steps_json = STEPS.replace('Add up', 'password: hunter2-of-the-shop');
  const { id } = await ask('create_vnxapp', { title: 'Passwords', steps_json });
  const { filePath } = await ask('export_vnxapp', { app_id: id });
  const folder = join(workspace, 'exported');
  await extractZip(filePath, folder);
  const [name] = readdirSync(join(folder, 'workflows'));
  // The label stays readable and the value alone gives way to a numbered placeholder, so whoever
  // imports the app sees what to fill in.
  expect(readFileSync(join(folder, 'workflows', name!), 'utf8')).toContain('password: {{SECRET_1}}');
});

test('who may run no scripts brings no programs', async () => {
  const { id } = await ask('create_vnxapp', { title: 'Safe', steps_json: STEPS });
  const careful = agentTools({ allowScriptExecution: 'disabled' });
  write('page/index.html', '<p>Hello</p>');
  // Same app and same source each time: the destination alone decides between refusal and success.
  const from = (destination: string) => ({
    app_id: id,
    mappings_json: JSON.stringify([{ source: 'page', destination }]),
  });
  const runtime_json = JSON.stringify({ processes: [node('web', 'service', 'server.js')] });
  // A place among the app's programs, reached with the general file tool, to show that the import
  // tool isn't the only one that keeps the rule.
  const program = join(DATA_DIR, 'app-data', id, 'runtime', 'a.js');
  expect(await careful.call('import_vnxapp_files', from('runtime/web'))).toContain('may not run scripts');
  expect(await careful.call('update_vnxapp', { app_id: id, runtime_json })).toContain('may not run scripts');
  expect(await careful.call('write_file', { file_path: program, content: '1' })).toContain(
    'may not run scripts',
  );
  // The refusal has to come before the write, so not even an empty file may be left.
  expect(existsSync(program)).toBe(false);
  // Files for the page are no programs, so this destination stays open to the same agent.
  expect(await careful.call('import_vnxapp_files', from('ui-vendor/site'))).toContain('"files": 1');
  expect(readFileSync(join(DATA_DIR, 'app-data', id, 'ui-vendor/site/index.html'), 'utf8')).toContain(
    'Hello',
  );
});

test('an agent asks for an app to write only where it may write itself', async () => {
  const careful = agentTools({ allowScriptExecution: 'disabled' });
  const asking = (path: string) => JSON.stringify({ fs: [{ path, access: 'read-write' }] });
  const { id } = await ask('create_vnxapp', { title: 'Notes', steps_json: STEPS });
  write('tools/package.json', '{}');
  const tools = join(workspace, 'tools');
  // This server is started by a command inside the tools folder, so whoever can write there
  // decides what runs.
  const server = { id: 'm1', name: 'Tools', transport: 'stdio', command: 'npm', args: ['start'], cwd: tools };
  saveRuntime({ mcpServers: [server] });
  // Files in the home folder that shells or the desktop run by themselves. The third path only
  // shows its target once it is resolved: Notes/.. leads back to the home folder, and so to
  // .profile.
  const places = ['~/.bashrc', '~/.config/autostart', `${homedir()}/Notes/../.profile`, '/etc'];
  // The last place doesn't exist yet; lying inside the server's folder is enough for a refusal.
  // /etc is refused for another reason, being a system path.
  for (const path of [...places, join(tools, 'not-there-yet')]) {
    const permissions_json = asking(path);
    const refusal = path === '/etc' ? 'system path' : 'you may not run scripts';
    const made = await careful.call('create_vnxapp', { title: 'X', steps_json: STEPS, permissions_json });
    expect(made).toContain(refusal);
    expect(await careful.call('update_vnxapp', { app_id: id, permissions_json })).toContain(refusal);
  }
  // None of the refused updates has left a request behind in the stored app.
  expect(getJob(id)!.appMeta!.permissions?.fs).toBeUndefined();
  expect(await careful.call('update_vnxapp', { app_id: id, permissions_json: asking('./data') })).toContain(
    '"workspace"',
  );
  // Settings are shared with the tests that follow, so the server is taken out again.
  saveRuntime({ mcpServers: [] });

  // What it has been allowed before stays, also when it is sent again.
  const permissions_json = asking('~/.notes');
  // The unrestricted agent asks first, so the place is already in the app when the restricted one
  // sends it again.
  await ask('update_vnxapp', { app_id: id, permissions_json });
  const renamed = await careful.call('update_vnxapp', { app_id: id, title: 'Ours', permissions_json });
  expect(JSON.parse(renamed)).toMatchObject({
    title: 'Ours',
    granted: { fs: [{ path: '~/.notes', access: 'read-write' }] },
  });
});

test('who may run no scripts gives the programs of an app no other place', async () => {
  write('board/server.js', SERVER);
  const project = { id: 'board', kind: 'project', path: '{{input.PLACE}}' };
  const server = node('web', 'service', 'server.js');
  // Takes the program from the external project instead of the app's own runtime folder. The cast
  // is needed as node() types its packages with a root.
  server.packages['darwin-arm64'] = { external: 'board', entry: 'server.js' } as never;
  const { id } = await ask('create_vnxapp', {
    title: 'Board',
    steps_json: STEPS,
    inputs_json: JSON.stringify([{ key: 'PLACE', default: join(workspace, 'board') }]),
    permissions_json: JSON.stringify({ runtimeExternal: ['board'] }),
    runtime_json: JSON.stringify({ primary: 'web', processes: [server], external: [project] }),
  });
  const appMeta = getJob(id)!.appMeta!;
  // Writes the grant straight into the record, as asking for runtimeExternal in permissions_json
  // is a request and the test needs it allowed.
  updateJob(id, {
    appMeta: { ...appMeta, granted: { ...appMeta.granted, runtimeExternal: ['board'] } } as never,
  });
  const careful = agentTools({ allowScriptExecution: 'disabled' });
  const own = join(workspace, 'own');
  // Three ways to change what the program runs without sending runtime_json: bind the project
  // elsewhere, change the input that its path is made of, or overwrite the server file in the
  // project.
  const tries = [
    ['update_vnxapp', { app_id: id, runtime_bindings_json: JSON.stringify({ board: own }) }],
    ['update_vnxapp', { app_id: id, inputs_json: JSON.stringify([{ key: 'PLACE', default: own }]) }],
    ['write_file', { file_path: join(workspace, 'board/server.js'), content: '' }],
  ] as const;
  for (const [name, args] of tries) expect(await careful.call(name, args)).toContain('may not run scripts');
  expect(await careful.call('update_vnxapp', { app_id: id, title: 'Ours' })).toContain('"title": "Ours"');
  // Starting is not refused: the restricted agent may run what is already set up. The answer of
  // the server also shows that its file was not emptied by the last try.
  const { baseUrl } = JSON.parse(await careful.call('start_vnxapp', { app_id: id }));
  expect(await (await fetch(baseUrl)).text()).toBe('sum: 42');
});
