/*
 * Drives the workbench through a browser to check what an open Mini App page does while its title,
 * programs, keys, permissions or runs change around it. Each test opens a workbench of its own,
 * creates an app through the calls from `appCalls`, opens it by its title and then acts on both
 * sides: in the page as a user, and over HTTP as somebody else. Steps are held together by waiting
 * for visible text, fields and buttons, so a wait often guards the step after it and can't be
 * moved freely. `APP`, `FORM` and `COMPOSED` are shared between tests, which spread them into new
 * objects and leave the originals unchanged.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { shownApp } from '../testing/appPages.ts';
import { appCalls, withApps } from '../testing/apps.ts';
import { openScreen, openWorkbench, type Workbench } from '../testing/browser.ts';
import { say, withModel } from '../testing/chat.ts';
import { addJob } from '../testing/jobs.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * The packages below file their entry under this same platform name, so a change here has to be
 * made there as well.
 */
const env = { VANTREL_APP_PLATFORM: 'darwin-arm64' };
/** Shows a field, and tells what it knows. */
const SERVER = `require('node:http').createServer((req, res) => {
  if (req.url === '/env') return res.end(JSON.stringify(process.env));
  res.setHeader('Content-Type', 'text/html');
  res.end('<input aria-label="Note">');
}).listen(process.env.PORT, '127.0.0.1')`;
/**
 * The entry `server.js` belongs to the file `runtime/server.js` in `runtimeFiles`: the entry
 * leaves out the leading folder. Renaming one means renaming the other.
 */
const web = {
  id: 'web',
  kind: 'service',
  profile: 'node',
  packages: { 'darwin-arm64': { entry: 'server.js' } },
};
/**
 * Later tests spread this and override single keys. A spread is shallow, so a test that adds to
 * `runtime` spreads `APP.runtime` too, or it would lose `primary` and `processes`.
 */
const APP = {
  title: 'Notes',
  // As an agent may write them.
  permissions: { knowledge: true, fs: [{ path: 'workspace', access: 'read-write' }], network: true },
  ui: { type: 'web', source: 'runtime', renderer: 'iframe', entry: '/' },
  runtime: { primary: 'web', processes: [web] },
  runtimeFiles: { 'runtime/server.js': SERVER },
};

/**
 * Takes nothing but the page out of the workbench, so a caller can hand in a second browser page
 * in its place. The name matches as a part of the button's name, and the click fails if several
 * buttons fit.
 */
async function openApp({ page }: Workbench, name: string): Promise<void> {
  await openScreen(page, 'Mini Apps');
  await page.getByRole('button', { name }).click();
}

/**
 * The label equals the one in `SERVER`, so the same lookup by `Note` finds the field in a served
 * page and in a composed one. It has no submit action; the test about cancelling adds one in a
 * copy.
 */
const FORM = { type: 'Form', id: 'form', props: { fields: [{ key: 'note', label: 'Note' }] } };
const COMPOSED = {
  title: 'Notes',
  ui: { type: 'composed' },
  uiSchema: { version: 1, layout: { type: 'rows', children: [FORM] } },
};

