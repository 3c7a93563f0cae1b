/*
 * Drives the business map through a browser page, with a scripted model server answering for the
 * agents. The first test builds a business largely by keyboard, gives one node a workflow, an
 * agent and an output table, runs it, and then starts the next node from the chat. The second
 * changes the same map through the page and the backend's API in turns, and checks that neither
 * side undoes the other. Steps wait for what the step before them puts on the page, so their order
 * matters.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, askedIn, finish } from '../testing/jobs.ts';
import { addNodes, mapCalls, showMap } from '../testing/map.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * Without exact, Playwright matches any part of a name and ignores case, so "Add" would also find
 * "+ Add" and "+ Add field".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/** Names what a dialog asks for, by keyboard alone. */
async function enter(page: Page, name: string): Promise<void> {
  // Nothing clicks the input: the keys go to whatever has the focus, so this works only when the
  // dialog puts the focus there itself.
  await page.getByPlaceholder('Enter a name').waitFor();
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

test('the user draws a business, hands work from node to node, and lets agents do it', async () => {
  await using model = await startModelServer();
  // A closeout request carries a [NODE_CLOSE ...] marker, and the reply has to repeat it whole
  // with a status. Other requests get the ordinary answer for a job.
  model.answerAlways(request => {
    const closeout = /\[NODE_CLOSE [^\]]+\]/.exec(askedIn(request));
    return closeout ? `Taken over.\n${closeout[0]}\nstatus: complete\nmessage: All is well` : finish(request);
  });
  const options = withModel(model, { agents: ['ann'] });
  await using workbench = await openWorkbench({
    ...options,
    // This replaces the prepare that came with the spread options, so it has to call that one
    // itself before it shows the map.
    prepare(dataDir) {
      options.prepare?.(dataDir);
      showMap(dataDir);
    },
  });
  const { page, backend, problems } = workbench;
  await addJob(backend, [{ title: 'Compare' }], { title: 'Score', agent: 'ann' });

  await button(page, 'Business Twin').press('Enter');
  await button(page, '+ New business').press('Enter');
  await enter(page, 'Tents');
  await button(page, 'Tents').press('Enter');
  // The first name in a list is the pipeline and the rest are its nodes: "Launch" gets "Choose"
  // and "Order", "Review" gets "Look back".
  for (const [pipeline, ...nodes] of [
    ['Launch', 'Choose', 'Order'],
    ['Review', 'Look back'],
  ] as const) {
    await button(page, '+ Add pipeline').press('Enter');
    await enter(page, pipeline);
    await page.getByText(pipeline).waitFor();
    for (const node of nodes) {
      // Each pipeline has its own "+ Node" button. The last belongs to the pipeline just added;
      // the first would put "Look back" into "Launch".
      await button(page, '+ Node').last().press('Enter');
      await enter(page, node);
      await button(page, node).waitFor();
    }
  }

  await button(page, 'Choose').press('Enter');
  await button(page, '+ Add').first().click();
  await page.getByRole('option', { name: 'Score' }).click();
  await page.getByLabel('Resident agent', { exact: true }).selectOption('agent:ann');

  await button(page, '+ Output').click();
  await button(page, 'No fitting table? Create one').press('Enter');
  await page.getByLabel('Table name').fill('Products');
  await page.getByLabel('Field name').fill('Name');
  await button(page, '+ Add field').press('Enter');
  await page.getByLabel('Field name').last().fill('State');
  await page.getByLabel('Type').last().selectOption('Select');
  await button(page, '+ Add state').press('Enter');
  // Adding a state must move the focus to its new input, since the name is typed without a click.
  await page.keyboard.type('chosen');
  await button(page, 'Create').press('Enter');
  await button(page, 'Products').first().press('Enter');
  await button(page, 'New row').press('Enter');
  await page.getByRole('textbox', { name: 'Name' }).fill('Dome');
  await button(page, 'chosen').press('Enter');
  await button(page, 'Create').press('Enter');
  await page.getByText('Dome').waitFor();
  // The Escape below has to reach the view behind the row form, so the form must be gone first.
  await page.getByRole('textbox', { name: 'Name' }).waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');

  await page.getByTitle('Open adjacent-node handoff').first().press('Enter');
  await button(page, 'Add').press('Enter');
  await page.getByLabel('Hand off at').selectOption('chosen');
  // The row "Dome" was created at "chosen", the state picked for the handoff, so exactly one row
  // waits for "Order".
  await page.getByText('1 row waiting').waitFor();
  await page.keyboard.press('Escape');

  await button(page, 'Choose').press('Enter');
  await button(page, 'Run').press('Enter');
  await page.getByText('closed out').waitFor();

  await openScreen(page, 'Chat');
  await page.getByRole('button', { name: 'Agent ann' }).first().click();
  await page.getByPlaceholder('Type a message').fill('/twin');
  await page.keyboard.press('Enter');
  await page.getByText('Tents / Order').click();
  await page.locator('.bubble', { hasText: 'Start business twin "Tents / Order"' }).waitFor();
  // The chat bubble shows a short text, while the model must be sent the node with its id. That
  // request may arrive after the bubble appears, hence the wait.
  await waitUntil(() => model.requests.some(request => askedIn(request).includes('环节：Order（nodeId: ')));
  expect(problems).toEqual([]);
});

test("agents change the map while the user does, and take nothing out of the user's hands", async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [nodeId = ''] = await addNodes(backend, 'Choose', 'Order');
  const [business] = (await call('GET ')).businesses;
  await button(page, 'Business Twin').press('Enter');
  await button(page, business.name).press('Enter');

  // The actions menu stays open while the description changes underneath. The Enter that follows
  // must still hit the focused menu item and open the name dialog.
  await page.getByTitle('Node actions').first().press('Enter');
  await call(`PATCH /nodes/${nodeId}`, { description: 'Finds what sells' });
  await page.getByText('Finds what sells').waitFor();
  await page.keyboard.press('Enter');
  await page.getByPlaceholder('Enter a name').fill('Select');
  // Now the dialog holds an unsaved "Select". The second change must neither close it nor reset
  // its input.
  await call(`PATCH /nodes/${nodeId}`, { description: 'Finds what sells well' });
  await page.getByText('Finds what sells well').waitFor();
  await page.keyboard.press('Enter');
  await button(page, 'Select').waitFor();
  const [node] = (await call('GET ')).businesses[0].pipelines[0].nodes;
  // The user's name and the agent's latest description both stand, so renaming must not write back
  // an older description.
  expect(node).toMatchObject({ name: 'Select', description: 'Finds what sells well' });

  await button(page, 'Select').press('Enter');
  // The business goes while one of its nodes is open. The page has to say so and still offer a way
  // to start a new one.
  await call(`DELETE /businesses/${business.id}`);
  await page.getByText('This business was deleted').waitFor();
  await button(page, '+ New business').waitFor();
});
