/*
 * Starts the desktop application and checks how its window, menus, tray and backend process act
 * together, from the splash to an orderly end, a crash or a kill. Functions given to
 * `app.evaluate` run in Electron's main process, so values from here are passed to them as an
 * argument. The data directory links the processes: `.server.lock` holds the backend's process id
 * and `.server-port` its port. Extra fields on Electron's objects, such as `opened`, `chosenPath`
 * and `chosenButton`, let the tests read what was opened and decide what a dialog answers.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import type { ElectronApplication } from 'playwright-core';
import { expect, test } from 'vitest';
import { shownApp } from '../testing/appPages.ts';
import { withApps } from '../testing/apps.ts';
import { startBackend } from '../testing/backend.ts';
import { launchBrowser, openScreen } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { clickMenu, runDesktop, startDesktop, waitPatiently } from '../testing/desktop.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { descendantsOf, endAll, hasEnded, parentOf } from '../testing/processes.ts';

/** The editor is large, and a busy machine takes its time with it. */
const PATIENT = { timeout: 180_000 };

/** The brand of a company, as the backend keeps it. */
function writeBrand(dataDir: string, title: string): void {
  // The picture is stored under its own hash, and `morlith.json` is written after it, so whoever
  // reads the new title finds the picture already there. This order counts when the brand changes
  // under a running application.
  const icon = readFileSync('desktop/assets/icon.png');
  const sha256 = createHash('sha256').update(icon).digest('hex');
  const file = `icon-${sha256}.png`;
  mkdirSync(join(dataDir, 'branding'), { recursive: true });
  writeFileSync(join(dataDir, 'branding', file), icon);
  writeFileSync(join(dataDir, 'morlith.json'), JSON.stringify({ title, icon: { file, sha256 } }));
}

async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose a free one. The listener is closed again so that the application
  // can bind to the number itself.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

/** Waits until the application has one window, with this title, which is shown or hidden. */
const windowIs = (app: ElectronApplication, title: string, state: 'shown' | 'hidden') =>
  waitPatiently(async () => {
    const windows = await app.evaluate(({ BrowserWindow }) =>
      BrowserWindow.getAllWindows().map(window => [
        window.getTitle(),
        window.isVisible() ? 'shown' : 'hidden',
      ]),
    );
    // The whole list is compared, so a second window keeps the wait going just as a wrong title or
    // state does.
    return JSON.stringify(windows) === JSON.stringify([[title, state]]);
  });
const closeWindow = (app: ElectronApplication) =>
  app.evaluate(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]?.close());