// Both kinds of page go through the same steps. The first value of a row serves the test's name
// alone, which is why the body ignores it.
test.each([
  ['is served by its program', APP],
  ['is composed', COMPOSED],
])('what is typed into a page that %s stays when others give the app another title', async (_how, app) => {
  // `await using` cleans up in reverse order: the workbench closes first, and the model server it
  // talks to goes after it.
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withApps(withModel(model, { env })));
  const { backend, page } = workbench;
  const { read } = appCalls(() => backend);
  const { id } = await read('POST ', app);
  await openApp(workbench, 'Notes');
  // A locator looks the field up anew at each use. Had the page been loaded again, this would find
  // the fresh, empty field, and the comparison with `Tea` would fail.
  const note = shownApp(page).getByLabel('Note');
  await note.fill('Tea');
  // Waits for the new title in the heading first, since the field proves nothing before the change
  // has reached this page. The title is put into both sides of the comparison so that a failure
  // says which of the three changes lost the text.
  const isCalled = async (title: string) => {
    await page.getByRole('heading', { name: title }).waitFor();
    // A page that loads anew would be asked for by now, or is on its way.
    await read(`POST /${id}/runtime/ensure`, { clientId: 'other' });
    expect([title, await note.inputValue()]).toEqual([title, 'Tea']);
  };

  // What the page keeps for itself is no change of its author's.
  await read(`POST /${id}/bridge/storage`, { op: 'set', key: 'a', value: 1 });
  // A second page in the same browser context plays the other person, while the first one stays
  // open with its typed text.
  const editor = await page.context().newPage();
  await editor.goto(backend.url);
  await openApp({ ...workbench, page: editor }, 'Notes');
  await editor.getByRole('button', { name: 'Compose' }).click();
  await editor.getByRole('button', { name: 'Back to basic info' }).click();
  await editor.getByLabel('App name').fill('Notes of the editor');
  await editor.getByLabel('App name').press('Enter');
  await editor.getByRole('button', { name: 'Save', exact: true }).click();
  await isCalled('Notes of the editor');
  await editor.close();
  // The inputs go back just as they were read, so the title is the one thing this call sets
  // differently.
  const { inputs } = await read(`GET /${id}/container`);
  await read(`PUT /${id}/publish`, { title: 'Notes of the board', inputs });
  await isCalled('Notes of the board');
  // The third way to rename is a tool call by the agent. The answers have to be laid out before
  // `say` asks for them: first the call, then the closing `Done.`.
  const change = { name: 'update_vnxapp', arguments: { app_id: id, title: 'Notes of the agent' } };
  model.answer([{ toolCall: change }], 'Done.');
  await say(backend, 'agent-001', 'Give the app another name.');
  await isCalled('Notes of the agent');
});

// The old label has to be seen before the program is changed; otherwise the page might be opened
// with the mended program straight away, and nothing would show that it came anew.
test('a page that an app serves comes anew when an agent has mended its program', async () => {
  await using workbench = await openWorkbench(withApps({ env }));
  const { backend, page } = workbench;
  const { read } = appCalls(() => backend);
  const { id } = await read('POST ', APP);
  await openApp(workbench, 'Notes');
  await shownApp(page).getByLabel('Note').waitFor();
  const { ui, runtime, permissions, runtimeFiles } = await read(`GET /${id}/container`);
  // The search includes the quotation marks, so it hits the label in the markup. `Notes` is not a
  // part of `Note`, so the later wait can't be met by the old page, while a lookup by `Note` would
  // fit both.
  const mended = { 'runtime/server.js': runtimeFiles['runtime/server.js'].replace('"Note"', '"Notes"') };
  // Interface, runtime and permissions return as they were read, which leaves the program's text
  // as the sole difference.
  await read(`PUT /${id}/container`, { ui, runtime, permissions, runtimeFiles: mended });
  await shownApp(page).getByLabel('Notes').waitFor();
});

