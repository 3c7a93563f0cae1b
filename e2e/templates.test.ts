import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { toPlandeckMd } from '../server/shared/rules/plandeckMarkdown/index.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { type CompanyServer, startCompanyServer } from '../testing/companyServer.ts';
import { join } from '../testing/companyTwins.ts';
import { zip } from '../testing/files.ts';
import { offerTemplates, type Template } from '../testing/templates.ts';

/** The screens in the navigation have names that types of templates have, too. */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last();
const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name });
const workflow = [{ index: 1, name: 'Ask', description: 'Whoever knows' }];
const cardText = (id: string, name: string, agent: string) => toPlandeckMd({ id, name, agent, workflow });

/** A company with one template of each type; the card has the id that everybody's first one has. */
async function offerAll(company: CompanyServer) {
  const gallery = offerTemplates(company, [
    { id: 'ada', type: 'agent', name: 'Ada', content_json: '{"role":"Writer","goal":"Short letters"}' },
    { id: 'offer', type: 'plandeck', name: 'Offer', content_md: cardText('PD-001', 'Offer', 'agent-104') },
    { id: 'guide', type: 'doc', name: 'Guide', content_md: '# Guide', tags: 'style, words' },
    { id: 'tea', type: 'library', name: 'Tea', content_json: { file_size: 1536 } },
    { id: 'desk', type: 'app', name: 'Desk', file_size: 2048, version: '1.2' },
  ]);
  const library = { id: 'lib-tea', name: 'Tea' };
  gallery.packages.tea = await zip({
    'manifest.json': JSON.stringify({ format: 'vantrel-library', version: 1, library }),
    'libraries/lib-tea/raw/a.txt': 'Oolong',
  });
  const app = { id: 'app-desk', title: 'Desk' };
  const manifest = { format: 'vantrel-app', formatVersion: 3, app };
  gallery.packages.desk = await zip({ 'manifest.json': JSON.stringify(manifest), 'job.json': '{}' });
  return gallery;
}

test('a user brings in what the company offers, and sees later what was imported', async () => {
  await using company = await startCompanyServer();
  const gallery = await offerAll(company);
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const own = { markdown: cardText('PD-001', 'My tea', 'agent-101-gongzuo') };
  await backend.json('/api/plandecks/import', { body: own });
  await openScreen(page, 'Templates');
  await page.getByText('No templates').waitFor();
  await join(backend, company);
  await button(page, 'Refresh').press('Enter');

  const bringIn = async (type: string, name: string) => {
    await button(page, type).press('Enter');
    await card(page, name).getByRole('button', { name: 'Import' }).press('Enter');
    await page.getByText(`"${name}" imported`).waitFor();
    await card(page, name).getByText('Imported', { exact: true }).waitFor();
  };
  await bringIn('Agent', 'Ada');
  await bringIn('Plandeck', 'Offer');
  await page.getByText('"Offer" has no Agent bound yet').waitFor();
  await bringIn('Knowledge Document', 'Guide');
  await bringIn('Library', 'Tea');
  const { plandecks } = await backend.json('/api/plandecks');
  expect(plandecks).toMatchObject([
    { id: 'PD-002', name: 'Offer', agent: '' },
    { id: 'PD-001', name: 'My tea', agent: 'agent-101-gongzuo' },
  ]);

  await page.reload();
  await openScreen(page, 'Templates');
  // There is a screen of the same name as the kind.
  await button(page, 'Refresh').waitFor();
  await button(page, 'Library').press('Enter');
  await card(page, 'Tea').getByText('Imported', { exact: true }).waitFor();
  await card(page, 'Tea').getByText('1.5 KB · v1.0').waitFor();
  await card(page, 'Tea').getByRole('button', { name: 'Import' }).press('Enter');
  await page.getByText('was already imported').waitFor();
  await button(page, 'Continue').press('Enter');
  await page.getByText('A library named "Tea" already exists').waitFor();
  await page.keyboard.press('Escape');
  await card(page, 'Tea').getByRole('button', { name: 'Import', exact: true }).waitFor();
  expect(await page.getByText('"Tea" imported').count()).toBe(0);
  expect(gallery.imports.map(({ id }) => id)).toEqual(['ada', 'offer', 'guide', 'tea']);

  await openScreen(page, 'Knowledge');
  await page.getByText('Guide').first().waitFor();
  await openScreen(page, 'Library');
  await page.getByText('Tea').first().waitFor();
  await openScreen(page, 'Agents');
  await page.getByText('Ada').first().waitFor();
});