test('shows the workbench until the user quits, and saves what they were typing', PATIENT, async () => {
  const port = await findFreePort();
  await using desktop = await startDesktop({
    env: { MORLITH_API_KEY: 'secret' },
    prepare(dataDir) {
      writeBrand(dataDir, 'Acme');
      // The port is written before the start, and the application is expected to take it up: the
      // address of the page is checked against it below.
      writeFileSync(join(dataDir, '.server-port'), String(port));
    },
  });
  const { app, dataDir } = desktop;
  const page = await desktop.workbench();
  await page.getByText('Healthy').waitFor();
  await windowIs(app, 'Acme', 'shown');
  expect(desktop.output()).toMatch(/\[Window\] file:\S+splash.html\?title=Acme&image=\S+branding\S+\n/);
  expect(page.url()).toBe(`http://127.0.0.1:${port}/`);

  // Of three attempts to leave the page, two reach the system's browser. The mail address given to
  // `open` must not, and the page itself stays where it is.
  await page.evaluate("open('https://example.com/new'), open('mailto:a@example.com')");
  await page.evaluate("location.href = 'https://example.com/here'");
  const opened = () => app.evaluate(({ shell }) => (shell as unknown as { opened: string[] }).opened);
  await waitPatiently(async () => (await opened()).length === 2);
  expect(await opened()).toEqual(['https://example.com/new', 'https://example.com/here']);
  // A website in a frame asks for this by a link of its own.
  const mayOpen = (externalURL: string) =>
    app.evaluate(
      ({ session }, details) => {
        const { askPermission } = session.defaultSession as unknown as {
          askPermission: (page: object, permission: string, details: object) => Promise<boolean>;
        };
        return askPermission({}, 'openExternal', details);
      },
      { externalURL },
    );
  // A frame may ask for a mail address to be opened, while the scheme of some other program is
  // refused.
  expect([await mayOpen('mailto:a@example.com'), await mayOpen('other-program:run')]).toEqual([true, false]);

  await closeWindow(app);
  await windowIs(app, 'Acme', 'hidden');
  await app.evaluate(({ Tray }) =>
    (Tray as unknown as { current: Electron.Tray }).current.emit('double-click'),
  );
  await windowIs(app, 'Acme', 'shown');
  await closeWindow(app);
  // A second start with the same data directory ends with status 0, and the application that is
  // already running shows its hidden window.
  expect(runDesktop(dataDir).status).toBe(0);
  await windowIs(app, 'Acme', 'shown');
  // The new brand is picked up from the disk without a restart.
  writeBrand(dataDir, 'Acme & Sons');
  await windowIs(app, 'Acme & Sons', 'shown');

  await page.evaluate(`fetch('/api/docs', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: '{"title":"Notes","content":""}',
  })`);
  await page.getByRole('button', { name: 'Knowledge', exact: true }).click();
  await page.getByRole('button', { name: 'Notes', exact: true }).click();
  await page.locator('.ProseMirror').click();
  await page.keyboard.type('The last words');
  // Closed right after typing, without waiting for a save, so the last words reach the file only
  // if quitting writes them out.
  await app.close();
  const docs = join(dataDir, 'docs');
  const files = readdirSync(docs, { recursive: true, encoding: 'utf8' }).filter(name => name.endsWith('.md'));
  expect(files.map(name => readFileSync(join(docs, name), 'utf8')).join()).toContain('The last words');
  // An orderly end removes the lock. The log must show the start before the cleanup.
  expect(existsSync(join(dataDir, '.server.lock'))).toBe(false);
  const log = readFileSync(join(dataDir, 'server.log'), 'utf8');
  expect(log).toMatch(/\[Shell\] The backend is ready[\s\S]*\[Shutdown\] Cleanup complete/);
});