test('the author types a key in the editor, and the programs alone get it', async () => {
  await using workbench = await openWorkbench(withApps({ env }));
  const { backend, page, problems } = workbench;
  const { read } = appCalls(() => backend);
  const { id } = await read('POST ', APP);
  // Asks the running program itself: its `/env` route prints its whole environment, and the
  // answer's body is parsed to pick out the one variable. While that is unset the result is
  // undefined, which a poll simply tries again.
  const keyOfProgram = async () => {
    const { body } = await read(`POST /${id}/bridge/runtime`, { path: '/env' });
    return JSON.parse(body).VNXAPP_EXTERNAL_EXTERNAL_1_CREDENTIAL;
  };
  await openApp(workbench, 'Notes');
  await page.getByRole('button', { name: 'Compose' }).click();
  const main = page.getByRole('main');
  await main.getByText('External APIs and local projects').click();
  await main.getByRole('button', { name: '+ API' }).click();
  await main.getByLabel('url', { exact: true }).fill('https://shop.example');
  const key = main.getByLabel('Key', { exact: true });
  await key.fill('first-key');
  await main.getByLabel('Authorize this app').check();
  // The emptied field and the new placeholder together show that the key has been stored and is no
  // longer held in the page. Waiting for both also keeps the next step from running ahead of the
  // save.
  const save = async () => {
    await main.getByRole('button', { name: 'Save', exact: true }).click();
    await expect.poll(() => key.inputValue()).toBe('');
    await main.getByPlaceholder('Stored. Type another one to replace it').waitFor();
  };
  await save();
  expect(await keyOfProgram()).toBe('first-key');
  await key.fill('second-key');
  await save();
  // A process keeps the environment it was started with, so the second key appears once a newly
  // started program answers. Hence the poll.
  await expect.poll(keyOfProgram).toBe('second-key');

  // Looks through the app's container, the app itself and the list of apps. Each answer is turned
  // into one string, so the key would be found however deeply it was nested.
  for (const path of [`/${id}/container`, `/${id}`, ''])
    expect(JSON.stringify(await read(`GET ${path}`))).not.toContain('second-key');
  await main.getByRole('button', { name: 'Close' }).click();
  await page.getByRole('button', { name: 'Back to Mini Apps' }).waitFor();
  // Closing the editor must not cost the program its key.
  expect(await keyOfProgram()).toBe('second-key');
  expect(problems).toEqual([]);
});

test('a page that waits for a folder leads to where it is allowed, and comes by itself', async () => {
  const browser = { viewport: { width: 760, height: 800 } };
  await using workbench = await openWorkbench({ ...withApps({ env }), browser });
  const { backend, page } = workbench;
  const { read } = appCalls(() => backend);
  const folder = join(backend.dataDir, 'workspace', 'Prices');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'list.txt'), 'Tent 42');
  // Reads the file at each request. Without the folder's variable the path would become
  // `undefined/list.txt`, and the uncaught error would end the program, so `Tent 42` proves that
  // the folder was bound and allowed.
  const server = `const { readFileSync } = require('node:fs');
    require('node:http').createServer((req, res) => {
      res.end(readFileSync(process.env.VNXAPP_EXTERNAL_BOARD + '/list.txt'));
    }).listen(process.env.PORT, '127.0.0.1')`;
  // `required` is what makes the page wait. The test about sums further down declares the same
  // resource without it, and there the program runs and reports that it isn't allowed yet.
  const board = { id: 'board', kind: 'project', path: '{{external.board}}', access: 'read', required: true };
  // The app asks for `board`, but is granted nothing and has no folder bound to it. Both gaps are
  // closed below, one after the other.
  const { id } = await read('POST ', {
    ...APP,
    title: 'Prices',
    permissions: { runtimeExternal: ['board'] },
    granted: { runtimeExternal: [] },
    runtime: { ...APP.runtime, external: [board] },
    runtimeFiles: { 'runtime/server.js': server },
  });
  await openApp(workbench, 'Prices');
  // First somebody has to say which folder is meant.
  await page.getByRole('alert').getByRole('button', { name: 'Compose' }).click();
  const main = page.getByRole('main');
  await main.getByLabel('Absolute local project path').fill(folder);
  await main.getByRole('button', { name: 'Save', exact: true }).click();
  // The click returns before the save is done, so the stored binding is polled until it names the
  // folder.
  await expect
    .poll(async () => (await read(`GET /${id}/container`)).runtimeBindings)
    .toEqual({ board: folder });
  await main.getByRole('button', { name: 'Close' }).click();

  // With the folder named, the alert leads on to the permissions instead of the editor. The dialog
  // has to show the very path that was typed, so the user sees what is being allowed.
  await page.getByRole('alert').getByRole('button', { name: 'App permissions' }).click();
  const dialog = page.getByRole('dialog', { name: 'App permissions' });
  await dialog.getByText(folder, { exact: true }).waitFor();
  await dialog.getByRole('checkbox', { name: 'Allow external resource board' }).check();
  await dialog.getByRole('button', { name: 'Done' }).click();
  // Nothing here reloads or reopens the page; the text has to arrive on its own.
  await shownApp(page).getByText('Tent 42').waitFor();
});

