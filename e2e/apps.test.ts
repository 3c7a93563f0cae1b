/*
 * Plays the user of Mini Apps in a browser, against a workbench opened anew for each test. State
 * is set up over HTTP through appCalls, addJob or mapCalls and then used through the page; some
 * steps change it behind the page's back to see the page follow. Of the two calls from appCalls,
 * ask gives status and body as a pair, read the body alone. Where a model is needed its server
 * starts first, because await using disposes in reverse order and the workbench has to go before
 * the server it talks to.
 */
import { expect, test } from 'vitest';
import { shownApp } from '../testing/appPages.ts';
import { appCalls, withApps } from '../testing/apps.ts';
import { startBackend } from '../testing/backend.ts';
import { openScreen, openWorkbench, type Workbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, finish, markerIn } from '../testing/jobs.ts';
import { addNodes, addTable, mapCalls } from '../testing/map.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * A name given as a string matches any part of the accessible name, whatever its case, and the
 * click fails if two buttons match. Titles within a test must therefore not contain one another.
 */
const openApp = ({ page }: Workbench, name: string) => page.getByRole('button', { name }).click();
const goBack = ({ page }: Workbench) => page.getByRole('button', { name: 'Back to Mini Apps' }).click();

test('a published job runs from its form, and its results can be read', async () => {
  await using model = await startModelServer();
  // Holds back the answer to the second run for as long as the test likes, so that there is still
  // something to cancel.
  const slow = Promise.withResolvers<void>();
  // The price has a comma to see that the cell keeps it as written. The picture's address has an
  // upper-case ending and a query, and still has to be taken for a picture.
  const table = '| Tent | Price |\n|--|--|\n| Ridge | 1,399 |\n\nhttps://shop.example/Ridge.PNG?w=1';
  // The first request gets the table in place of the text "Result 1"; what else finish writes
  // stays, so the step still counts as done. Later requests fall to answerAlways below and wait
  // for slow.
  model.answer(request => String(finish(request)).replace('Result 1', table));
  model.answerAlways(request => [{ until: slow.promise }, { text: String(finish(request)) }]);
  await using workbench = await openWorkbench(withApps(withModel(model)));
  const { backend, page, problems } = workbench;
  // Has to stand before the run, since the address leads to no real shop. The image is an SVG in
  // spite of its name, which works because the browser goes by the content type.
  await page.route('https://shop.example/*', route =>
    route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' }),
  );
  await openScreen(page, 'Mini Apps');
  await page.getByText('No Mini Apps yet').waitFor();

  const { ask } = appCalls(() => backend);
  const job = await addJob(backend, [{ title: 'Compare' }], { title: 'Prices' });
  const inputs = [
    { key: 'kind', label: 'Kind', type: 'select', required: true, options: ['Tents', 'Bags'] },
    { key: 'shops', label: 'Shops', type: 'textarea', required: true },
    { key: 'max', label: 'Limit', type: 'text', default: '1600' },
  ];
  // The app is published under the id of its job. Only max has a default, so the test can leave
  // that field alone, while the two required ones keep the run button disabled until they are
  // filled.
  await ask(`PUT /${job.id}/publish`, { buttonText: 'Write report', inputs });

  await openApp(workbench, 'Prices');
  const run = page.getByRole('button', { name: 'Write report' });
  await page.getByLabel('Kind').selectOption('Tents');
  // Blanks alone don't count as a value: the kind is chosen by now, so it is this field that keeps
  // the button disabled.
  await page.getByLabel('Shops').fill('  ');
  expect(await run.isDisabled()).toBe(true);
  await page.getByLabel('Shops').fill('Northlight');
  // Leaving the app and coming back must not cost what was typed, even though nothing has been run
  // or saved yet.
  await goBack(workbench);
  await openApp(workbench, 'Prices');
  expect(await page.getByLabel('Shops').inputValue()).toBe('Northlight');

  await run.click();
  await page.getByText('Run completed').waitFor();
  await page.getByRole('cell', { name: '1,399' }).waitFor();
  // Pictures from another host are loaded only after the user agrees, so the image is looked for
  // after this click and not before.
  await page.getByRole('button', { name: 'Load pictures from shop.example' }).click();
  await page.getByRole('img', { name: 'Ridge.PNG' }).waitFor();

  // The same inputs again, but now the model waits for slow, which keeps the run open until it is
  // cancelled.
  await run.click();
  await page.getByRole('button', { name: 'Cancel run' }).click();
  await page.getByText('Run cancelled').waitFor();
  const history = page.locator('.runs .item');
  // The newest run comes first, so the cancelled one stands above the completed one. Polled,
  // because the list may follow the message with a delay.
  await expect
    .poll(() => history.allInnerTexts())
    .toEqual([
      expect.stringMatching(/^Kind: Tents\s+Cancelled/),
      expect.stringMatching(/^Kind: Tents\s+Completed/),
    ]);
  // The last entry is the older run. Its table must come back although a later run has ended
  // without one.
  await history.last().getByRole('button').click();
  await page.getByRole('cell', { name: '1,399' }).waitFor();
  expect(problems).toEqual([]);
  // Lets the held answer end before the model server is disposed at the end of the block.
  slow.resolve();
});

