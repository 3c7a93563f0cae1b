/*
 * Drives the card screen in a browser and checks what the page shows as well as what the backend
 * has stored. Most tests put cards in over HTTP, act on the page through accessible names, wait
 * for a text that shows the step has arrived, and then read the card back over HTTP. Changes sent
 * over HTTP while a dialog is open stand for an agent or another user working at the same time.
 * Each test opens its own workbench and counts on finding no cards in it; `await using` closes it
 * even when an expectation fails.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type TestBackend, waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';

const AGENT = 'agent-101-gongzuo';
const STEP = { index: 1, name: 'Ask', description: '' };

/**
 * The extra fields are spread last, so a test can override a default such as the name. Without
 * them the name equals the id, which some later expectations rely on.
 */
const addCard = (backend: TestBackend, id: string, fields = {}) =>
  backend.json('/api/plandecks', {
    body: { id, name: id, agent: AGENT, workflow: [STEP], ...fields },
  });
const readCard = (backend: TestBackend, id: string) => backend.json(`/api/plandecks/${id}`);
const change = (backend: TestBackend, id: string, body: object) =>
  backend.json(`/api/plandecks/${id}`, { method: 'PUT', body });

/**
 * Playwright refuses to act on a locator with several matches. last() settles that by taking the
 * one latest in the document, so a dialog that comes after the screen wins over a button of the
 * same name behind it.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last();
/**
 * The reduce chains the presses: with 'Edit', 'Markdown' the second is tried only once the first
 * is done, and a failure skips the rest.
 */
const press = (page: Page, ...names: string[]) =>
  names.reduce((before, name) => before.then(() => button(page, name).press('Enter')), Promise.resolve());
const field = (page: Page, name: string) => page.getByLabel(name, { exact: true }).last();
/**
 * The text may stand anywhere in the tile, so tests also find a card by its name or description.
 */
const tile = (page: Page, id: string) => page.locator('article', { hasText: id });
const openCard = async (page: Page, id: string) => {
  await press(page, 'Plandecks');
  await tile(page, id).getByRole('button').first().press('Enter');
  // The dialog may still show an earlier card at this point; the id proves that the right one is
  // open.
  await page.getByRole('dialog').getByText(`ID: ${id}`).waitFor();
};
/** Opens a card of which the page has heard that it is new. */
async function openNewCard(page: Page, backend: TestBackend, fields = {}): Promise<void> {
  await press(page, 'Plandecks');
  // The empty list has to be seen before the card is added. Otherwise the card could come with the
  // first load, and not as news to an open page.
  await page.getByText('No Plandeck templates').waitFor();
  await addCard(backend, 'PD-001', fields);
  await openCard(page, 'PD-001');
}

test('a card is made and found with the keyboard alone', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await addCard(backend, 'PD-001');
  await addCard(backend, 'PD-003');
  await press(page, 'Plandecks', 'New Plandeck');
  // Exactly Tab, Enter and Escape are pressed as keys; any other text is typed into whatever has
  // the focus.
  const keys = async (...texts: string[]) => {
    for (const text of texts) await page.keyboard[/^(Tab|Enter|Escape)$/.test(text) ? 'press' : 'type'](text);
  };
  await page.getByRole('dialog').waitFor();
  await press(page, 'New');
  await page.getByText('Please enter the Plandeck name').waitFor();
  // No field is chosen here. The name receives the text only if the refused attempt has put the
  // focus there, and Tab must then lead on to the description.
  await keys('Weekly report', 'Tab', 'Sums up the week');
  await press(page, 'New');
  await page.getByText('Please bind an Agent').waitFor();
  await field(page, 'Bound Agent (required)').selectOption({ index: 1 });
  await press(page, 'New');
  await page.getByText('at least 1 step').last().waitFor();
  // What was typed is never lost, whatever ends the dialog.
  await keys('Escape');
  await page.getByText('Unsaved changes').waitFor();
  // The second Escape closes just the question, so the entries below go into the same form.
  await keys('Escape');
  await field(page, 'Enter a tag').fill('weekly');
  await keys('Enter');
  await field(page, 'Step name').fill('Read');
  await press(page, 'Add Step');
  // field() takes the last match, here the row that was just added. No further Add Step follows,
  // yet this name must be saved as step 2.
  await field(page, 'Step name').fill('Write');
  await press(page, 'New');
  await page.getByText('Plandeck created').waitFor();
  // PD-001 and PD-003 exist, so the new id follows the highest number, 3 + 1 = 4, and doesn't fill
  // the gap at 2.
  expect(await readCard(backend, 'PD-004')).toMatchObject({
    name: 'Weekly report',
    description: 'Sums up the week',
    tags: ['weekly'],
    workflow: [
      { index: 1, name: 'Read' },
      { index: 2, name: 'Write' },
    ],
  });

  await page.getByPlaceholder('Search templates...').fill('WEEKLY');
  await tile(page, 'PD-001').waitFor({ state: 'detached' });
  await openCard(page, 'PD-004');
  await keys('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // After the dialog closes, the focus must be back on the card that opened it, or a keyboard user
  // would lose the place.
  expect(await page.evaluate('document.activeElement.textContent')).toContain('Weekly report');
  expect(workbench.problems).toEqual([]);
});

