/*
 * Tests what happens at a single node of the map: batch runs over table rows, tables left by a
 * deleted node, closeouts by agents, edits made by user and agent together, and a backend that
 * dies during a run. Each test sets up nodes, jobs and tables through the backend's API, then
 * works in the page as a user would and compares what the page shows with what the API returns.
 * The model server's scripted replies, some held back by promises or waits, decide how far a run
 * gets at each moment.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { say, withModel } from '../testing/chat.ts';
import { addJob, askedIn, finish } from '../testing/jobs.ts';
import { addNodes, addTable, mapCalls } from '../testing/map.ts';
import { type ModelRequest, type ModelServer, startModelServer } from '../testing/modelServer.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * The name is matched in part here, so a dialog with a longer title is found too.
 */
const panel = (page: Page, name: string) => page.getByRole('dialog', { name });
const agentOnDuty = (page: Page) => page.getByRole('combobox', { name: 'Resident agent' });

/**
 * Goes from the side bar to the first business and from there to the node, then waits for the
 * node's panel. It takes the first match at each level, which suits tests that create one
 * business.
 */
async function openNode(page: Page, name: string): Promise<void> {
  await page.locator('.side').getByRole('button', { name: 'Business twin' }).click();
  await page.getByText('Business of').first().click();
  await page.locator('.layers').getByRole('button', { name }).first().press('Enter');
  await panel(page, name).waitFor();
}

const openRun = (page: Page) =>
  page.locator('.node-panel').getByRole('button', { name: 'Rate all' }).press('Enter');

/** The run that an agent is asked to take over; nothing in other requests. */
const closeoutIn = (request: ModelRequest) => /\[NODE_CLOSE ([^\]\s]+)\]/.exec(askedIn(request))?.[0];

/**
 * Every test here gets the agents "ada" and "ben" and a backend with the map switched on.
 */
function withMap(model: ModelServer) {
  const options = withModel(model, { agents: ['ada', 'ben'] });
  return {
    ...options,
    // Runs the model's own preparation first, then writes app.json whole, replacing any settings
    // already in it. The config folder must exist by then, as writeFileSync creates no folders.
    prepare(dataDir: string) {
      options.prepare?.(dataDir);
      writeFileSync(join(dataDir, 'config', 'app.json'), JSON.stringify({ features: { businessMap: true } }));
    },
  };
}

/**
 * Creates a library and then a reference to it within the business. The id returned is that of the
 * reference, not of the library; policies show the two as dataRefId and refId.
 */
async function addLibrary(backend: TestBackend, businessId: string, name: string) {
  const { id: refId } = await backend.json('/api/libraries', { body: { name } });
  return (await mapCalls(backend)('POST /data-refs', { businessId, kind: 'library', refId })).id as string;
}

test('a row that fails in a batch is told by its name, and opened from wherever that stands', async () => {
  await using model = await startModelServer();
  // A closeout is answered with its bare marker. The job itself gets a plain reply that is not
  // JSON, which is what makes the row fail once its output is mapped to a field.
  model.answerAlways(request => closeoutIn(request) ?? finish(request));
  await using workbench = await openWorkbench(withMap(model));
  const { page, backend, problems } = workbench;
  const call = mapCalls(backend);
  const [nodeId = ''] = await addNodes(backend, 'Rating');
  const job = await addJob(backend, [{ title: 'Rate' }], { title: 'Rate all', agent: 'ada' });
  const { id: tableId, ids } = await addTable(backend, nodeId, 'Films', [{ name: 'Title' }]);
  // Square brackets mean something in link markup, so this title shows whether the name reaches
  // the notification's link whole.
  await call(`POST /tables/${tableId}/rows`, { values: { [ids.Title!]: 'Up [2009]' } });
  await call('POST /mounts', { nodeId, itemType: 'agent', itemId: 'ben' });
  const { id: mountId } = await call('POST /mounts', { nodeId, itemType: 'workflow', itemId: job.id });
  // The mapping leads from the field's id to a key in the workflow's answer: "Title" is to be
  // filled from "title".
  await call(`PUT /mounts/${mountId}/table-config`, { tableId, outputMapping: { [ids.Title!]: 'title' } });
  const row = panel(page, 'Edit row');
  // Polls because the dialog can appear before its values are loaded. It closes the row and waits
  // until it is gone, so that the next call cannot pass on a dialog left from the last one.
  const seeRow = async () => {
    await expect.poll(() => row.getByLabel('Title').inputValue()).toBe('Up [2009]');
    await page.keyboard.press('Escape');
    await row.waitFor({ state: 'detached' });
  };

  await openScreen(page, 'Workflows');
  await call(`POST /tables/${tableId}/run-batch`, { mountId, returnToAgentId: 'ben' });
  await page.getByText('row Up [2009]: invalid JSON').waitFor();
  await button(page, 'Open row').press('Enter');
  await seeRow();
  // The text is the bare label, so the entry carries no unread count while the failure is being
  // dealt with on another screen.
  expect(await page.getByRole('navigation').getByTitle('Chat', { exact: true }).innerText()).toBe('Chat');

  await openScreen(page, 'Chat');
  await page.getByText('System Notifications').click();
  await page.getByRole('link', { name: 'Up [2009]' }).click();
  await seeRow();
  await page.keyboard.press('Escape');
  await page.locator('.layers').getByRole('button', { name: 'Rating' }).first().press('Enter');
  await openRun(page);
  // Within the run, the row is listed under its table's name and its own, not under an id.
  await button(page, 'Films · Up [2009]').press('Enter');
  await seeRow();
  expect(problems).toEqual([]);
});

