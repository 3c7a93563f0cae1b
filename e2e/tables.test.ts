/*
 * Follows tables through longer work in the browser. The first test designs a table on the screen,
 * fills it, looks at it in each view, edits a row while somebody else writes to it, and lets a
 * batch with a scripted model work through it. The second puts 1000 rows into the database and
 * checks that the page draws a small part of them, yet finds the row that matters. Both read the
 * grid by `column`, whose position counts from 0 with the title at 1, and both end by expecting no
 * recorded problems.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, finish } from '../testing/jobs.ts';
import { addNodes, addTable, mapCalls, showMap } from '../testing/map.ts';
import { startModelServer } from '../testing/modelServer.ts';

const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).last().press('Enter');
/** What the grid shows in a column, from the top. */
const column = (page: Page, at: number) =>
  page.locator(`tr:has(td[title]) > td:nth-child(${at + 1})`).allInnerTexts();

test('a table is designed, filled by keyboard, looked at in every way, and worked through by a batch', async () => {
  await using model = await startModelServer();
  model.answerAlways(finish);
  const options = withModel(model);
  await using workbench = await openWorkbench({
    ...options,
    prepare(dataDir) {
      // This `prepare` replaces the one that came with the options, so it has to call it, or the
      // preparation for the model would be lost.
      options.prepare?.(dataDir);
      showMap(dataDir);
    },
  });
  const { page, backend, problems } = workbench;
  const call = mapCalls(backend);
  const [node] = await addNodes(backend, 'Films');
  const { id: jobId } = await addJob(backend, [{ title: 'Write' }]);
  // The workflow is mounted under the alias `Writer`, and that is the name the batch dialog offers
  // later.
  await call('POST /mounts', { nodeId: node, itemType: 'workflow', itemId: jobId, alias: 'Writer' });

  // Asked for at each use, since the table does not exist until it has been created on the screen.
  const tableId = async () => (await call('GET /tables')).tables[0].id;

  await press(page, 'Business Twin');
  await press(page, 'Business of Films');
  await press(page, '+ New table');
  await page.getByRole('option', { name: 'Films' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByLabel('Table name').fill('Topics');
  for (const [at, [name, type]] of [
    ['Title', 'Text'],
    ['State', 'Select'],
    ['Script', 'Text'],
  ].entries()) {
    // The designer starts with one field, so just the second and third have to be added. The new
    // one is the last, which is where name and type go.
    if (at > 0) await press(page, '+ Add field');
    await page.getByLabel('Field name').last().fill(name!);
    await page.getByLabel('Field type').last().selectOption(type!);
    // Fields of another type have no states, and the empty list skips the loop.
    for (const [i, state] of type === 'Select' ? ['idea', 'written'].entries() : []) {
      await press(page, '+ Add state');
      await page.getByLabel(`State ${i + 1}`, { exact: true }).fill(state);
    }
  }
  await press(page, 'Create');
  await press(page, 'Topics');

  // The button is focused once for three rows. After each saved row the focus must come back to
  // it, or the next Enter would open nothing.
  await page.getByRole('button', { name: 'New row' }).focus();
  for (const title of ['Dogs', 'Cats', 'Birds']) {
    await page.keyboard.press('Enter');
    await page.getByRole('dialog', { name: 'New row' }).waitFor();
    // No field is chosen first: the form itself has to put the cursor into the title.
    await page.keyboard.type(title);
    await page.keyboard.press('Enter');
    await page.getByRole('cell', { name: title }).waitFor();
    // While the dialog is still there, the next Enter could go to it instead of the button.
    await page.getByRole('dialog', { name: 'New row' }).waitFor({ state: 'detached' });
  }
  expect(await column(page, 1)).toEqual(['Dogs', 'Cats', 'Birds']);
  await press(page, 'Title');
  // The titles were entered in descending order, so this sorting looks the same as no sorting. The
  // second press turns it round.
  await expect.poll(() => column(page, 1)).toEqual(['Dogs', 'Cats', 'Birds']);
  await press(page, 'Title');
  await expect.poll(() => column(page, 1)).toEqual(['Birds', 'Cats', 'Dogs']);

  await press(page, 'Board');
  const card = (title: string) => page.getByRole('article').filter({ hasText: title });
  // Cats has no state yet, so it is put into `idea` through the menu and goes on to `written` from
  // there. Its button for that step then disappears.
  await card('Cats').getByRole('button', { name: 'Move to' }).press('Enter');
  await page.getByRole('menuitem', { name: 'idea' }).press('Enter');
  await card('Cats').getByRole('button', { name: '→ written' }).press('Enter');
  await card('Cats').getByRole('button', { name: '→ written' }).waitFor({ state: 'detached' });

  await press(page, 'Chart');
  await page.getByText('State · Distribution').waitFor();
  await press(page, 'Gallery');
  await page.getByText('No file field yet').waitFor();
  await press(page, 'Grid');
  await page.getByLabel('Group by').selectOption('Group by: State');
  // Cats is the only row with a state and comes first. The other two follow without one, still
  // sorted by title.
  await expect.poll(() => column(page, 1)).toEqual(['Cats', 'Birds', 'Dogs']);

  // What an agent changes meanwhile arrives, and nobody loses anything.
  await press(page, 'Cats');
  await page.getByLabel('Title').fill('Cats at home');
  const [row] = (await call(`GET /tables/${await tableId()}/rows?q=Cats`)).rows;
  const { fields } = (await call(`GET /tables/${await tableId()}`)).table;
  // `fields[2]` is Script, which the user has not touched, so the open form takes the new value
  // and keeps the title being typed.
  await call(`PATCH /rows/${row.id}`, { values: { [fields[2].id]: 'Written by an agent' } });
  await expect.poll(() => page.getByLabel('Script').inputValue()).toBe('Written by an agent');
  // Now both sides have changed the title. The first Save must warn instead of overwriting, and
  // the second one carries the user's text through.
  await call(`PATCH /rows/${row.id}`, { values: { [fields[0].id]: 'Cats in the garden' } });
  await press(page, 'Save');
  await page.getByRole('alert').getByText('This has just been changed elsewhere').waitFor();
  await press(page, 'Save');
  await page.getByRole('cell', { name: 'Cats at home' }).waitFor();
  expect(await column(page, 3)).toEqual(['Written by an agent', '—', '—']);

  await page.getByLabel('Select all').check();
  await press(page, 'Run batch');
  await page.getByRole('dialog').getByRole('button', { name: 'Writer' }).press('Enter');
  await page.getByLabel('Script').last().fill('$text');
  // The wait starts before the batch does and is awaited further down, so the message is caught
  // even if it comes during the change of screens.
  const isTold = page.getByText('Batch drive done: 3/3 rows completed').waitFor();
  await press(page, 'Save mapping and start');
  await page.getByText('Batch started').waitFor();
  // The bar for selected rows has gone, and the keyboard is still in the table.
  await page.locator('.table-drawer:focus').waitFor();
  await openScreen(page, 'Chat');
  await isTold;
  await press(page, 'Business Twin');
  // The batch writes to every selected row, also over the text that the agent had put into Cats.
  await expect.poll(() => column(page, 3)).toEqual(['Result 1', 'Result 1', 'Result 1']);
  expect(problems).toEqual([]);
});

test('a long table is drawn as far as it is seen, and what is new or linked shows wherever it stands', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend, problems } = workbench;
  const call = mapCalls(backend);
  const [node] = await addNodes(backend, 'Stock');
  const fields = [{ name: 'Part' }, { name: 'Picture', type: 'file' }];
  const { id, ids } = await addTable(backend, node!, 'Parts', fields);
  const database = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  const add = database.prepare('INSERT INTO map_table_rows (id, table_id, values_json) VALUES (?, ?, ?)');
  database.transaction(() => {
    for (let at = 0; at < 1000; at++)
      add.run(`part-${at}`, id, JSON.stringify({ [ids.Part!]: `Part ${at}` }));
  })();
  database.close();
  const uses = await addTable(backend, node!, 'Uses', [
    { name: 'Use' },
    { name: 'Of', type: 'relation', refTableId: id },
  ]);
  // The link points to the last of the 1000 rows, far beyond what is read or drawn at first.
  await call(`POST /tables/${uses.id}/rows`, { values: { [uses.ids.Of!]: 'part-999' } });

  await press(page, 'Business Twin');
  await press(page, 'Business of Stock');
  await press(page, 'Parts');
  await page.getByRole('cell', { name: 'Part 0', exact: true }).waitFor();
  expect(await page.getByRole('row').count()).toBeLessThan(50);
  const box = page.locator('.grid-box');
  await box.hover();
  // `isHidden` answers at once, also for a cell that is not in the document, so the wheel turns
  // until the row has been drawn.
  while (await page.getByRole('cell', { name: 'Part 300' }).isHidden()) await page.mouse.wheel(0, 500);
  const place = await box.evaluate(element => element.scrollTop);

  // One changed row is near the visible part and the other far above it. Neither may move the
  // view, which is compared with `place` to the pixel.
  const changes = ['part-301', 'part-7'].map((row, at) =>
    call(`PATCH /rows/${row}`, { values: { [ids.Part!]: `Changed ${at}` } }),
  );
  await Promise.all(changes);
  await page.getByRole('cell', { name: 'Changed 0' }).waitFor();
  expect(await box.evaluate(element => element.scrollTop)).toBe(place);

  await press(page, 'Gallery');
  await page.getByRole('article').first().waitFor();
  expect(await page.getByRole('article').count()).toBeLessThan(100);
  await press(page, 'Grid');

  await press(page, 'New row');
  await page.getByRole('textbox', { name: 'Part' }).fill('The newest');
  await page.keyboard.press('Enter');
  await page.getByRole('cell', { name: 'The newest' }).waitFor();
  // The new row stands at the end, so the grid must have gone there for it to be among the drawn
  // rows.
  await expect.poll(async () => (await column(page, 1)).slice(-2)).toEqual(['Part 999', 'The newest']);

  await press(page, 'Parts');
  await page.getByRole('menuitemradio', { name: 'Uses' }).press('Enter');
  // The cell shows the title of the linked row instead of the stored id `part-999`.
  await page.getByRole('cell', { name: 'Part 999' }).waitFor();
  expect(problems).toEqual([]);
});
