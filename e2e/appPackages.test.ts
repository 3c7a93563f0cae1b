/*
 * Takes apps through the dialogs for export, import and permissions, and compares what the user
 * chose with what the backend has stored. `choosePackage` and `exportApp` carry a file into and
 * out of the browser, and `click` presses a button in the topmost dialog. Most steps go through
 * the page as a user would do them, while `appCalls` prepares apps and reads their grants. Some
 * tests hold back or break single requests to see what the page makes of it. The last two change
 * permissions while an app is open.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { shownApp } from '../testing/appPages.ts';
import { appCalls, withApps } from '../testing/apps.ts';
import { openScreen, openWorkbench, type Workbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { zip } from '../testing/files.ts';
import { addJob, askedIn, finish } from '../testing/jobs.ts';
import { startModelServer } from '../testing/modelServer.ts';

const dialogOf = (page: Page) => page.getByRole('dialog');
/**
 * Dialogs can lie on top of each other, and the last one in the document is taken. `exact` keeps a
 * name from matching a longer one that contains it.
 */
const click = (page: Page, name: string) =>
  dialogOf(page).last().getByRole('button', { name, exact: true }).click();

async function choosePackage(page: Page, file: string): Promise<void> {
  // The wait has to begin before the click. An event that fires before anyone listens is lost, and
  // the test would hang until its timeout.
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Import Mini App' }).click();
  await (await choosing).setFiles(file);
}

async function exportApp({ page, backend }: Workbench, name: string): Promise<string> {
  const downloading = page.waitForEvent('download');
  await click(page, 'Generate & download');
  const file = join(backend.dataDir, name);
  await (await downloading).saveAs(file);
  // The export is over when the dialog has gone. Returning earlier would let the next step meet a
  // dialog that is still closing.
  await dialogOf(page).waitFor({ state: 'detached' });
  return file;
}

