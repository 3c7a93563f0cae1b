/*
 * Takes one business through export, import and publishing in a real browser, next to a company
 * server. The test sets the business up through the map API, works the screens by key, and reads
 * the outcome back from the backend or from the company server's store. The steps build on each
 * other: the exported file is what gets imported, the imported copy is what gets published, and
 * the second publication becomes a new version of the first. Midway the backend is killed and a
 * second one takes over its data directory and port while the page stays open.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join as joinPath } from 'node:path';
import type { FileChooser, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startBackend } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { startCompanyServer } from '../testing/companyServer.ts';
import { join, shareTwins } from '../testing/companyTwins.ts';
import { zip } from '../testing/files.ts';
import { addNodes, mapCalls, showMap } from '../testing/map.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Several buttons may share a name; the last in the document gets the key, since Playwright
 * refuses to act on more than one match.
 */
const press = (page: Page, name: string) => button(page, name).last().press('Enter');

/**
 * Two documents are needed: the business refers to `rules`, and the import later puts `guide` in
 * its place.
 */
function prepare(dataDir: string): void {
  showMap(dataDir);
  for (const name of ['rules', 'guide']) {
    const folder = joinPath(dataDir, 'docs', name);
    mkdirSync(folder, { recursive: true });
    writeFileSync(joinPath(folder, 'README.md'), `# House ${name}`);
  }
}

test('a business leaves as a package, comes back beside itself, and goes to the team in two versions', async () => {
  await using company = await startCompanyServer();
  const shared = shareTwins(company);
  await using workbench = await openWorkbench({ prepare });
  const { page, backend } = workbench;
  const map = mapCalls(backend);
  const [nodeId] = await addNodes(backend, 'Ask');
  const businessOf = async (name: string) =>
    (await map('GET ')).businesses.find((business: { name: string }) => business.name === name);
  const { id: businessId } = await businessOf('Business of Ask');
  await map('POST /mounts', { nodeId, itemType: 'agent', itemId: 'agent-101-gongzuo', alias: 'Asker' });
  await map('POST /data-refs', { businessId, kind: 'kb', refId: 'rules' });
  await map('POST /tables', { nodeId, name: 'Questions', fields: [{ name: 'Text', type: 'text' }] });

  await openScreen(page, 'Business Twin');
  await press(page, 'Business of Ask');
  await press(page, 'Share / Publish');
  await page.getByText('1 node · 1 business table · 1 capability').waitFor();
  expect(await page.getByRole('radio').count()).toBe(1);
  // The spaces are there on purpose: the file name below must have the version without them.
  await page.getByLabel('Version', { exact: true }).fill(' 1.2.0 ');
  // The wait has to be in place before the key is pressed, or a quick download would be missed.
  const [download] = await Promise.all([page.waitForEvent('download'), press(page, 'Export .vnxmap')]);
  expect(download.suggestedFilename()).toBe('Business_of_Ask-1.2.0.vnxmap');
  const file = joinPath(backend.dataDir, 'business.vnxmap');
  await download.saveAs(file);

  await press(page, 'Back to all businesses');
  // `opened` is not awaited until the button is pressed, because the chooser comes only from that
  // press.
  const choose = async (chosen: Parameters<FileChooser['setFiles']>[0]) => {
    const opened = page.waitForEvent('filechooser');
    await press(page, 'Import business package');
    await (await opened).setFiles(chosen);
  };
  await choose({ name: 'other.vnxmap', mimeType: '', buffer: await zip({ 'a.txt': 'A' }) });
  await page.getByText('The package holds what no package may hold: a.txt').waitFor();
  await choose(file);
  await page.getByText('A business named "Business of Ask" already exists').waitFor();
  // The name is taken, so the dialog must not go on until another one is filled in.
  expect(await button(page, 'Next').isDisabled()).toBe(true);
  await page.getByLabel('Imported business name').fill('Copy');
  await page.keyboard.press('Enter');
  // The alias `Asker` stays, but another agent stands behind it from here on; the mounts read from
  // the copy confirm both.
  await page.getByLabel('Asker').selectOption('agent-102-zhixing');
  await page.getByLabel('House rules').selectOption('guide');
  await press(page, 'Next');
  await page.getByText('Whenever there is something new in: Questions').waitFor();
  await page.getByLabel('Let them start on their own').press('Space');
  await page.getByLabel('I have read and confirm').press('Space');

  // The backend ends now, and comes back with what the user has prepared.
  await backend.stop('SIGKILL');
  // With no backend this attempt must fail inside the dialog, which keeps the choices for the
  // second press.
  await press(page, 'Confirm import');
  await page.locator('.dialog [role=alert]').waitFor();
  // The page still sends its requests to the old address, so the second backend must listen on the
  // same port.
  const env = { PORT: new URL(backend.url).port };
  await using second = await startBackend({ dataDir: backend.dataDir, env });
  await press(page, 'Confirm import');
  await page.getByRole('heading', { name: 'Copy' }).waitFor();
  const copy = (await mapCalls(second)('GET ')).businesses.find(
    ({ name }: { name: string }) => name === 'Copy',
  );
  expect(copy.pipelines[0].nodes[0].mounts).toMatchObject([{ item_id: 'agent-102-zhixing', alias: 'Asker' }]);
  const { hooks } = await second.json('/api/hooks?agentId=agent-102-zhixing');
  expect(hooks).toMatchObject([{ origin: `auto:${copy.pipelines[0].nodes[0].id}`, enabled: false }]);
  const { refs } = await mapCalls(second)(`GET /businesses/${copy.id}/refs`);
  expect(refs).toMatchObject([{ kind: 'kb', ref_id: 'guide' }]);

  await join(second, company);
  // `choose` runs once the team is selected and before the publication, so each call can fill in
  // what differs.
  const publish = async (choose: () => Promise<unknown>) => {
    await press(page, 'Share / Publish');
    await page.getByRole('radio', { name: 'Company team' }).press('Space');
    await choose();
    await press(page, 'Publish to team');
    await page.getByText('Export independent copy').waitFor();
  };
  await publish(() => page.getByLabel('Display name').fill('For all'));
  await press(page, 'Back to all businesses');
  await button(page, 'Copy').first().press('Enter');
  await publish(async () => {
    await page.getByLabel('Publish as a new version').press('Space');
    await page.getByText('Active version 1.0.0', { exact: true }).waitFor();
    await page.getByLabel('Version', { exact: true }).fill('1.1.0');
  });
  // Two publications must give one twin with two releases, not two twins.
  const [twin] = [...shared.twins.values()];
  expect(shared.twins.size).toBe(1);
  expect(twin).toMatchObject({ name: 'For all', audience: { scope: 'customer', teamIds: [] } });
  expect(twin!.releases.map(({ version }) => version)).toEqual(['1.0.0', '1.1.0']);
});