test('the notice of a run leads to the app, whose workflow no other screen shows', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => finish(request));
  await using workbench = await openWorkbench(withApps(withModel(model)));
  const { backend, page } = workbench;
  const { read } = appCalls(() => backend);
  const job = await addJob(backend, [{ title: 'Gather' }]);
  // Here the app is made by itself and refers to the job, instead of the job being published under
  // its own id. The notice must therefore find the app by way of its workflow.
  const { id } = await read('POST ', { title: 'Prices', workflows: [{ jobId: job.id }] });
  await read(`POST /${id}/run`, {});
  // The pattern is bound to the start only, so the name may go on after these words.
  const notices = page.getByRole('button', { name: /^System Notifications/ });
  await notices.first().click();
  await page.getByRole('button', { name: 'Click here to view job execution' }).click();
  await page.getByRole('heading', { name: 'Prices' }).waitFor();
  await page.getByText('Run completed').waitFor();
});

/** Tells what became of each wish, and counts how often it was loaded. */
const PAGE = `export default async (body, props, { vnx }) => {
  const loads = ((await vnx.storage.get('loads')) ?? 0) + 1;
  await vnx.storage.set('loads', loads);
  const add = (name, work) => {
    const button = document.createElement('button');
    button.textContent = name;
    button.onclick = async () => {
      const answer = await work().catch(({ code, message }) => code + ': ' + message);
      button.textContent = name + ' ' + JSON.stringify(answer);
    };
    body.append(button);
  };
  add('Loads', async () => loads);
  add('Chat', () => vnx.chat('agent-001', 'Hello'));
  add('Run', async () => Boolean((await vnx.runWorkflow({ topic: 'tea' })).runId));
  add('Knowledge', () => vnx.requestPermission({ knowledge: true }));
  add('Network', () => vnx.requestPermission({ network: true }));
  add('Picture', () => vnx.clipboard.readImage());
  add('Save', () => vnx.fs.writeFile('note.txt', new Blob(['Note'])));
  body.append(document.createElement('input'));
};`;
/**
 * Three names have to agree: the layout uses custom:Desk, uiSchema.components leads Desk to a
 * path, and the outer components hold the source under that path. The permissions decide how the
 * page's wishes end: knowledge is declared and may be asked for, network is not and gets refused
 * without a question.
 */
const UI = {
  ui: { type: 'composed' },
  uiSchema: {
    version: 1,
    layout: { type: 'rows', children: [{ type: 'custom:Desk', id: 'desk', props: {} }] },
    components: { Desk: 'components/desk.js' },
  },
  components: { 'components/desk.js': PAGE },
  permissions: { knowledge: true, clipboardImageRead: true },
};