test('an app goes from one workbench to another, and does the same there within what its new user allows', async () => {
  // `await using` disposes in reverse order, so both workbenches are closed before the model
  // server that they talk to.
  await using model = await startModelServer();
  model.answerAlways(finish);
  const options = withApps(withModel(model, { agents: ['ann'] }));
  await using home = await openWorkbench(options);
  await using away = await openWorkbench(options);
  const [atHome, elsewhere] = [home, away].map(({ backend }) => appCalls(() => backend)) as [any, any];
  // The library is made at home only. That is why the import on the other side can report it as
  // missing once it has been left out of the package.
  await home.backend.json('/api/libraries', { body: { name: 'Freight' } });
  // One sentence holds what can't simply move to another computer: two paths with the same file
  // name, the name of a library, and a key.
  const description =
    'Read /data/a/prices.csv and /data/b/prices.csv, ask Freight, api_key: sk-abcdefghijklmnop1234';
  const job = await addJob(home.backend, [{ title: 'Sort', description, agent: 'ann' }], { agent: 'ann' });
  const permissions = { network: true, knowledge: true, agents: '*', saveAs: true };
  const { id } = await atHome.read('POST ', { title: 'Desk', permissions, workflows: [{ jobId: job.id }] });

  await openScreen(home.page, 'Mini Apps');
  await home.page.getByRole('button', { name: 'Desk' }).click();
  await home.page.getByRole('button', { name: 'Export' }).click();
  const names = dialogOf(home.page).getByLabel('Variable name');
  await expect.poll(() => names.count()).toBe(2);
  // Both paths end in `prices.csv`, so both would be called `prices`. The second gets a number and
  // becomes `prices_2`.
  expect([await names.first().inputValue(), await names.last().inputValue()]).toEqual(['prices', 'prices_2']);
  await dialogOf(home.page).getByText('Libraries (1)').click();
  await dialogOf(home.page).getByLabel('Freight').uncheck();
  // The same name twice has to be refused, as a variable could then stand for either path. The
  // dialog stays open, and `others` resolves it.
  await names.last().fill('prices');
  await click(home.page, 'Generate & download');
  await home.page.getByText('Each variable needs a name of its own').waitFor();
  await names.last().fill('others');
  // Bundling needs the file itself, and `/data/a/prices.csv` isn't on this machine. The export
  // therefore fails and names the path.
  await dialogOf(home.page).getByRole('button', { name: 'Bundle files' }).first().click();
  await click(home.page, 'Generate & download');
  // What was chosen stays when it can't be done.
  await home.page.getByText(/^Export failed: .*\/data\/a\/prices\.csv/).waitFor();
  // The dialog is still the same one after the failure, so turning the first path back into a
  // variable is enough for the next attempt.
  await dialogOf(home.page).getByRole('button', { name: 'Convert to variable' }).first().click();
  const file = await exportApp(home, 'desk.vnxapp');

  const { page } = away;
  await openScreen(page, 'Mini Apps');
  await choosePackage(page, file);
  const wizard = dialogOf(page);
  await wizard.getByText('neither the package nor this computer has them: Freight').waitFor();
  // The package asks for more than the user gives here: two permissions are taken away and one is
  // lowered to asking. The grants are compared with these choices after the import.
  await wizard.getByLabel('Query global knowledge').uncheck();
  await wizard.getByLabel('Chat with all agents').uncheck();
  await wizard.getByLabel('Save workspace files').selectOption('Ask every time');
  await wizard.getByRole('button', { name: 'Rebind' }).click();
  // This first try has to fail, because no local agent has been chosen yet for the one in the
  // package.
  await click(page, 'Confirm import');
  await page.getByText('Select a local agent for each agent').waitFor();
  await wizard.getByLabel('Select a local agent').selectOption('ann');
  // Only `others` gets a new value. `prices` is left as it is, so the prompt further down has one
  // old path and one new one.
  await wizard.getByLabel('others').fill('/here/others.csv');
  await page.keyboard.press('Escape');
  await page.getByText('Close without importing?').waitFor();
  // The first Escape brings up the question, and the second one closes just that. The wizard keeps
  // its entries, or the import that follows would ask for the agent again.
  await page.keyboard.press('Escape');
  await click(page, 'Confirm import');
  await page.getByText('Mini App imported').waitFor();
  // The app is found under the id that it has at home, so the id travels with the package.
  const { app } = await elsewhere.read(`GET /${id}`);
  expect(app.granted).toMatchObject({ network: true, knowledge: false, saveAs: 'ask' });
  // A refused permission for agents is missing from the grants altogether. It isn't stored as
  // `false` or as an empty list.
  expect(app.granted).not.toHaveProperty('agents');

  await page.getByRole('button', { name: 'Desk' }).click();
  // The key from the description has become a field that the new user fills in. The prompt has to
  // carry this value where the old key stood.
  await page.getByLabel('Secret 1').fill('my-own-key');
  // The number of requests so far is where the slice begins, so only prompts of this run are
  // searched.
  const asked = model.requests.length;
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await page.getByText('Run completed').waitFor();
  const prompts = model.requests.slice(asked).map(askedIn).join('\n');
  expect(prompts).toContain('Read /data/a/prices.csv and /here/others.csv');
  expect(prompts).toContain('api_key: my-own-key');

  await page.getByRole('button', { name: 'Back to Mini Apps' }).click();
  await choosePackage(page, file);
  // The package is the same file with its full wishes. Overwriting must neither drop the earlier
  // run nor bring back what was refused.
  await wizard.getByLabel('Overwrite (keep run history)').check();
  await click(page, 'Confirm import');
  await page.getByText('Mini App overwritten and updated').waitFor();
  await page.getByRole('button', { name: 'Desk' }).click();
  await page.locator('.runs .item').getByText('Completed').waitFor();
  // What was refused the first time stays refused.
  const { app: newer } = await elsewhere.read(`GET /${id}`);
  expect(newer.granted).toMatchObject({ network: true, knowledge: false, saveAs: 'ask' });
  expect(away.problems).toEqual([]);
});