test('the pages of apps see their own pictures, and the folders, places and pictures that the user gives', async () => {
  await using desktop = await startDesktop(withApps({ env: { MORLITH_API_KEY: 'secret' } }));
  const { app, dataDir } = desktop;
  const page = await desktop.workbench();
  await page.getByText('Healthy').waitFor();
  // Asks the backend from within the page, where the relative path leads to it. Without a body the
  // argument stays undefined, since `fetch` throws when a GET has one.
  const call = (method: string, path: string, body?: object): Promise<any> =>
    page.evaluate(
      ([method, path, body]) =>
        fetch(`/api/apps${path}`, {
          method,
          headers: { 'Content-Type': 'application/json' },
          body,
        }).then(answer => answer.json()),
      [method, path, body && JSON.stringify(body)],
    );
  const { id } = await call('POST', '', { title: 'Album', ui: { type: 'composed' } });
  const own = join(dataDir, 'app-data', id);
  mkdirSync(join(own, 'ui-vendor'), { recursive: true });
  writeFileSync(join(own, 'cup.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>');
  // The page of the app loads its picture through the bridge, by a path that is relative to the
  // app's own folder.
  const album = `<script src="/vnxapp-sdk.js"></script><img src="/api/apps/${id}/bridge/fs-file?path=cup.svg">
    <script>vnx.ready().then(({ app }) => document.body.append('Pictures of ' + app.title))</script>`;
  writeFileSync(join(own, 'ui-vendor', 'index.html'), album);
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html' };
  // The update names the revision that it builds on, so that is read first.
  const { authoringRevision: expectedRevision } = await call('GET', `/${id}/container`);
  await call('PUT', `/${id}/container`, { title: 'Album', ui, expectedRevision });
  await openScreen(page, 'Mini Apps');
  await page.getByRole('button', { name: 'Album' }).click();
  await shownApp(page).getByText('Pictures of Album').waitFor();
  const width = () =>
    shownApp(page)
      .locator('img')
      .evaluate((picture: any) => picture.naturalWidth);
  // 30 is the width written into the SVG. A picture that failed to load would have a natural width
  // of 0.
  await waitPatiently(async () => (await width()) === 30);

  /** As the page of the workbench asks for an app. */
  const ask = (operation: string, permission: string, args: string): Promise<any> =>
    page.evaluate(`desktopBridge
      .invokeAppLocalFiles('${operation}', { appId: '${id}', documentId: 'd', permissions: { ${permission}: true } }, ${args})
      .then(({ result, error }) => error?.message ?? (result?.data ? [...result.data] : result))`);
  // Sets the path that the next dialogs hand back, so it must be called before the operation that
  // opens one. `void` keeps the dialog object from becoming the result.
  const choose = (path: string) =>
    app.evaluate(({ dialog }, path) => void Object.assign(dialog, { chosenPath: path }), path);
  const folder = join(dataDir, 'Album');
  mkdirSync(folder);
  await choose(folder);
  const picked = await ask('pickDirectory', 'localDirectory', '{}');
  expect(picked).toMatchObject({ name: 'Album', persisted: false });
  await choose(join(folder, 'saved.svg'));
  expect(await ask('saveAs', 'saveAs', "{ path: 'cup.svg' }")).toEqual({ saved: true });
  const args = JSON.stringify({ id: picked.id });
  // 64 bytes is the length of the SVG written above, so the whole picture was saved. The folder is
  // asked for by the id from picking it, not by its path.
  expect((await ask('listPickedDirectory', 'localDirectory', args)).entries).toMatchObject([
    { name: 'saved.svg', size: 64 },
  ]);
  // The bytes become a plain array of numbers, so they can be written into the source text that
  // the page evaluates and compared by value with what comes back.
  const png = [...readFileSync('desktop/assets/badge-dot.png')];
  const image = `{ data: new Uint8Array([${png}]) }`;
  expect(await ask('clipboardReadImage', 'clipboardImageRead', '{}')).toBe(null);
  expect(await ask('clipboardWriteImage', 'clipboardImageWrite', image)).toEqual({ written: true });
  expect(await ask('clipboardReadImage', 'clipboardImageRead', '{}')).toEqual(png);
  // The picture is still on the clipboard, but this call carries the permission `saveAs` and not
  // the one for reading images.
  expect(await ask('clipboardReadImage', 'saveAs', '{}')).toBe("the app doesn't ask for this permission");
});

test('asks before unsaved edits go with the page, and loads one anew that has crashed', PATIENT, async () => {
  await using desktop = await startDesktop();
  const { app } = desktop;
  const page = await desktop.workbench();
  await openScreen(page, 'Agents');
  await page.locator('.pane--list .item').first().click();
  const backstory = page.getByLabel('Backstory');
  // Filled in but not saved, which is what makes the questions below appear.
  await backstory.fill('Half a story');
  const answer = (button: number) =>
    app.evaluate(({ dialog }, button) => Object.assign(dialog, { chosenButton: button }), button);
  // Counts the questions so far by their lines in the output. Without a match it is 0.
  const questions = () => desktop.output().match(/\[Box\] Unsaved changes: /g)?.length ?? 0;

  await closeWindow(app);
  await windowIs(app, 'Vantrel', 'hidden');
  // Restarting is replaced by a line in the output. The second start arrives during a quit that is
  // then called off, and the check at the end makes sure that it caused no restart.
  await app.evaluate(({ app }) => Object.assign(app, { relaunch: () => console.log('[Started again]') }));
  await clickMenu(app, 'tray', 'Quit');
  await app.evaluate(({ app }) => void app.emit('second-instance'));
  await windowIs(app, 'Vantrel', 'shown');
  await waitPatiently(() => questions() === 1);
  await clickMenu(app, 'menu', 'View', 'Reload');
  await waitPatiently(() => questions() === 2);
  // No button has been chosen yet, and the quit and the reload were both called off: the text is
  // still there.
  expect(await backstory.inputValue()).toBe('Half a story');
  // From here on the answer is button 0, which lets the page go with its edits.
  await answer(0);
  await clickMenu(app, 'menu', 'View', 'Reload');
  await backstory.waitFor({ state: 'detached' });
  await page.getByText('Healthy').waitFor();

  await closeWindow(app);
  await windowIs(app, 'Vantrel', 'hidden');
  // The test's own view of a page ends with its crash.
  const crash = () =>
    app.evaluate(({ webContents }) => {
      for (const contents of webContents.getAllWebContents()) contents.forcefullyCrashRenderer();
    });
  // Reads the page through the main process, which still reaches it after a crash. While the page
  // is down the result is `false`, and the text 'false' does not contain 'Healthy', so the wait
  // goes on.
  const isHealthy = () =>
    waitPatiently(async () => {
      const read = app.evaluate(({ BrowserWindow }) => {
        const { webContents } = BrowserWindow.getAllWindows()[0]!;
        return !webContents.isCrashed() && webContents.executeJavaScript('document.body.innerText');
      });
      return String(await read).includes('Healthy');
    });
  const hasCrashed = () =>
    waitPatiently(() =>
      app.evaluate(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]!.webContents.isCrashed()),
    );
  // Listening starts before the crash, or the event could be missed.
  const crashed = page.waitForEvent('crash');
  await crash();
  await crashed;
  await isHealthy();
  // Loading the page anew must not bring a hidden window to the front.
  await windowIs(app, 'Vantrel', 'hidden');
  await crash();
  // Without this wait, `isHealthy` could read the old page before the second crash has taken hold.
  await hasCrashed();
  await app.evaluate(({ Tray }) =>
    (Tray as unknown as { current: Electron.Tray }).current.emit('double-click'),
  );
  await windowIs(app, 'Vantrel', 'shown');
  await isHealthy();
  await app.close();
  // The quit and the two reloads asked once each, which makes 3. The crashes and the last close
  // add nothing, as there were no unsaved edits left.
  expect(questions()).toBe(3);
  expect(desktop.output()).not.toContain('[Started again]');
});