test('a page works with agents and workflows, and does what the user allows', async () => {
  await using model = await startModelServer();
  // Only requests from a workflow step carry a marker. Those get a proper end of step, and the
  // chat with the agent gets plain text.
  model.answerAlways(request => (markerIn(request) ? finish(request) : 'Hi there.'));
  await using workbench = await openWorkbench(withApps(withModel(model)));
  const { backend, page, problems } = workbench;
  const { read } = appCalls(() => backend);
  const job = await addJob(backend, [{ title: 'Gather' }]);
  const { id } = await read('POST ', { title: 'Desk', ...UI, workflows: [{ jobId: job.id }] });
  await openScreen(page, 'Mini Apps');
  await openApp(workbench, 'Desk');
  const frame = shownApp(page);
  // The page writes each answer into the button that was clicked, so "Chat" turns into the name
  // Chat "Hi there." and waiting for that name is waiting for the answer. As names match in part,
  // the button is found again by "Chat" later on. An empty answer means not to wait, for wishes
  // that first raise a question.
  const wish = async (name: string, answer: string) => {
    await frame.getByRole('button', { name }).click();
    if (answer) await frame.getByRole('button', { name: `${name} ${answer}` }).waitFor();
  };

  await wish('Chat', '"Hi there."');
  // It follows the workbench from light to dark.
  const scheme = () => frame.locator('html').evaluate((html: any) => html.style.colorScheme);
  expect(await scheme()).toBe('light');
  // The theme is changed past the open page. The focus event then plays the return of the user to
  // the window, and the poll gives the change time to reach the frame.
  await backend.json('/api/config', { method: 'PATCH', body: { theme: 'dark' } });
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await expect.poll(scheme).toBe('dark');
  await wish('Run', 'true');
  await wish('Save', 'true');
  // What it may not even ask for is refused at once.
  await wish('Network', '{"granted":false}');
  // Declaring clipboardImageRead isn't enough here: the call is rejected, and the page turns the
  // error into code and message. The closing quote is left out because the message goes on after
  // the code.
  await wish('Picture', '"UNSUPPORTED: ');
  await wish('Knowledge', '');
  const question = page.getByRole('alertdialog', { name: 'App requests permissions' });
  // Escape counts as a refusal, and the page gets a regular answer instead of waiting for ever.
  await question.press('Escape');
  await frame.getByRole('button', { name: 'Knowledge {"granted":false}' }).waitFor();
  await wish('Knowledge', '');
  // It takes the keyboard as it comes.
  await question.waitFor();
  // It holds up its app alone.
  await openScreen(page, 'Chat');
  // The question was left unanswered on the way to the chat and back. It must still be there,
  // since the next steps answer it.
  await openScreen(page, 'Mini Apps');
  // A second click of the same double-click would land on it.
  const allow = question.getByRole('button', { name: 'Allow' });
  // The click on the heading plays the first half of a double-click. dispatchEvent then fires at
  // the button at once, without the checks and the pointer of a real click, and must have no
  // effect; the real click further down is accepted.
  await question.getByRole('heading').click();
  await allow.dispatchEvent('click');
  expect(await question.isVisible()).toBe(true);
  await allow.click();
  await frame.getByRole('button', { name: 'Knowledge {"granted":true}' }).waitFor();
  // The page knows of the grant already; this shows that the backend has stored it with the app
  // too.
  expect((await read(`GET /${id}`)).app.granted.knowledge).toBe(true);

  // Only its author has it loaded anew.
  await frame.getByRole('textbox').fill('A draft');
  await goBack(workbench);
  // The draft exists only in the document inside the frame. It can survive only if the frame is
  // kept alive while the list is shown.
  await openApp(workbench, 'Desk');
  expect(await frame.getByRole('textbox').inputValue()).toBe('A draft');
  // The change has to name the revision it builds on, so this is read right before it.
  const { authoringRevision } = await read(`GET /${id}/container`);
  const uiSchema = { ...UI.uiSchema, title: 'Another page' };
  const changed = { ...UI, uiSchema, title: 'New desk', expectedRevision: authoringRevision };
  await read(`PUT /${id}/container`, changed);
  await page.getByRole('heading', { name: 'New desk' }).waitFor();
  // The page counts its loads in its storage: 1 at first, 2 after the change. Had the return to
  // the app loaded it as well, this would be 3; had the change emptied the storage, 1.
  await wish('Loads', '2');
  expect(problems).toEqual([]);
});