test('a package starts nothing that the user has not allowed, and finds no data of a deleted app', async () => {
  // The package has a process for `darwin-arm64` only. Setting the platform makes it fit on
  // whatever machine the test runs.
  const env = { VANTREL_APP_PLATFORM: 'darwin-arm64' };
  await using workbench = await openWorkbench(withApps({ env }));
  const { page, backend } = workbench;
  const { write, folderOf } = appCalls(() => backend);
  // The service listens on the port that it finds in its environment, so the test doesn't need to
  // know the number.
  const server = `require('node:http').createServer((_, answer) => answer.end('Served')).listen(process.env.PORT, '127.0.0.1')`;
  const web = { id: 'web', kind: 'service', profile: 'node' };
  const manifest = {
    format: 'vantrel-app',
    formatVersion: 5,
    app: { id: 'desk', title: 'Desk' },
    ui: { type: 'web', source: 'runtime', renderer: 'iframe', entry: '/' },
    permissions: { fs: [{ path: '/opt/desk/../../home', access: 'read' }] },
    runtime: {
      primary: 'web',
      processes: [{ ...web, packages: { 'darwin-arm64': { entry: 'server.js' } } }],
    },
  };
  const file = join(backend.dataDir, 'desk.vnxapp');
  const content = {
    'manifest.json': JSON.stringify(manifest),
    'job.json': '{}',
    'runtime/server.js': server,
  };
  writeFileSync(file, await zip(content));
  // Data lies in the folder of `desk` although no app with this id is installed, as if one had
  // been deleted. After the import the file must be gone.
  write('desk', 'kv.json', '{}');

  await openScreen(page, 'Mini Apps');
  await choosePackage(page, file);
  await dialogOf(page).getByText('/home (Read)').waitFor();
  await dialogOf(page).getByText('Is this the same app?').waitFor();
  await dialogOf(page).getByLabel('Start declared resident processes').uncheck();
  await click(page, 'Confirm import');
  await page.getByText('Mini App imported').waitFor();
  expect(existsSync(join(folderOf('desk'), 'kv.json'))).toBe(false);

  // A locator is only a description until it is used, so it can be made before the app is open and
  // serves both visits.
  const served = page.frameLocator('[data-mini-app] iframe').frameLocator('iframe').getByText('Served');
  await page.getByRole('button', { name: 'Desk' }).click();
  await page.getByText('The local service is stopped, as you chose').waitFor();
  await page.getByRole('button', { name: 'Restart service' }).click();
  await served.waitFor();
  // From now on it starts with its page.
  await page.getByRole('button', { name: 'Back to Mini Apps' }).click();
  // The second visit needs no button. Restarting the service has replaced the choice that was made
  // at import.
  await page.getByRole('button', { name: 'Desk' }).click();
  await served.waitFor();
});

test('says why nothing can be made of a file, and how an import has ended that the user doesn’t wait for', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { page, backend } = workbench;
  const file = (name: string, content: string | Buffer) => {
    writeFileSync(join(backend.dataDir, name), content);
    return join(backend.dataDir, name);
  };
  const manifest = { format: 'vantrel-app', formatVersion: 3, app: { id: 'desk', title: 'Desk' } };
  const good = await zip({ 'manifest.json': JSON.stringify(manifest), 'job.json': '{}' });
  await openScreen(page, 'Mini Apps');
  // A zip archive has its directory at the end, so half of the file can't be opened as an archive
  // at all. The next case is a whole archive that merely lacks the manifest, and gets another
  // message.
  await choosePackage(page, file('torn.vnxapp', good.subarray(0, good.length / 2)));
  await page.getByText('Failed to parse the import package: The package is damaged').waitFor();
  await choosePackage(page, file('other.vnxapp', await zip({ 'readme.txt': 'Hello' })));
  await page.getByText('Failed to parse the import package: Invalid package format').waitFor();

  await choosePackage(page, file('desk.vnxapp', good));
  const answered = Promise.withResolvers<void>();
  // The request is held until `answered` resolves. So the import is surely still running when the
  // dialog is closed and the screen is changed.
  await page.route('**/api/apps/import/confirm', async route => {
    await answered.promise;
    await route.continue();
  });
  await click(page, 'Confirm import');
  await dialogOf(page).getByText('Importing...').waitFor();
  await page.keyboard.press('Escape');
  await dialogOf(page).waitFor({ state: 'detached' });
  await openScreen(page, 'Chat');
  // The request goes on only now, with the user already in the chat. The message must appear
  // there, since the dialog is gone.
  answered.resolve();
  await page.getByText('Mini App imported').waitFor();

  // The answer is lost, and the user tries again.
  await page.unroute('**/api/apps/import/confirm');
  await openScreen(page, 'Mini Apps');
  await choosePackage(page, file('desk.vnxapp', good));
  await page.route('**/api/apps/import/confirm', async route => {
    // `route.fetch()` really sends the request, so the backend installs the app. The abort after
    // it takes away just the answer, and the page sees a failed connection.
    await route.fetch();
    await route.abort();
  });
  await click(page, 'Confirm import');
  await page.getByText('Import failed: Network connection failed').waitFor();
  await page.unroute('**/api/apps/import/confirm');
  await click(page, 'Confirm import');
  await page.getByText('The app is installed, but verification was interrupted').waitFor();
  // One app comes from the import that was held back and one from the import whose answer was
  // lost. The repeated attempt must not add a third.
  expect((await backend.json('/api/apps')).apps).toHaveLength(2);
});

