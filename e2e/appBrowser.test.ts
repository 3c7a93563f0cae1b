/*
 * Tests the browser that belongs to a mini app, where the page shown is the app itself. Each test
 * starts a desktop with apps switched on, creates apps through the HTTP interface of the
 * workbench, and then lets the agent call its tools with the id of an app. The id ties everything
 * together: it selects the page, the permissions and the folder in which the files of the app lie.
 * As loading and scripts take their time, titles are polled for where a step doesn't wait by
 * itself.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { withApps } from '../testing/apps.ts';
import { openScreen } from '../testing/browser.ts';
import { type BrowsingAgent, startAgent } from '../testing/browsingAgent.ts';
import { startDesktop, waitPatiently } from '../testing/desktop.ts';
import { startShop } from '../testing/shop.ts';

/**
 * Calls the interface for apps from within the workbench page and answers the parsed JSON. The
 * call is a method and a path below /api/apps, separated by a space.
 */
const ask = (page: Page, call: string, body: object): Promise<any> =>
  page.evaluate(
    async ([call, body]) => {
      // The space is needed even without a path: "POST " splits into "POST" and "", which gives
      // /api/apps. With "POST" alone, path would be undefined and end up in the address as that
      // word.
      const [method, path] = call!.split(' ');
      const headers = { 'Content-Type': 'application/json' };
      return (await fetch(`/api/apps${path}`, { method, body, headers })).json();
    },
    [call, JSON.stringify(body)],
  );

/** The agent finds an element by its text, and does something to it. */
async function act(
  agent: BrowsingAgent,
  page: Page,
  id: string,
  action: string,
  text: string,
  more: object = {},
) {
  // A fresh snapshot precedes each action, so the index fits the page as it is now. The text must
  // match exactly; if no element has it, the destructuring below throws.
  const { elements } = await agent.use(page, 'snapshot', { app_id: id });
  const { i: index } = elements.find((element: any) => element.text === text);
  return agent.use(page, 'act', { app_id: id, action_json: JSON.stringify({ action, index, ...more }) });
}

test('an agent orders in the web page of an app: the user logs in there, and confirms what is sent', async () => {
  await using shop = await startShop();
  await using agent = await startAgent('vnxapp_browser');
  await using desktop = await startDesktop(withApps(agent.options));
  const page = await desktop.workbench();
  await page.getByText('Agent ann').first().waitFor();
  const permissions = { browser: true, network: true, sensitive: true, upload: true, geolocation: true };
  const ui = { type: 'web', source: 'remote', entry: shop.url, renderer: 'webview' };
  const { id } = await ask(page, 'POST ', { title: 'Fabrics', ui, permissions });
  // What the app declares is one thing, what the user grants another. These values decide the rest
  // of the test: the upload goes through without a dialog, while the order and the location are
  // asked about.
  const grant = { browser: true, network: true, sensitive: 'ask', upload: 'allow', geolocation: 'ask' };
  await ask(page, `PUT /${id}/permissions`, { grant });

  const look = () => agent.use(page, 'snapshot', { app_id: id });
  // The screen with the apps hasn't been opened yet, so the agent can look at the page without the
  // user having it in view.
  expect(await look()).toMatchObject({ title: 'Login' });
  await openScreen(page, 'Mini Apps');
  const { screenshotPath } = await look();
  // The path in the answer is relative to the data folder of the app.
  expect(existsSync(join(desktop.dataDir, 'app-data', id, screenshotPath))).toBe(true);

  const app = page.getByRole('region', { name: 'Fabrics' });
  await app.getByRole('button', { name: 'Take over' }).last().click();
  await app.getByText('You have control').waitFor();
  expect(await look()).toContain('The user has taken over the page');
  await app.locator('canvas').click({ position: { x: 250, y: 20 } });
  await page.keyboard.type('secret');
  await page.keyboard.press('Enter');
  await app.getByRole('button', { name: 'Return to Agent' }).click();
  // Right after the login the old page may still be there, so the title is polled.
  await waitPatiently(async () => (await look()).title === 'Shop');

  expect(await act(agent, page, id, 'type', 'Note', { text: 'Two rolls' })).toMatchObject({ done: true });
  const plan = join(desktop.dataDir, 'plan.txt');
  writeFileSync(plan, 'cut here');
  expect(await act(agent, page, id, 'upload', 'Plan', { files: [plan] })).toMatchObject({ count: 1 });
  // Left pending, since the click waits for the answer in the dialog. A denial settles it with a
  // text instead of an error.
  const refused = act(agent, page, id, 'click', 'Place order');
  await page.getByRole('dialog').getByRole('button', { name: 'Deny' }).click();
  expect(await refused).toContain('cancelled');
  const ordering = act(agent, page, id, 'click', 'Place order');
  await page.getByRole('dialog').getByText('Click: Place order').waitFor();
  await page.getByRole('button', { name: 'Allow once' }).click();
  await ordering;
  await waitPatiently(async () => (await look()).title === 'Thanks');

  await agent.use(page, 'act', { app_id: id, action_json: `{"action":"navigate","url":"${shop.url}"}` });
  await waitPatiently(async () => (await look()).title === 'Shop');
  await act(agent, page, id, 'click', 'Near me');
  await app.getByText('Access location').waitFor();
  await app.getByRole('button', { name: 'Deny' }).click();
  await app.getByText('Web permission not granted: Access location').waitFor();

  // No file is ever written for this entry, so the app can be created, but its page answers with
  // 404.
  const missing = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html', renderer: 'webview' };
  const broken = await ask(page, 'POST ', { title: 'Broken', ui: missing, permissions });
  await ask(page, `PUT /${broken.id}/permissions`, { grant });
  expect(await agent.use(page, 'snapshot', { app_id: broken.id })).toMatch('HTTP 404');
});