test('what a composed page has started can be stopped beside it, and in the chat by the name of the app', async () => {
  await using model = await startModelServer();
  // The long wait after the first words holds the answer open, so the run is still going when it
  // is cancelled.
  model.answerAlways([{ text: 'Looking for tents' }, { wait: 60_000 }]);
  await using workbench = await openWorkbench(withApps(withModel(model)));
  const { backend, page } = workbench;
  const { read } = appCalls(() => backend);
  const job = await addJob(backend, [{ title: 'Compare' }], { title: 'Source' });
  const form = { ...FORM, on: { onSubmit: { action: 'runWorkflow' } } };
  const uiSchema = { version: 1, layout: { type: 'rows', children: [form] } };
  await read('POST ', { ...COMPOSED, title: 'Tents', uiSchema, workflows: [{ jobId: job.id }] });
  await openApp(workbench, 'Tents');
  const submit = shownApp(page).getByRole('button', { name: 'Submit' });
  // Looked up in the workbench's main area and not within the app's frame, because the button
  // stands beside the page.
  const cancel = page.getByRole('main').getByRole('button', { name: 'Cancel run' });
  await submit.click();
  await cancel.click();
  // The first run's button must be gone before the second submit. Otherwise the next wait for it
  // could be met by the old one.
  await cancel.waitFor({ state: 'detached' });

  await submit.click();
  await cancel.waitFor();
  await openScreen(page, 'Chat');
  await page.locator('.msgs').getByRole('button', { name: 'Cancel' }).click();
  // The job is titled `Source` and the app `Tents`; the question has to use the app's name.
  await page.getByText('Stop the job “Tents”?').waitFor();
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await openScreen(page, 'Mini Apps');
  await cancel.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  const told = page.getByText('Mini App deleted');
  // `first()` lets the wait succeed even if several notices show up. They are counted after the
  // empty list has appeared, which gives a doubled notice time to turn up.
  await told.first().waitFor();
  await page.getByText('No Mini Apps yet').waitFor();
  expect(await told.count()).toBe(1);
});