test.each([
  { way: 'the form', edit: (page: Page) => field(page, 'Name').fill('Mine') },
  {
    way: 'Markdown',
    edit: async (page: Page) => {
      await button(page, 'Markdown').click();
      const text = field(page, 'Markdown');
      // The id comes first in the text and must stay. All occurrences become Mine, then the first
      // is turned back: "id: PD-001, name: PD-001" ends as "id: PD-001, name: Mine".
      await text.fill((await text.inputValue()).replaceAll('PD-001', 'Mine').replace('Mine', 'PD-001'));
    },
  },
])('what an agent changes meanwhile survives an edit in $way', async ({ edit }) => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await openNewCard(page, backend, {
    conventions: { input: [{ week: 'last' }], output: [], errorHandling: [] },
  });
  await press(page, 'Edit');
  await edit(page);
  await change(backend, 'PD-001', { description: 'By an agent', tags: ['new'] });
  // Save may only follow once the page has heard of the agent's change. The edit touched the name
  // alone, so description and tags have to come from the agent's version.
  await tile(page, 'By an agent').waitFor();
  await press(page, 'Save');
  await page.getByText('Plandeck saved').waitFor();
  await page.getByRole('heading', { name: 'Mine' }).last().waitFor();
  expect(await readCard(backend, 'PD-001')).toMatchObject({
    name: 'Mine',
    description: 'By an agent',
    tags: ['new'],
    conventions: { input: [{ week: 'last' }] },
  });
});

test('news about the card never takes away what is being typed', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await openNewCard(page, backend);
  await press(page, 'Edit', 'Markdown');
  const text = field(page, 'Markdown');
  // The first text must have arrived before the route below is set, or that load would be held
  // back too.
  await waitUntil(async () => (await text.inputValue()).includes('PD-001'));
  const isTyped = Promise.withResolvers<void>();
  // Both waits, this one and the one for the response, are set up before the step that sets them
  // off, since an event that has already passed isn't seen.
  const reading = page.waitForRequest('**/md');
  // Holds the page's new reading of the card until the typing is done, so the answer surely
  // arrives on top of text that it doesn't know.
  await page.route('**/md', route => isTyped.promise.then(() => route.continue()));
  await change(backend, 'PD-001', { description: 'By an agent' });
  await reading;
  await text.press('ControlOrMeta+End');
  await page.keyboard.type('Mine');
  const read = page.waitForResponse('**/md');
  isTyped.resolve();
  await read;
  await tile(page, 'By an agent').waitFor();
  expect(await text.inputValue()).toMatch(/Mine$/);
  await press(page, 'Save');
  await page.getByText('Plandeck saved').waitFor();
  const { markdown } = await backend.json('/api/plandecks/PD-001/md');
  // The saved text has both: the agent's description further up, and what was typed at the end.
  expect(markdown).toMatch(/By an agent[\s\S]*Mine/);
});