test('when a node is deleted, another one takes over from its tables', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withMap(model));
  const { page, backend, problems } = workbench;
  const call = mapCalls(backend);
  const [orders = '', packing = ''] = await addNodes(backend, 'Orders', 'Packing');
  const fields = [{ name: 'Order' }, { name: 'State', type: 'select', options: ['new', 'packed'] }];
  const { id: tableId } = await addTable(backend, orders, 'Sold goods', fields);
  // "ben" is on duty at "Packing", the node that stays, so there is somebody to notify later.
  await call('POST /mounts', { nodeId: packing, itemType: 'agent', itemId: 'ben' });
  // The table was created at "Orders" and has to outlive it for the steps below.
  await call(`DELETE /nodes/${orders}`);

  await openNode(page, 'Packing');
  await button(page, '+ Input').click();
  // No table is chosen first: "Sold goods" is the only one, and the form must offer it although
  // its node is gone.
  await page.getByLabel('State', { exact: true }).selectOption('new');
  await button(page, 'Add').press('Enter');
  const notice = page.getByLabel('Notify the resident agent on arrival');
  await notice.click();
  // The click only starts the change, and the box may be ticked a little later, so its state is
  // polled.
  await expect.poll(() => notice.isChecked()).toBe(true);
  const hooks = async () => (await backend.json('/api/hooks?agentId=ben')).hooks;
  // Ticking the box creates one hook for "ben", limited to this table, so rows elsewhere do not
  // wake him.
  expect(await hooks()).toMatchObject([{ config: { filters: { tableId } }, enabled: true }]);

  await page.locator('.entries').getByRole('button', { name: 'Remove' }).click();
  await notice.waitFor({ state: 'detached' });
  // Removing the input has to remove its hook as well, or the agent would still be notified about
  // a table the node no longer reads.
  expect(await hooks()).toEqual([]);
  expect(problems).toEqual([]);
});