test('what is typed in a page stays while its programs are changed, and reaches the new ones', async () => {
  await using workbench = await openWorkbench(withApps({ env }));
  const { backend, page } = workbench;
  const { ask, read, write } = appCalls(() => backend);
  // The rate is written into the program's text when it is built, while the number comes from the
  // request: with rate 3, `/21` gives `3 * '21'` and so `Total 63`. `/board` tells whether the
  // folder's variable is set.
  const server = (rate: number) => `require('node:http').createServer((req, res) => {
    const { VNXAPP_EXTERNAL_BOARD: board = '' } = process.env;
    res.end(req.url === '/board' ? (board ? 'allowed' : 'not allowed yet') : 'Total ' + ${rate} * req.url.slice(1));
  }).listen(process.env.PORT, '127.0.0.1')`;
  const folder = join(backend.dataDir, 'workspace', 'Board');
  mkdirSync(folder, { recursive: true });
  const board = { id: 'board', kind: 'project', path: '{{external.board}}', access: 'read' };
  // The folder is already bound here but not granted, so the program starts with `not allowed
  // yet`.
  const payload = {
    title: 'Sums',
    permissions: { runtimeExternal: ['board'] },
    granted: { runtimeExternal: [] },
    runtime: { ...APP.runtime, external: [board] },
    runtimeBindings: { board: folder },
  };
  // Created as a composed app first, since the page's file can be written only once the app has an
  // id. `save(2)` then switches to that file with the rate unchanged.
  const { id } = await read('POST ', {
    ...payload,
    ui: { type: 'composed' },
    runtimeFiles: { 'runtime/server.js': server(2) },
  });
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html' };
  // The page asks for `/board` once, while loading. A change from `not allowed yet` to `allowed`
  // therefore shows that the page was loaded anew.
  write(
    id,
    ui.entry,
    `<script src="/vnxapp-sdk.js"></script><input><button>Sum</button><output></output><p></p><script>
      const ask = async (path, place) => {
        document.querySelector(place).textContent = (await vnx.runtime.request(path)).body;
      };
      document.querySelector('button').onclick = () => ask('/' + document.querySelector('input').value, 'output');
      ask('/board', 'p');
    </script>`,
  );
  const save = (rate: number) =>
    ask(`PUT /${id}/container`, { ...payload, ui, runtimeFiles: { 'runtime/server.js': server(rate) } });
  expect(await save(2)).toMatchObject([200, {}]);
  await openApp(workbench, 'Sums');
  const app = shownApp(page);
  await app.getByText('not allowed yet').waitFor();

  // Nothing is typed yet: the page loads anew.
  await page.getByRole('button', { name: 'App permissions' }).click();
  const dialog = page.getByRole('dialog', { name: 'App permissions' });
  await dialog.getByRole('checkbox', { name: 'Allow external resource board' }).check();
  await dialog.getByRole('button', { name: 'Done' }).click();
  // Must match exactly, because `not allowed yet` contains the same word.
  await app.getByText('allowed', { exact: true }).waitFor();

  await app.getByRole('textbox').fill('21');
  // Now something is typed, so the page stays and a notice offers the reload. The untouched page
  // must still reach the new program: 21 gives 63 at rate 3, where the old rate of 2 would give
  // 42.
  await save(3);
  await page.getByText('what you have typed there is kept until then').waitFor();
  expect(await app.getByRole('textbox').inputValue()).toBe('21');
  await app.getByRole('button', { name: 'Sum' }).click();
  await app.getByText('Total 63').waitFor();
  await page.getByRole('button', { name: 'Reload' }).click();
  await expect.poll(() => app.getByRole('textbox').inputValue()).toBe('');
});

test('the page that one program serves leads to the others of its app', async () => {
  await using workbench = await openWorkbench(withApps({ env }));
  const { read } = appCalls(() => workbench.backend);
  // `html` is a JavaScript expression and not bare markup: it is pasted into `res.end(...)` and
  // evaluated inside the program. That is why the callers put quotation marks within the string,
  // and why one can join in an environment variable.
  const serve = (html: string) => `require('node:http').createServer((req, res) => {
    res.setHeader('Content-Type', 'text/html');
    res.end(${html});
  }).listen(process.env.PORT || process.env.VNXAPP_PORT_DOCS, '127.0.0.1')`;
  const program = (id: string, port: string) => ({
    ...{ id, kind: 'service', profile: 'node', port },
    packages: { 'darwin-arm64': { entry: `${id}.js` } },
  });
  await read('POST ', {
    ...APP,
    title: 'Shelves',
    runtime: { primary: 'web', processes: [program('web', 'http'), program('docs', 'docs')] },
    runtimeFiles: {
      'runtime/web.js': serve(`'<a href="' + process.env.VNXAPP_BASE_URL_DOCS + '">Manual</a>'`),
      'runtime/docs.js': serve(`'How it works'`),
    },
  });
  await openApp(workbench, 'Shelves');
  // The link is followed inside the app's frame, and the text awaited next is served by the `docs`
  // program alone.
  await shownApp(workbench.page).getByRole('link', { name: 'Manual' }).click();
  await shownApp(workbench.page).getByText('How it works').waitFor();
});