test('nothing that the user has typed is lost on the way to something else', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  for (const id of ['PD-001', 'PD-002']) await addCard(backend, id);
  await openCard(page, 'PD-001');
  await press(page, 'Edit');
  await field(page, 'Name').fill('Mine');
  const question = page.getByText('Your changes have not been saved');
  // These are functions, so each way out starts only after the question of the one before is gone:
  // another card, a new card, another screen, and Escape.
  const roads = [
    () => tile(page, 'PD-002').getByRole('button').first().press('Enter'),
    () => press(page, 'New Plandeck'),
    () => openScreen(page, 'Chat'),
    () => field(page, 'Name').press('Escape'),
  ];
  for (const leave of roads) {
    await leave();
    await question.waitFor();
    await page.keyboard.press('Escape');
    await question.waitFor({ state: 'detached' });
    expect(await field(page, 'Name').inputValue()).toBe('Mine');
  }
  await tile(page, 'PD-002').getByRole('button').first().press('Enter');
  // Saving doesn't just close the dialog; it also goes on to the card that was asked for.
  await press(page, 'Save & Close');
  await page.getByText('ID: PD-002').waitFor();
  expect((await readCard(backend, 'PD-001')).name).toBe('Mine');

  await press(page, 'Edit', 'Markdown');
  await field(page, 'Markdown').fill('Not a card');
  await press(page, 'Form Editor');
  await page.getByText('will discard Markdown changes').waitFor();
  await press(page, 'Confirm');
  // The text can't become a form, so the form goes back to the stored card, whose name is its id.
  expect(await field(page, 'Name').inputValue()).toBe('PD-002');
  await press(page, 'Markdown');
  await waitUntil(async () => (await field(page, 'Markdown').inputValue()).startsWith('---\nid: PD-002'));

  // Nothing is unsaved now, so the dialog of a deleted card closes by itself.
  await backend.request('/api/plandecks/PD-002', { method: 'DELETE' });
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await press(page, 'Chat', 'Plandecks');
  await tile(page, 'PD-001').waitFor();
});

test.each(['Form Editor', 'Markdown'])(
  'what is typed stays when others delete the card or replace it: %s',
  async mode => {
    await using workbench = await openWorkbench();
    const { page, backend } = workbench;
    for (const id of ['PD-001', 'PD-002']) await addCard(backend, id);
    await openCard(page, 'PD-001');
    await press(page, 'Edit');
    if (mode === 'Markdown') await press(page, mode);
    const text = field(page, mode === 'Markdown' ? mode : 'Description');
    await text.press('ControlOrMeta+End');
    await page.keyboard.type('All of ');
    const remove = () => backend.request('/api/plandecks/PD-001', { method: 'DELETE' });
    await remove();
    await page.getByText('Plandeck deleted').waitFor();
    // The sentence is typed in two halves around the deletion. The second goes to the focused
    // element, so it arrives only if the field has kept its focus.
    await page.keyboard.type('it');
    expect(await text.inputValue()).toMatch(/All of it$/);
    await press(page, 'Save');
    await page.getByText('Save failed: This Plandeck was deleted').waitFor();

    await addCard(backend, 'PD-001', { name: 'Another', tags: ['new'] });
    await page.getByText('This Plandeck was replaced').waitFor();
    expect(await text.inputValue()).toMatch(/All of it$/);
    await press(page, 'Save');
    await page.getByText('Plandeck saved').waitFor();
    // The card has the old id but is a new one. Only the typed text may go into it; name and tags
    // stay those of the replacement.
    expect(await readCard(backend, 'PD-001')).toMatchObject({ name: 'Another', tags: ['new'] });
    expect((await backend.json('/api/plandecks/PD-001/md')).markdown).toContain('All of it');

    await press(page, 'Edit');
    await field(page, 'Description').fill('Typed');
    await remove();
    await tile(page, 'Another').waitFor({ state: 'detached' });
    // Cancel closes the dialog without a further question, even though "Typed" was never saved and
    // its card is gone.
    await press(page, 'Cancel');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  },
);