test('agents open apps, but none in the place of one that the user works in', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { backend, page } = workbench;
  const { ask, read } = appCalls(() => backend);
  const make = async (title: string, payload: object): Promise<string> =>
    (await read('POST ', { title, ...payload })).id;
  const [desk, other] = [await make('Desk', UI), await make('Other', UI)];
  // The base for two apps that cannot be shown. Shop takes it as it is, and Lost overrides it with
  // a bundled file that is never written.
  const site = { type: 'web', source: 'remote', renderer: 'webview', entry: 'https://shop.example/' };
  const shop = await make('Shop', { ui: site, permissions: { network: true } });
  const lost = await make('Lost', {
    ui: { ...site, source: 'bundled', renderer: 'iframe', entry: 'ui-vendor/a.html' },
  });
  // Uses ask and not read, because the refusals are compared together with their status.
  const opened = (id: string) => ask(`POST /${id}/open`);
  const failure = (message: string) => [500, { error: { code: 'UPSTREAM_ERROR', message } }];

  // The order matters. Desk is opened but not touched, the two failures in between leave the way
  // free, and Other may then take the place of Desk.
  expect(await opened(desk)).toMatchObject([200, { result: { opened: true } }]);
  expect(await opened(lost)).toEqual(failure('Failed to load the app UI'));
  expect(await opened(shop)).toEqual(failure('The page of this app opens in the desktop application only.'));
  expect(await opened(other)).toMatchObject([200, { result: { opened: true } }]);

  // The user finds there what the agent has opened.
  await openScreen(page, 'Mini Apps');
  // A click into the field is what makes this app one the user works in. Without it the next
  // attempt to open Desk would go through, as the one for Other did.
  await shownApp(page).getByRole('textbox').click();
  // The app stays protected while the user is on another screen: the refusal still names Other.
  await openScreen(page, 'Chat');
  expect(await opened(desk)).toEqual([
    500,
    {
      error: { code: 'UPSTREAM_ERROR', message: expect.stringContaining('working in the Mini App "Other"') },
    },
  ]);

  await openScreen(page, 'Mini Apps');
  // Deleting the open app leads back to the list, where Desk can be seen, and its frame must go
  // too.
  await ask(`DELETE /${other}`);
  await page.getByRole('button', { name: 'Desk' }).waitFor();
  expect(await page.locator('iframe').count()).toBe(0);
});