test('a workflow runs at a node, leaves a file, and is closed out by the second agent that is asked', async () => {
  await using model = await startModelServer();
  // Holds back the workflow's answer, so that the run is still going when the page is reloaded.
  const isLate = Promise.withResolvers<void>();
  let closeouts = 0;
  model.answerAlways(request => {
    const marker = closeoutIn(request);
    if (!marker) return [{ until: isLate.promise }, { text: String(finish(request)) }];
    // The counter is read before it goes up: the first closeout sees 0 and gets a useless reply,
    // the second sees 1 and gets a proper one with the marker.
    return closeouts++ > 0
      ? `${marker}\nstatus: complete\nmessage: All rows are handed over`
      : 'What is this?';
  });
  await using workbench = await openWorkbench(withMap(model));
  const { page, backend, problems } = workbench;
  const [nodeId = ''] = await addNodes(backend, 'Rating');
  const job = await addJob(backend, [{ title: 'Rate' }], { title: 'Rate all', agent: 'ada' });
  // The test writes the report itself, into the folder named after the job's id, where the node
  // later finds it as the workflow's file.
  const folder = join(backend.dataDir, 'app-data', job.id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'report.md'), '# Ratings');
  // The job was added through the backend. Seeing it listed here makes sure that the page knows it
  // before it is picked at the node.
  await openScreen(page, 'Workflows');
  await page.getByText('Rate all').first().waitFor();

  await openNode(page, 'Rating');
  await button(page, '+ Add').first().click();
  await page.getByRole('dialog').last().getByText('Rate all').click();
  await button(page, 'Run').waitFor();
  const isMounted = Promise.withResolvers<void>();
  // Placed after the workflow is mounted, this holds back the request that puts the agent on duty.
  // Until that is through, "Run" must stay disabled, or a run could start without the agent just
  // chosen.
  await page.route('**/api/map/mounts', async route => {
    await isMounted.promise;
    await route.continue();
  });
  await agentOnDuty(page).selectOption({ label: 'Agent ada · helper' });
  expect(await button(page, 'Run').isDisabled()).toBe(true);
  isMounted.resolve();
  // click waits for the button to be enabled, which happens once the released request is answered.
  await button(page, 'Run').click();
  await page.getByText('"Rate all" has started').waitFor();
  await openRun(page);
  await page.locator('.node-panel').getByText('Running').first().waitFor();
  // After a reload nothing is left in the page's memory, so the agent on duty and the running
  // workflow must come from the backend.
  await page.reload();
  await openNode(page, 'Rating');
  const stillOnDuty = page.getByRole('option', { name: 'Agent ada', selected: true });
  // An option in a closed select does not count as visible, so the default wait would time out;
  // being attached is enough.
  await stillOnDuty.waitFor({ state: 'attached' });
  await openRun(page);
  isLate.resolve();
  await page.getByText('Its reply does not say how the closeout went').waitFor();
  // The run's view has an agent select of its own, which comes last. Choosing "ben" there hands
  // the closeout to him after the reply to the first request could not be read.
  await agentOnDuty(page).last().selectOption({ label: 'Agent ben · helper' });
  await button(page, 'Retry / reassign').click();
  await page.getByText('All rows are handed over').waitFor();
  await page.getByText('Resident agent: Agent ben').waitFor();

  await button(page, 'Back to Rating').click();
  await page.getByText('Completed · closed out').waitFor();
  await button(page, 'report.md').press('Enter');
  await page.getByRole('heading', { name: 'Ratings' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByPlaceholder('Tell Agent ben').fill('Look at row 7');
  await page.keyboard.press('Enter');
  await page.getByText('Sent to Agent ben').waitFor();
  await openScreen(page, 'Chat');
  await page.getByRole('button', { name: /^Agent ben/ }).click();
  // The message reaches the agent with the names of the business and the node in front, so that he
  // knows what "row 7" refers to.
  await page.getByText('【Business of Rating·Rating】Look at row 7').last().waitFor();
  // The retry repeats only the closeout. A second run here would mean that the workflow had been
  // started again.
  expect((await mapCalls(backend)(`GET /nodes/${nodeId}/runs`)).runs).toHaveLength(1);
  expect(problems).toEqual([]);
});

test('an agent changes a node while the user edits it, and neither loses anything', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withMap(model));
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [nodeId = '', otherId = ''] = await addNodes(backend, 'Rating', 'Selling');
  const { businesses } = await call('GET ');
  const tents = await addLibrary(backend, businesses[0].id, 'Tents');
  await addLibrary(backend, businesses[0].id, 'Stoves');
  const { libraries } = await backend.json('/api/libraries');
  const states = { name: 'State', type: 'select', options: ['new', { value: 'sold', terminal: true }] };
  const leads = await addTable(backend, otherId, 'Leads', [{ name: 'Title' }, states]);
  const sales = await addTable(backend, otherId, 'Sales', [{ name: 'Title' }]);

  await openNode(page, 'Rating');
  await page.getByLabel('Add knowledge policy').selectOption({ label: 'Tents · Library' });
  // From here the user has two things open and unsaved: a knowledge policy with a query, and the
  // form for an output. The agent's changes arrive on top of both.
  await button(page, '+ Add').last().click();
  await page.getByLabel('Query / focus').fill('for two');
  await button(page, '+ Output').click();

  // The agent attaches by the library's own id, while the user's policy goes by the reference, so
  // both ways of naming a library are covered.
  const stoves = libraries.find(({ name }: { name: string }) => name === 'Stoves').id;
  const attach = { node_id: nodeId, kind: 'library', ref_id: stoves, mode: 'on_demand' };
  const consumes = JSON.stringify([{ table_id: leads.id, state: 'new' }]);
  // The first reply makes both tool calls in one turn; the second ends the turn with plain text.
  model.answer(
    [
      { toolCall: { name: 'attach_node_knowledge', arguments: attach } },
      { toolCall: { name: 'set_node_contract', arguments: { node_id: nodeId, consumes_json: consumes } } },
    ],
    'Done',
  );
  await say(backend, 'ada', 'Set up the rating');
  await page.getByText('Rows in "Leads" at "new"').waitFor();

  await page.getByLabel('Table', { exact: true }).selectOption({ label: 'Sales · Selling' });
  // Differs from what the agent set, which was "new" alone, so the final check can tell whether
  // the latest contract was kept.
  const taken = ['new', 'sold'].map(state => ({ tableId: leads.id, state }));
  let saves = 0;
  // Before the page's first save goes on, another contract is written directly to the backend, so
  // that save is based on an outdated one. The counter lets later saves pass untouched; without it
  // each retry would be overtaken again.
  await page.route('**/contract', async route => {
    if (route.request().method() === 'PUT' && saves++ === 0) {
      // Somebody is faster by a moment.
      await call(`PUT /nodes/${nodeId}/contract`, { contract: { consumes: taken } });
    }
    await route.continue();
  });
  await page.getByRole('dialog').last().getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByRole('dialog', { name: 'Add an output' }).waitFor({ state: 'detached' });
  expect((await call(`GET /nodes/${nodeId}/contract`)).contract).toMatchObject({
    consumes: taken,
    produces: [{ tableId: sales.id }],
  });
  // One save that came too late and one repeated on top of the newer contract. A single save would
  // mean that no conflict had been noticed.
  expect(saves).toBe(2);
  // The agent's new policy refreshes the list, and the query typed but not yet saved must survive
  // that.
  expect(await page.getByLabel('Query / focus').first().inputValue()).toBe('for two');
  await button(page, 'Save').click();
  await page.getByText('Knowledge policies saved').waitFor();
  // Saving adds the user's policy without dropping the one the agent attached in the meantime.
  expect((await call(`GET /nodes/${nodeId}/knowledge`)).policies).toMatchObject([
    { dataRefId: tents, mode: 'required', query: 'for two' },
    { refId: stoves, mode: 'on_demand' },
  ]);
});