test('comes back when the user opens it again while it ends', async () => {
  await using desktop = await startDesktop();
  await desktop.workbench();
  // Read from the file at each call, because the backend that comes back has another process id.
  const backend = () => Number(readFileSync(join(desktop.dataDir, '.server.lock'), 'utf8'));
  // A stopped backend cannot finish its shutdown, so the quit is surely still under way when the
  // second start arrives. Letting it continue then completes the first shutdown.
  process.kill(backend(), 'SIGSTOP');
  await clickMenu(desktop.app, 'tray', 'Quit');
  await desktop.app.evaluate(({ app }) => void app.emit('second-instance'));
  process.kill(backend(), 'SIGCONT');
  // Splitting gives one part more than there are matches, so 3 parts mean that the backend has
  // become ready twice.
  await waitPatiently(() => desktop.output().split('The backend is ready').length === 3);
  // The application that came back is found as the parent of the backend now named in the lock,
  // and is ended with it.
  await endAll(parentOf(backend()));
});

test('what is chosen in the menus reaches the page, the backend and the file', PATIENT, async () => {
  await using desktop = await startDesktop({ env: { VANTREL_HELP_URL: 'https://help.test/{locale}' } });
  const { app, dataDir } = desktop;
  const page = await desktop.workbench();
  await page.getByText('Healthy').waitFor();
  const file = join(dataDir, 'config', 'app.json');
  const stored = () => JSON.parse(readFileSync(file, 'utf8'));

  await clickMenu(app, 'menu', 'Settings', 'Appearance', 'Dark');
  await clickMenu(app, 'menu', 'Settings', 'Appearance', 'Accent: Teal');
  // One choice has to arrive in three places: the attributes of the page, Electron's own theme,
  // and the stored settings that are read further down.
  await page.locator('html[data-theme=dark][data-accent=teal]').waitFor({ state: 'attached' });
  expect(await app.evaluate(({ nativeTheme }) => nativeTheme.themeSource)).toBe('dark');

  // A browser shows the same workbench, and its menu changes the same settings.
  const api = `${new URL(page.url()).origin}/api`;
  // `businessMap` is switched on from outside, so that the later choice in the menu has something
  // it could overwrite.
  const body = JSON.stringify({ theme: 'system', accentColor: 'rose', features: { businessMap: true } });
  await fetch(`${api}/config`, { method: 'PATCH', body, headers: { 'Content-Type': 'application/json' } });
  await waitPatiently(() =>
    app.evaluate(({ Menu }) => Menu.getApplicationMenu()?.getMenuItemById('accent-rose')?.checked),
  );
  // The page takes up settings that were changed elsewhere when it gets the focus, and the event
  // is sent by hand to bring that about. The theme 'system' comes out as light here.
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await page.locator('html[data-theme=light][data-accent=rose]').waitFor({ state: 'attached' });
  await clickMenu(app, 'menu', 'Settings', 'Experimental', 'Mini Apps');
  await page.getByRole('button', { name: 'Business Twin' }).waitFor();
  // The menu switched on `lightApp`. It must be added beside `businessMap`, which came through the
  // API, and not replace the features with an older state.
  expect(stored()).toMatchObject({
    theme: 'system',
    accentColor: 'rose',
    features: { lightApp: true, businessMap: true },
  });

  await clickMenu(app, 'menu', 'Settings', 'Language', '中文');
  await page.getByText('系统正常').waitFor();
  // This answer is worded by the backend, which shows that the language has changed there too.
  // From here on the menu items go by their Chinese names.
  const answer = await fetch(`${api}/adapter/reset-credentials`, { method: 'POST' });
  expect(await answer.text()).toContain('凭据已重置');

  await clickMenu(app, 'menu', '视图', '关闭窗口');
  await windowIs(app, 'Vantrel', 'hidden');
  await clickMenu(app, 'menu', '设置', '打开设置页…');
  await windowIs(app, 'Vantrel', 'shown');
  await page.getByRole('heading', { name: '系统设置' }).waitFor();
  await clickMenu(app, 'menu', '帮助', '在线帮助文档');
  await clickMenu(app, 'tray', '复制日志路径');
  expect(await app.evaluate(({ clipboard }) => clipboard.readText())).toBe(join(dataDir, 'server.log'));
  const opened = await app.evaluate(({ shell }) => (shell as unknown as { opened: string[] }).opened);
  // `{locale}` in the address is filled with the language in use, now `zh`.
  expect(opened).toEqual(['https://help.test/zh']);

  // Listening starts before the quit. 'close' comes once the output streams have ended as well, so
  // the last line of the shutdown is there to be checked.
  const ended = once(app.process(), 'close');
  await clickMenu(app, 'tray', '退出');
  await ended;
  expect(desktop.output()).toContain('[Shutdown] Cleanup complete');
});