test('a workflow is published, and then run from the chat, at a node of the map and for rows there', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => finish(request));
  await using workbench = await openWorkbench(withApps(withModel(model)));
  const { backend, page, problems } = workbench;
  const call = mapCalls(backend);
  const [nodeId = ''] = await addNodes(backend, 'Rating');
  // ids leads from a column's name to its id, and rows are written by column id. The row "Up" is
  // what the batch run reads at the end.
  const { id: tableId, ids } = await addTable(backend, nodeId, 'Films', [{ name: 'Film' }]);
  await call(`POST /tables/${tableId}/rows`, { values: { [ids.Film!]: 'Up' } });
  await addJob(backend, [{ title: 'Rate' }], { title: 'Rate it' });
  // Exact, because "Run" is also a part of "Run batch", and "Publish" of "Publish as Mini App".
  const button = (name: string) => page.getByRole('button', { name, exact: true });

  await openScreen(page, 'Workflows');
  await page.getByRole('button', { name: 'Rate it' }).first().click();
  await button('Publish as Mini App').click();
  await button('+ Add').click();
  await page.getByLabel('Display name').fill('Film');
  await page.getByLabel('Required').check();
  const publish = page.getByRole('dialog').getByRole('button', { name: 'Publish', exact: true });
  // The input has a display name but no key, so publishing is refused. The refusal puts the
  // keyboard into the missing field, which is why the key can be typed next without a click.
  await publish.click();
  await page.getByText('Each input needs a key').waitFor();
  await page.keyboard.type('film');
  await publish.click();
  await button('Published as Mini App. Click to edit or unpublish').waitFor();

  await openScreen(page, 'Chat');
  const composer = page.getByPlaceholder(/^Type a message/);
  await composer.fill('/app');
  await composer.press('Enter');
  await page.getByRole('option', { name: 'Rate it' }).click();
  const form = page.getByRole('dialog', { name: 'Run Mini App "Rate it"' });
  await form.getByLabel('Film').fill('Brazil');
  // Enter in a field sends the form; no button is pressed here.
  await form.getByLabel('Film').press('Enter');
  await page.getByText('Mini App "Rate it" started').waitFor();

  await openScreen(page, 'Business Twin');
  await page.getByRole('button', { name: 'Business of Rating' }).first().click();
  await page.locator('.layers').getByRole('button', { name: 'Rating' }).first().press('Enter');
  await page.locator('.node-panel').getByRole('button', { name: 'Add' }).first().click();
  await page.getByRole('option', { name: 'Rate it Mini App' }).click();
  const run = page.locator('.node-panel').getByRole('button', { name: 'Run', exact: true });
  await run.click();
  const atNode = page.getByRole('dialog', { name: 'Run "Rate it"' });
  await atNode.getByLabel('Film').fill('Alien');
  await atNode.getByRole('button', { name: 'Run', exact: true }).click();
  await page.getByText('"Rate it" has started').waitFor();
  // Gives one line for each run, newest first, from the only app there is. The colon between label
  // and value is the full-width one.
  const summaries = async () => {
    const { apps } = await backend.json('/api/apps');
    const { runs } = await backend.json(`/api/apps/${apps[0].id}/runs`);
    return runs.map((run: any) => `${run.status} ${run.inputSummary}`);
  };
  // The run from the chat gave Brazil and the later one at the node gave Alien, so Alien stands
  // first. Both must have ended before the batch starts, as the check after it looks at the first
  // line alone.
  await expect.poll(summaries).toEqual(['completed Film：Alien', 'completed Film：Brazil']);

  await page.locator('.layers').getByRole('button', { name: 'Films' }).first().click();
  await page.getByRole('checkbox', { name: 'Select' }).last().check();
  await button('Run batch').click();
  // The pattern takes either title because the locator is looked up anew at each use, before and
  // after the app is chosen.
  const batch = page.getByRole('dialog', { name: /Run for each|Rate it/ });
  await batch.getByRole('button', { name: 'Rate it' }).click();
  // What the app asks for stands in the field of the same name.
  expect(await batch.getByLabel('Film').first().inputValue()).toBe(ids.Film);
  await batch.getByRole('button', { name: 'Save mapping and start' }).click();
  // "Up" was typed into no form, so it can only have come from the row, by way of the mapping.
  await expect.poll(async () => (await summaries())[0]).toBe('completed Film：Up');

  await openScreen(page, 'Mini Apps');
  await button('Rate it').click();
  await button('Delete').waitFor();
  // In another window its workflow gets a schedule.
  const [{ id: appId }] = (await backend.json('/api/apps')).apps;
  const schedule = { type: 'recurring', scheduleTimes: ['07:00'] };
  // The app has the id of its job, so the job is reached by it. The page was already showing the
  // app, and its question must still tell of the schedule set just now.
  await backend.json(`/api/jobs/${appId}`, { method: 'PATCH', body: schedule });
  await button('Delete').click();
  const question = page.getByRole('dialog', { name: 'Delete' });
  await question.getByText('the workflow has the run mode "Manual" from then on').waitFor();
  await question.getByRole('button', { name: 'Delete' }).click();
  await page.getByText('Mini App deleted').waitFor();
  expect(problems).toEqual([]);
});

test('the page of an app’s own program comes back after a stop and after a restart of the workbench', async () => {
  // Fixes the platform to the key under which the app lists its package, so the choice doesn't
  // depend on the machine that runs the test.
  const options = withApps({ env: { VANTREL_APP_PLATFORM: 'darwin-arm64' } });
  await using workbench = await openWorkbench(options);
  const { backend, page } = workbench;
  const { read } = appCalls(() => backend);
  // The program of the app, as source text. It must listen on the port handed to it in the
  // environment, as that is where its page is fetched from.
  const server = `require('node:http').createServer((req, res) => {
    res.setHeader('Content-Type', 'text/html');
    res.end('<h1>Photos</h1>');
  }).listen(process.env.PORT, '127.0.0.1')`;
  // The entry "/" is a path on the program's own server, and primary names the process that serves
  // it. The file lies under runtime/, while the process gives its entry without that folder.
  const { id } = await read('POST ', {
    title: 'Sorter',
    ui: { type: 'web', source: 'runtime', renderer: 'iframe', entry: '/' },
    runtime: {
      primary: 'web',
      processes: [
        { id: 'web', kind: 'service', profile: 'node', packages: { 'darwin-arm64': { entry: 'server.js' } } },
      ],
    },
    runtimeFiles: { 'runtime/server.js': server },
  });
  const state = async () => (await read(`GET /${id}/runtime`)).runtime.status;
  const seePage = () => shownApp(page).getByText('Photos').waitFor();

  await openScreen(page, 'Mini Apps');
  await openApp(workbench, 'Sorter');
  await seePage();
  // A stop from outside leaves the app open without its page, and the user gets a button to start
  // it again.
  await read(`POST /${id}/runtime/stop`);
  await page.getByRole('button', { name: 'Restart service' }).click();
  await seePage();

  // A kill leaves the backend no chance to tidy up, so the restart begins from whatever is on
  // disk.
  await backend.stop('SIGKILL');
  // The new backend takes the old port, because the open page goes on calling the old address.
  const env = { ...options.env, PORT: new URL(backend.url).port };
  // The same data folder keeps the app, and prepare is dropped so that the folder isn't set up a
  // second time. The variable is there only to have the backend disposed.
  await using _again = await startBackend({ ...options, prepare: undefined, dataDir: backend.dataDir, env });
  // Nobody clicks anything here: the page that is still open has to get the program running again
  // by itself.
  await expect.poll(state).toBe('running');
  await seePage();

  // No step opens the app again after the reload, and its program has to stop without being told.
  await page.reload();
  await expect.poll(state).toBe('stopped');
});

