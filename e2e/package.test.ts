/*
 * Packs the application for Linux into a temporary folder, starts the packed program next to a
 * local model server and uses it through its page, its HTTP interface and its menu. The steps
 * build on one another: the unpacked folder supplies the program, the company and weights folders
 * reach it through its environment, and the page's address leads to the interface for libraries.
 * It is one long test, so the slow packing is done once for all these checks.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempDisposableSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withModel } from '../testing/chat.ts';
import { MEMBER } from '../testing/companyServer.ts';
import { clickMenu, startDesktop, waitPatiently } from '../testing/desktop.ts';
import { writeEmbeddingModels } from '../testing/embeddingModels.ts';
import { pdf, scan } from '../testing/files.ts';
import { startModelServer } from '../testing/modelServer.ts';

/** Packing writes more than a hundred megabytes. */
const PATIENT = { timeout: 180_000 };

test('the packed application brings all that its backend needs', PATIENT, async () => {
  // What is declared with using is given up in reverse order at the end of the test, also when it
  // fails: first the desktop, then the model server, and this folder last. The program is thus let
  // go before its own files are removed.
  using folder = mkdtempDisposableSync(join(tmpdir(), 'vantrel-package-'));
  const output = `--config.directories.output=${folder.path}`;
  // If the command can't even be started, status is null and not 0, so the next line fails in that
  // case as well.
  const packed = spawnSync('electron-builder', ['--linux', 'dir', output], { encoding: 'utf8' });
  expect(packed.status, packed.stdout + packed.stderr).toBe(0);
  const application = join(folder.path, 'linux-unpacked');
  // The help opens without a backend, and without the other file no update could be downloaded.
  const resources = readdirSync(join(application, 'resources'));
  expect(resources).toEqual(expect.arrayContaining(['app-update.yml', 'help-offline.html']));

  const company = join(folder.path, 'company');
  mkdirSync(company);
  writeFileSync(
    join(company, 'member.json'),
    JSON.stringify({ ...MEMBER, server_url: 'http://127.0.0.1:9' }),
  );
  const weights = join(folder.path, 'weights');
  writeEmbeddingModels(weights);
  await using model = await startModelServer();
  model.answerAlways('Hello from the model.');
  const { prepare } = withModel(model, { agents: ['ann'], viaGateway: true });
  await using desktop = await startDesktop({
    program: join(application, 'vantrel'),
    env: {
      VANTREL_ENV: '',
      VANTREL_MODELS_DIR: weights,
      VANTREL_ENTERPRISE_CONFIG: company,
    },
    prepare,
  });
  const page = await desktop.workbench();
  await page.getByText('Work Assistant').first().waitFor();
  await page.getByText('Agent ann').first().click();
  await page.keyboard.type('Hello');
  await page.keyboard.press('Enter');
  await page.getByText('Hello from the model.').first().waitFor();

  // The path starts with a slash, so of the page's address just the origin is kept. The HTTP
  // status isn't looked at: an error shows up when the body doesn't match what is expected.
  const post = async (path: string, body: object): Promise<any> => {
    const headers = { 'Content-Type': 'application/json' };
    const url = new URL(`/api/libraries${path}`, page.url());
    return (await fetch(url, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  const { id } = await post('', { name: 'Scans' });
  const files = join(desktop.dataDir, 'libraries', id, 'raw');
  // The file is put straight into the library's folder on disk, not uploaded, so auto-index has to
  // discover it there. Exactly one indexed file is expected.
  mkdirSync(files, { recursive: true });
  writeFileSync(join(files, 'scan.pdf'), pdf([scan('The harbour opens at six')]));
  expect(await post(`/${id}/auto-index`, {})).toMatchObject({ indexed: 1 });
  const { entries } = await post(`/${id}/search`, { query: 'harbour', queryType: 'semantic' });
  expect(entries).toMatchObject([{ contentSummary: 'The harbour opens at six' }]);

  await waitPatiently(() => existsSync(join(desktop.dataDir, 'enterprise-setup-done.json')));
  await clickMenu(desktop.app, 'menu', 'Help', 'Check for Updates…');
  await waitPatiently(() =>
    desktop.output().includes('[Box] Update Check Failed: Could not check for updates: This copy'),
  );
});