test('the splash shows the picture of the brand, and its own when that is missing', async () => {
  const picture = pathToFileURL('desktop/assets/icon.png').href;
  await using browser = await launchBrowser();
  const page = await browser.newPage();
  // The second address leads nowhere, yet a picture with a width above 0 must appear for it as
  // well.
  for (const image of [picture, 'file:///missing.png']) {
    await page.goto(
      `${pathToFileURL('build/desktop/splash.html')}?${new URLSearchParams({ title: 'Acme', image })}`,
    );
    expect(await page.title()).toBe('Acme 启动中');
    await page.waitForFunction('document.querySelector("img").naturalWidth > 0');
  }
});

test('leaves no process behind when it is killed in the middle of a chat', async () => {
  await using model = await startModelServer();
  // The long pause keeps the chat running until the kill.
  model.answerAlways([{ text: 'Let me think' }, { wait: 60_000 }]);
  await using desktop = await startDesktop(withModel(model, { agents: ['ann'], viaGateway: true }));
  const page = await desktop.workbench();
  await page.getByText('Agent ann').first().click();
  await page.keyboard.type('Hello');
  await page.keyboard.press('Enter');
  await page.getByText('Let me think').first().waitFor();

  const shell = desktop.app.process();
  // Collected before the kill: once their parent is gone, the processes can no longer be found as
  // its descendants.
  const processes = descendantsOf(shell.pid!);
  // SIGKILL leaves the application no chance to clean up, so its processes have to end without
  // being told by it.
  process.kill(shell.pid!, 'SIGKILL');
  await waitPatiently(() => processes.every(hasEnded));
  // `every` is true for an empty list, so this makes sure that there were processes to wait for.
  expect(processes.length).toBeGreaterThan(3);
});