test('what an app may do changes at once, and stays as it was when that fails', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { page, backend } = workbench;
  const { read } = appCalls(() => backend);
  const permissions = { knowledge: true, agents: '*', clipboardImageRead: true, media: true, network: true };
  const ui = { type: 'web', source: 'remote', renderer: 'webview', entry: 'https://shop.example/' };
  const { id } = await read('POST ', { title: 'Desk', ui, permissions });
  // Reads the grants from the backend at each call, so a check can't be fooled by what the dialog
  // shows.
  const granted = async () => (await read(`GET /${id}`)).app.granted;
  await openScreen(page, 'Mini Apps');
  await page.getByRole('button', { name: 'Desk' }).click();
  await page.getByRole('button', { name: 'App permissions' }).click();
  const dialog = dialogOf(page);

  const knowledge = dialog.getByLabel('Query global knowledge');
  const camera = dialog.getByLabel('Use camera or microphone');
  await camera.waitFor();
  await page.route('**/permissions', route => route.abort());
  // This is a plain click, because `uncheck()` throws if the box isn't unchecked afterwards, and
  // here it is meant to jump back.
  await knowledge.click();
  await page.getByText('Network connection failed').first().waitFor();
  await camera.selectOption('Do not allow');
  // The selection changes first and falls back once the request has failed, so the old value is
  // polled for.
  await expect.poll(() => camera.inputValue()).toBe('allow');
  expect(await knowledge.isChecked()).toBe(true);

  await page.unroute('**/permissions');
  await knowledge.uncheck();
  await dialog.getByLabel('Chat with all agents').uncheck();
  await dialog.getByLabel('Read images').selectOption('Ask every time');
  await camera.selectOption('Do not allow');
  // The page says when the changes have arrived. Reading the grants before that could still find
  // the old ones.
  await dialog.getByText('Saved').waitFor();
  expect(await granted()).toMatchObject({ knowledge: false, clipboardImageRead: 'ask', media: 'deny' });
  expect(await granted()).not.toHaveProperty('agents');
});

test('a page may fetch as soon as the user has allowed it, and no longer than that', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { page, backend } = workbench;
  const { read, write } = appCalls(() => backend);
  const { id } = await read('POST ', { title: 'Rents', ui: { type: 'composed' } });
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html' };
  const show = 'text => document.body.append(text)';
  // The page fetches a single time, while it loads, and writes either the text or 'No'. A changed
  // result therefore means that it was loaded anew after the permission changed.
  const html = `<body><script>fetch('rent.json').then(answer => answer.text()).catch(() => 'No').then(${show})</script>`;
  write(id, ui.entry, html);
  write(id, 'ui-vendor/rent.json', '900');
  await read(`PUT /${id}/container`, { title: 'Rents', ui, permissions: { network: true } });
  await openScreen(page, 'Mini Apps');
  await page.getByRole('button', { name: 'Rents' }).click();
  await shownApp(page).getByText('900').waitFor();
  await page.getByRole('button', { name: 'App permissions' }).click();
  // The box is found by its position, so the permission for the network has to be the first
  // checkbox in the dialog.
  const network = dialogOf(page).getByRole('checkbox').first();
  await network.uncheck();
  await shownApp(page).getByText('No').waitFor();
  await network.check();
  await shownApp(page).getByText('900').waitFor();
});