test('the web page of an app loads its own files, but not those of another app', async () => {
  await using agent = await startAgent('vnxapp_browser');
  await using desktop = await startDesktop(withApps(agent.options));
  const page = await desktop.workbench();
  await page.getByText('Agent ann').first().waitFor();
  const create = async (title: string, script: string) => {
    const permissions = { browser: true, network: true };
    const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html', renderer: 'webview' };
    const { id } = await ask(page, 'POST ', { title, ui, permissions });
    await ask(page, `PUT /${id}/permissions`, { grant: permissions });
    // The id is part of the path, so the file can be written only after the app exists.
    const folder = join(desktop.dataDir, 'app-data', id, 'ui-vendor');
    mkdirSync(folder, { recursive: true });
    writeFileSync(
      join(folder, 'index.html'),
      `<title>${title}</title><script type="module">${script}</script>`,
    );
    return id;
  };
  const diary = await create('Diary', '');
  // Diary has to be created first, as its id goes into this script. The title gets an array, which
  // turns into a text joined by commas: 200 for its own file and "refused" for a fetch that was
  // rejected make "200,refused".
  const curious = await create(
    'Curious',
    `const read = path => fetch(path).then(answer => answer.status, () => 'refused');
    document.title = [await read('index.html'), await read('/app-runtime/${diary}/ui-vendor/index.html')];`,
  );
  const look = () => agent.use(page, 'snapshot', { app_id: curious });
  // The page starts out with the title "Curious", and the script replaces it once both requests
  // are settled.
  await waitPatiently(async () => (await look()).title !== 'Curious');
  expect((await look()).title).toBe('200,refused');
});

/**
 * The program of the app, as source text. Both paths send the same body, so the status 500 is all
 * that sets /broken apart.
 */
const SERVER = `require('node:http').createServer((req, res) => {
  res.writeHead(req.url === '/broken' ? 500 : 200, { 'Content-Type': 'text/html' });
  res.end('<title>Sums</title>42');
}).listen(process.env.PORT, '127.0.0.1');`;

test('an agent proves an app by looking at its page in the browser of the chat', async () => {
  await using agent = await startAgent('verify');
  // env is taken out and merged by hand, because a plain env in the options would replace the
  // variables that withApps has set. The platform has to match the key in packages for the program
  // to be found.
  const { env, ...options } = withApps(agent.options);
  await using desktop = await startDesktop({
    ...options,
    env: { ...env, VANTREL_APP_PLATFORM: 'darwin-arm64' },
  });
  const page = await desktop.workbench();
  const packages = { 'darwin-arm64': { entry: 'server.js' } };
  // Makes the body for creating as well as for changing the app. The entry is the path the browser
  // opens, while the "sum" check asks for "/" whatever the entry is.
  const app = (entry: string, checks: object[] = []) => ({
    title: 'Sums',
    ui: { type: 'web', source: 'runtime', entry, renderer: 'webview' },
    runtime: { primary: 'web', processes: [{ id: 'web', kind: 'service', profile: 'node', packages }] },
    runtimeFiles: { 'runtime/server.js': SERVER },
    verification: {
      checks: [
        { id: 'sum', kind: 'http', component: 'web', path: '/', expect: { includes: '42' } },
        ...checks,
      ],
    },
  });
  const verify = async (entry: string) => {
    const { id } = await ask(page, 'POST ', app(entry));
    return agent.use(page, 'vnxapp', { app_id: id });
  };
  expect(await verify('/')).toMatchObject({ ready: true, uiVerified: { details: { title: 'Sums' } } });
  // The "sum" check can't be the reason here, because "/" still answers with 42. It is the look at
  // the page that fails.
  expect(await verify('/broken')).toMatchObject({
    ready: false,
    uiVerified: { status: 'failed', message: expect.stringContaining('HTTP 500') },
  });

  // What has to be on the page is looked for where the workbench shows it.
  const shows = (text: string) => [{ id: 'text', kind: 'ui', selector: 'body', expect: { includes: text } }];
  const { id } = await ask(page, 'POST ', app('/', shows('42')));
  const proof = () => agent.use(page, 'vnxapp', { app_id: id });
  expect(await proof()).toMatchObject({ ready: true });
  // The server still sends 42, so the changed check looks in vain for 43 and the same app is no
  // longer ready.
  await ask(page, `PUT /${id}/container`, app('/', shows('43')));
  expect(await proof()).toMatchObject({ ready: false, businessReady: { details: [{ id: 'text' }] } });
});