test('a run that ends with its backend is shown as failed when that is back, and what was typed stays', async () => {
  await using model = await startModelServer();
  // The reply takes a minute, so the run cannot finish before the backend is stopped.
  model.answerAlways([{ wait: 60_000 }]);
  const options = withMap(model);
  await using workbench = await openWorkbench(options);
  const { page, backend } = workbench;
  const [nodeId = ''] = await addNodes(backend, 'Rating');
  const { id } = await addJob(backend, [{ title: 'Rate' }], { title: 'Rate all', agent: 'ada' });
  await mapCalls(backend)('POST /mounts', { nodeId, itemType: 'workflow', itemId: id });
  await mapCalls(backend)('POST /mounts', { nodeId, itemType: 'agent', itemId: 'ben' });
  await openNode(page, 'Rating');
  await agentOnDuty(page).selectOption({ label: 'Agent ben' });
  // Left unsent on purpose: this draft is what must still be there at the end.
  await page.getByPlaceholder('Tell Agent ben').fill('Look at row 7');
  await button(page, 'Run').click();
  await openRun(page);
  await page.locator('.node-panel').getByText('Running').first().waitFor();
  // "Running" may show before the model is asked. Waiting for the request makes sure that the
  // backend dies in the middle of the work.
  await waitUntil(() => model.requests.length > 0);

  // SIGKILL cannot be caught, so the old process has no chance to record how the run ended.
  await backend.stop('SIGKILL');
  // The same data folder holds the unfinished run, and the same port lets the open page reconnect
  // without a reload, which would lose the draft. The folder is already set up, so prepare is
  // switched off; it has to come after the spread to take effect.
  await using _again = await startBackend({
    ...options,
    prepare: undefined,
    dataDir: backend.dataDir,
    env: { ...options.env, PORT: new URL(backend.url).port },
  });
  // The new backend knows the run only from the stored data and must mark it as failed, or it
  // would be shown as running for good.
  await page.locator('.node-panel').getByText('Failed').first().waitFor();
  await button(page, 'Back to Rating').click();
  expect(await page.getByPlaceholder('Tell Agent ben').inputValue()).toBe('Look at row 7');
});