test("finds the system's proxy for mail, and ends with its backend", async () => {
  // A bare listener is enough as a proxy. It records what is sent to it and never answers.
  const proxy = createServer().listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const { port } = proxy.address() as AddressInfo;
  await using desktop = await startDesktop({ args: [`--proxy-server=127.0.0.1:${port}`] });
  const address = new URL((await desktop.workbench()).url());
  const account = { email: 'ann@imap.test', username: 'ann', password: 'p', provider: 'custom' };
  const servers = { imapHost: 'imap.test', imapPort: 993, smtpHost: 'smtp.test', smtpPort: 465 };
  const asked: Socket[] = [];
  const requests: string[] = [];
  proxy.on('connection', connection => {
    asked.push(connection);
    // A connection that breaks off emits an error, which would be thrown if nobody listened for
    // it.
    connection.on('error', () => {}).on('data', request => requests.push(String(request)));
  });
  await fetch(`http://127.0.0.1:${address.port}/api/mail/accounts`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ ...account, ...servers }),
  });
  // CONNECT names the host in plain text before any encryption starts, so the request shows that
  // mail goes through the proxy given to Electron.
  await waitPatiently(() => requests.some(request => /^CONNECT (imap|smtp)\.test:/.test(request)));

  const ended = once(desktop.app.process(), 'close');
  // The backend is killed here and not the application, which must notice, say so and exit by
  // itself with code 0 and no signal.
  process.kill(Number(readFileSync(join(desktop.dataDir, '.server.lock'), 'utf8')), 'SIGKILL');
  expect(await ended).toEqual([0, null]);
  expect(desktop.output()).toContain('[Box] Vantrel: The backend has ended by itself');
  // Closing a server does not end the connections it has, so they are destroyed first.
  for (const connection of asked) connection.destroy();
  proxy.close();
});

test('does not disturb a workbench that is already open, and tells where it is', async () => {
  await using backend = await startBackend();
  const { port } = new URL(backend.url);
  expect(runDesktop(backend.dataDir).output).toContain(
    `[Box] Vantrel could not start: The workbench is already open at http://127.0.0.1:${port}/.`,
  );
  // The failed start must leave the port of the running workbench in the file as it was.
  expect(readFileSync(join(backend.dataDir, '.server-port'), 'utf8')).toBe(port);
});

test('says why the backend could not start', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-desktop-'));
  mkdirSync(join(dataDir, 'db'));
  // The file is there before the start but is no database. The backend's own reason has to reach
  // the box, below the general sentence.
  writeFileSync(join(dataDir, 'db', 'morlith.db'), 'noise');
  expect(runDesktop(dataDir).output).toMatch(
    /could not start: Backend process exited during startup\n\nThe database is damaged/,
  );
  rmSync(dataDir, { recursive: true });
});

/** Runs what `npm run desktop` does once everything is built. */
function runCommand(env: Record<string, string>) {
  // The import is relative to the working directory, so this has to run from the root of the
  // project. `await` at the top level needs the module input type.
  const script = "const { fetchElectron, openDesktop } = await import('./scripts/lib/desktop.mjs');";
  const args = ['--input-type=module', '--eval', `${script} await fetchElectron(); openDesktop();`];
  const command = spawn('node', args, { env: { ...process.env, ...env } });
  // Both streams are read from the start, and `words` settles when the two have ended.
  return { command, words: Promise.all([command.stdout, command.stderr].map(text)) };
}

test('Ctrl-C ends the command for it, and the application in order', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-desktop-'));
  const log = join(dataDir, 'server.log');
  // The log does not exist until the application has started, so a missing file counts as not
  // logged yet.
  const hasLogged = (text: string) => existsSync(log) && readFileSync(log, 'utf8').includes(text);
  const { command, words } = runCommand({ VANTREL_DATA_DIR: dataDir, XDG_CONFIG_HOME: dataDir });
  await waitPatiently(() => hasLogged('backend is ready'));
  // The signal goes to the command alone, so it is up to the command to pass the end on to the
  // application.
  command.kill('SIGINT');
  expect(await words).toEqual([expect.stringMatching(/^Starting… .*\n$/), '']);
  // Checked without waiting: the cleanup must be complete by the time the output of the command
  // has closed.
  expect(hasLogged('Cleanup complete')).toBe(true);
  rmSync(dataDir, { recursive: true });
});

// Skipped where Electron's program is already installed, since nothing would be fetched there.
test.skipIf(existsSync('node_modules/electron/path.txt'))(
  "the command for it says when it can't get Electron's program",
  async () => {
    // An address on this machine where no server is expected, so the download fails without
    // leaving it.
    const nowhere = 'http://127.0.0.1:9/';
    const { words } = runCommand({ ELECTRON_OVERRIDE_DIST_PATH: '', ELECTRON_MIRROR: nowhere });
    expect((await words)[1]).toMatch(/^Electron's program could not be fetched \(.*\); .*\n$/);
  },
);