test('a workflow comes with the cards of its steps, and names the steps whose cards are gone', async () => {
  await using company = await startCompanyServer();
  const steps = [
    { title: 'Ask', plandeckId: 'offer' },
    { title: 'Check', type: 'review', plandeck_id: 'offer', transitions: { fail: '1' } },
    { title: 'Send', plandeckId: 'gone' },
  ];
  const content_json = { agent: 'agent-104', steps };
  // The list may know less of a template than the template says itself.
  const report: Template = { id: 'report', type: 'doc', name: 'Report', content_json };
  const offer: Template = {
    ...{ id: 'offer', type: 'plandeck', name: 'Offer' },
    content_md: cardText('PD-001', 'Offer', 'agent-104'),
  };
  offerTemplates(company, [report, offer]);
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await join(backend, company);
  await openScreen(page, 'Templates');
  await button(page, 'Knowledge Document').press('Enter');
  await card(page, 'Report').waitFor();
  report.type = 'workflow';
  await card(page, 'Report').getByRole('button', { name: 'Import' }).press('Enter');
  await page.getByText('could not be imported: Send.').waitFor();
  const { jobs } = await backend.json('/api/jobs');
  const answer = await backend.json(`/api/jobs/${jobs[0].id}/steps`);
  expect(answer.steps).toMatchObject([
    { title: 'Ask', plandeckId: 'PD-001' },
    { title: 'Check', plandeckId: 'PD-001', transitions: JSON.stringify({ fail: answer.steps[0].id }) },
    { title: 'Send', plandeckId: null },
  ]);
});

test('a user takes in an app of the company, or thinks better of it', async () => {
  await using company = await startCompanyServer();
  const gallery = await offerAll(company);
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await join(backend, company);
  await openScreen(page, 'Templates');
  await button(page, 'Mini App').press('Enter');
  await card(page, 'Desk').getByText('2.0 KB · v1.2').waitFor();
  const openWizard = () => card(page, 'Desk').getByRole('button', { name: 'Import' }).press('Enter');
  await openWizard();
  await button(page, 'Cancel').press('Enter');
  await openWizard();
  await button(page, 'Confirm import').press('Enter');
  await page.getByText('switch on “Mini Apps” in the menu').waitFor();
  await card(page, 'Desk').getByText('Imported', { exact: true }).waitFor();
  expect(gallery.imports).toMatchObject([{ id: 'desk', template_name: 'Desk', template_type: 'app' }]);
  expect(await backend.json('/api/apps')).toMatchObject({ apps: [{ id: 'app-desk', title: 'Desk' }] });
});

test('says why nothing can be shown, and asks nothing while the user is elsewhere', async () => {
  await using company = await startCompanyServer();
  const gallery = await offerAll(company);
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await join(backend, company);
  gallery.script = (_req, res) =>
    res.writeHead(401, { 'Content-Type': 'application/json' }).end('{"message":"Your device was removed"}');
  await openScreen(page, 'Templates');
  await page.getByText('Your device was removed').waitFor();
  gallery.script = (_req, res) => res.end('<h1>Log in</h1>');
  await button(page, 'Retry').press('Enter');
  await page.getByText('isn’t a list of templates').waitFor();
  gallery.script = null;
  await button(page, 'Retry').press('Enter');
  await card(page, 'Ada').waitFor();

  gallery.script = (_req, res) => res.writeHead(503).end('{"message":"Back at noon"}');
  await button(page, 'Refresh').press('Enter');
  await page.getByText('Failed to fetch remote templates: Back at noon').waitFor();
  await card(page, 'Ada').waitFor();

  gallery.script = null;
  await backend.json('/api/libraries/import-vnxlib', { body: formWith(gallery.packages.tea!) });
  const answered = Promise.withResolvers<void>();
  const download = company.routes['/api/templates*']!;
  company.routes['/api/templates*'] = async (req, res, body) => {
    if (req.url?.includes('/download')) await answered.promise;
    return download(req, res, body);
  };
  await button(page, 'Library').press('Enter');
  await card(page, 'Tea').getByRole('button', { name: 'Import' }).press('Enter');
  await openScreen(page, 'Chat');
  await page.getByTitle('A library is being imported').waitFor();
  const refused = page.waitForResponse(response => response.status() === 409);
  answered.resolve();
  await refused;
  expect(await page.getByRole('dialog').count()).toBe(0);
  await openScreen(page, 'Templates');
  await page.getByText('A library named "Tea" already exists').waitFor();
});

function formWith(content: Buffer): FormData {
  const form = new FormData();
  form.append('file', new Blob([new Uint8Array(content)]), 'tea.vnxlib');
  return form;
}