test('cards travel as Markdown files', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await addCard(backend, 'PD-001', { description: 'Old' });
  await openCard(page, 'PD-001');
  const download = page.waitForEvent('download');
  await press(page, 'Export');
  expect((await download).suggestedFilename()).toBe('PD-001.md');
  const { markdown } = await backend.json('/api/plandecks/PD-001/md');
  const { agent: before } = await readCard(backend, 'PD-001');
  const { agent } = await backend.json('/api/crewai/agents', { body: { name: 'Ann', role: 'R', goal: 'G' } });

  const upload = (text: string) =>
    page
      .locator('input[type=file]')
      .setInputFiles({ name: 'card.md', mimeType: 'text/markdown', buffer: Buffer.from(text) });
  await upload('# Only a name');
  await page.getByText('Import failed: there is no step; at least 1 is needed').waitFor();
  // Elsewhere this is somebody else.
  const byStranger = (text: string) => text.replace(/^agent: .*/m, `agent: ${agent.id}`);
  await upload(byStranger(markdown).replaceAll('Old', 'New 中文'));
  await page.getByText('A Plandeck with ID "PD-001" already exists. Replace it?').waitFor();
  await press(page, 'Confirm');
  await page.getByText('Set the executing Agent for this card now?').waitFor();
  await press(page, 'Confirm');
  await waitUntil(async () => (await field(page, 'Description').inputValue()) === 'New 中文');
  // The file names Ann's id, but the replaced card keeps the agent it had here.
  expect((await readCard(backend, 'PD-001')).agent).toBe(before);

  await upload(byStranger(markdown).replaceAll('PD-001', 'PD-007'));
  await page.getByText('Set the executing Agent for this card now?').waitFor();
  await press(page, 'Cancel');
  // This id is new, so there is no earlier agent to fall back on; declining leaves the field
  // empty.
  expect((await readCard(backend, 'PD-007')).agent).toBe('');
});

test('cards are filed under categories in an order of the user', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await press(page, 'Plandecks');
  for (const name of ['Ops', 'Sales', 'Team']) {
    await press(page, '+ Add Category');
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
    // Waiting for each name fixes the starting order as Ops, Sales, Team, which the moves below
    // build on.
    await button(page, name).waitFor();
  }
  await press(page, '+ Add Category');
  await page.keyboard.type('ops');
  await page.keyboard.press('Enter');
  await page.getByText('Add failed: Category "ops" already exists').waitFor();
  await page.keyboard.press('Escape');

  await addCard(backend, 'PD-001', { category: 'Sales' });
  await addCard(backend, 'PD-002');
  // Polls, because the new order reaches the backend some time after the gesture.
  const orderIs = (...names: string[]) =>
    waitUntil(async () => {
      const { order } = await backend.json('/api/plandeck/categories');
      return order.join() === names.join();
    });
  await button(page, 'Ops').dragTo(button(page, 'Team'));
  await orderIs('Sales', 'Team', 'Ops');
  // From Sales, Team, Ops the first arrow gives Sales, Ops, Team and the second Ops, Sales, Team.
  // The second goes to the focused element, so the handle must keep the focus while it moves.
  await page.getByRole('button', { name: 'Ops: Drag to reorder' }).press('ArrowUp');
  await page.keyboard.press('ArrowUp');
  await orderIs('Ops', 'Sales', 'Team');

  await field(page, 'Sort by').selectOption('Category');
  // Categories without cards get no heading, and cards without a category come under Ungrouped.
  expect(await page.locator('.decks h2').allTextContents()).toEqual(['Sales', 'Ungrouped']);
  await press(page, 'Sales');
  await tile(page, 'PD-002').waitFor({ state: 'detached' });
  // Tab leads from the chosen category to its delete control. Sales still holds PD-001, and the
  // deletion is expected to fail.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await press(page, 'Delete');
  await page.getByText('Delete failed:').waitFor();
});
