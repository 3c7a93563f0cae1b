/*
 * Drives a browser against a running backend and checks what the user is told when the company's
 * key, the company's server or the backend itself lets them down. The tests bring their servers up
 * with "await using", so these are disposed of in reverse order when a test ends, the workbench
 * before the servers it talks to. Trouble is made at its source: in the state of the company's
 * channel, in the health report on its way to the page, or by killing the backend. The outcome is
 * mostly read off the page, where waiting for a text is itself the check.
 */
import { expect, test } from 'vitest';
import { startBackend } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { say, withModel } from '../testing/chat.ts';
import { MEMBER, startCompanyServer } from '../testing/companyServer.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { OFFICIAL_KEY, offerChannel } from '../testing/officialChannel.ts';

test("the user binds the company's key, and hears why its models can't be used, in the chat too", async () => {
  await using company = await startCompanyServer();
  const channel = offerChannel(company);
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  await backend.json('/api/company/member', { body: { ...MEMBER, server_url: company.url } });

  await page.getByRole('button', { name: 'Details' }).click();
  const key = page.getByLabel('Official Key issued by your administrator');
  await key.fill('sk of nobody');
  await key.press('Enter');
  await page.getByText('The official Key format is invalid').waitFor();
  // A refused key stays in the field, so that it can be corrected instead of typed again.
  expect(await key.inputValue()).toBe('sk of nobody');
  await key.fill(OFFICIAL_KEY);
  await key.press('Enter');
  await page.getByText('Key ···abc123').waitFor();
  await page.getByText('1,000').waitFor();

  // The administrator hands out another one.
  Object.assign(channel.state.keys[0]!, { blocked: true, blocked_reason: 'key_disabled' });
  await page.getByRole('button', { name: 'Sync now' }).click();
  // While the bound key is blocked, the user needs the field to enter another one.
  await key.waitFor();

  // The key is no longer blocked, but 5 of 5 used leaves nothing for today, so the page has to
  // give another reason than before.
  Object.assign(channel.state.keys[0]!, { blocked: false, daily_limit: 5, daily_used: 5 });
  await page.getByRole('button', { name: 'Sync now' }).click();
  // A locator is looked up anew at every use, so this one finds the sentence here and, through
  // last(), in the chat further down.
  const reason = page.getByText('Today’s quota is exhausted.');
  await reason.waitFor();
  await page.getByRole('button', { name: 'LLM', exact: true }).click();
  await page.locator('.entry', { hasText: 'Fine' }).waitFor();

  await backend.json('/api/crewai/config', { body: { activeLlmId: 'official:ep-1' } });
  await openScreen(page, 'Chat');
  await page.getByRole('textbox').last().fill('Hello');
  await page.keyboard.press('Enter');
  await reason.last().waitFor();
});

test('a silent company server holds up one request of the page, however often the user looks', async () => {
  await using company = await startCompanyServer();
  // A script that does nothing leaves the request without an answer.
  offerChannel(company).script = () => {};
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await backend.json('/api/company/member', { body: { ...MEMBER, server_url: company.url } });
  const syncs: string[] = [];
  page.on('request', request => {
    if (request.url().endsWith('/api/token/sync')) syncs.push(request.url());
  });
  // Eight visits that each started a sync would be eight requests; the check below lets through
  // three at the most.
  for (let visit = 0; visit < 8; visit++) {
    // The wait begins before the click, since an answer that came in between would be missed.
    const status = page.waitForResponse('**/api/token/status');
    await page.getByRole('button', { name: 'Details' }).click();
    await status;
    await page.getByRole('button', { name: 'Web Search', exact: true }).click();
  }
  // It is given up after a while, which a slow machine may reach.
  expect(syncs.length).toBeLessThan(4);
});

test('the cards tell what is wrong, also when the backend is gone', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { page, backend } = workbench;
  const card = (name: string) => page.locator('.part', { hasText: name });
  // The real report is fetched and changed in one component, so the page handles a complete answer
  // in which one part is down.
  await page.route('**/health/detailed', async route => {
    const response = await route.fetch();
    const report: any = await response.json();
    Object.assign(report.components.runtime, { status: 'down', ready: false });
    await route.fulfill({ response, json: { ...report, status: 'degraded' } });
  });
  await page.reload();
  await page.getByText('Degraded').waitFor();
  await page.getByRole('button', { name: 'Details' }).click();
  await card('Agent Runtime').getByText('Not ready').waitFor();

  await page.unroute('**/health/detailed');
  // Nothing is clicked or reloaded here: the page has to ask for the report again by itself.
  await card('Agent Runtime').waitFor({ state: 'detached' });
  // SIGKILL can't be caught, so the backend has no chance to take its leave and the page must
  // notice the silence.
  await backend.stop('SIGKILL');
  await page.getByText("The backend doesn't answer. Its last report is from").waitFor();
  await card('Node.js').getByText('No answer').waitFor();
  await card('Database').getByText('Unknown').waitFor();

  // The same port and data directory let the page that is still open find the new process at the
  // old address.
  await using again = await startBackend({
    dataDir: backend.dataDir,
    env: { PORT: new URL(backend.url).port },
  });
  await card('Database').getByText('Type: sqlite3').waitFor();
  // The log goes on by itself too.
  await page.getByText('0 log entries').waitFor();
  await say(again, 'agent-001', 'Good morning');
  const entry = page.locator('.log__row', { hasText: 'Good morning' });
  await entry.press('Enter');
  await page.getByText('Source: Dashboard').waitFor();
  // Enter on the row has moved the focus into the details. Enter on whatever has it now must bring
  // it back to the same row.
  await page.locator(':focus').press('Enter');
  expect(await page.locator(':focus').innerText()).toContain('Good morning');
  await page.locator('.log__row', { hasText: 'Agent agent-001' }).getByText('Hello.').waitFor();
});