test('a website gets nothing of what an app may do, however the page of the app leads to it', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { backend, page } = workbench;
  const { read, write } = appCalls(() => backend);
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html' };
  const job = await addJob(backend, [{ title: 'Gather' }]);
  // Made without a page at first, because the page's own text needs the id for its download link.
  // The container gets the page a few lines down.
  const { id } = await read('POST ', { title: 'News', workflows: [{ jobId: job.id }] });
  // One page with each way out that is tried: a link whose click lands on the bold text inside it,
  // a form, a link to a neighbouring file, a download, and a script that sets the location.
  write(
    id,
    'ui-vendor/index.html',
    `<script src="/vnxapp-sdk.js"></script><p><a href="http://elsewhere.example/"><b>Read on</b></a>
    <form action="http://elsewhere.example/"><button>Search</button></form>
    <a href="more.html">More</a> <a download href="/api/apps/${id}/bridge/fs-file?path=list.csv">List</a>
    <button onclick="location = 'http://elsewhere.example/'">Leave</button>`,
  );
  write(id, 'ui-vendor/more.html', '<p>More of it</p><a href="index.html">Back</a>');
  write(id, 'list.csv', 'a,b');
  const { authoringRevision } = await read(`GET /${id}/container`);
  await read(`PUT /${id}/container`, { title: 'News', ui, expectedRevision: authoringRevision });
  // The website tries to pass for an app: it sends the opening message of one to its parent, along
  // with a port. An answer on that port would add "Got in" to the text, so a body that reads just
  // "Story" shows that none had come.
  const body = `<p>Story<script>
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => document.body.append('Got in: ' + JSON.stringify(data));
    parent.postMessage({ ns: 'vnxapp', method: 'ready' }, '*', [port2]);
  </script>`;
  const context = page.context();
  // Set on the context, since a route on the page would not cover the new tabs that the link and
  // the form open.
  await context.route('http://elsewhere.example/**', route =>
    route.fulfill({ contentType: 'text/html', body }),
  );
  await openScreen(page, 'Mini Apps');
  await openApp(workbench, 'News');
  const app = shownApp(page);
  const link = app.getByRole('link', { name: 'Read on' });
  for (const way of [link, app.getByRole('button', { name: 'Search' })]) {
    // The wait begins before the click, or a tab that opens quickly would be missed.
    const opened = context.waitForEvent('page');
    await way.click();
    expect(await (await opened).locator('body').innerText()).toBe('Story');
    expect(await link.isVisible()).toBe(true);
  }
  // It stays at home in its own files.
  const download = page.waitForEvent('download');
  await app.getByRole('link', { name: 'List' }).click();
  expect((await download).url()).toContain('list.csv');
  // Links between the app's own files stay inside the frame, and the way back must lead to the
  // same page again.
  await app.getByRole('link', { name: 'More' }).click();
  await app.getByRole('link', { name: 'Back' }).click();

  // A script leaves without any link or form that could be sent to a new tab. The frame itself
  // goes astray, so it is taken away and an alert stands in its place until the user reloads.
  await app.getByRole('button', { name: 'Leave' }).click();
  await page.getByRole('alert').getByText('led to another website').waitFor();
  expect(page.frames().map(frame => frame.url())).not.toContain('http://elsewhere.example/');
  await page.getByRole('button', { name: 'Reload' }).click();
  await link.waitFor();
});
