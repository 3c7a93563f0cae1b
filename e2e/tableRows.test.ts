/*
 * Checks how the tables of a business behave on the screen: grid, board, gallery, row form and
 * table designer. Each test opens a workbench of its own, prepares nodes and tables through the
 * map API, works in the browser and compares what is shown, and mostly also what is stored. Row
 * values are keyed by field id, so `addTable` hands back `ids`, which lead from a field's name to
 * its id. Where a moment in between matters, a route holds the page's request behind a promise
 * until the test has looked.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openWorkbench } from '../testing/browser.ts';
import { addNodes, addTable, mapCalls, showMap } from '../testing/map.ts';

const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).last().press('Enter');
const column = (page: Page, state: string) => page.getByRole('region', { name: state, exact: true });
/**
 * The text may stand anywhere in the card, so a title must not be part of another card's text:
 * `Topic 24` would also find `Topic 249`.
 */
const card = (page: Page, title: string) => page.getByRole('article').filter({ hasText: title });

/**
 * An option is a bare string or an object with more to say about the state. The order counts, as
 * the designer numbers the states from 1: `written` is State 2.
 */
const STATES = ['idea', 'written', { value: 'done', terminal: true }];

test('a column of the board has all rows in its state, and they keep it when it gets another name', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [node] = await addNodes(backend, 'Films');
  const fields = [{ name: 'Title' }, { name: 'State', type: 'select', options: STATES }];
  const { id, ids } = await addTable(backend, node!, 'Topics', fields);
  const database = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  const add = database.prepare('INSERT INTO map_table_rows (id, table_id, values_json) VALUES (?, ?, ?)');
  // The rows go straight into the database, and one transaction spares a commit for each of the
  // 250.
  database.transaction(() => {
    for (let at = 0; at < 250; at++) {
      // Topics 0 to 239 are 240 rows in `idea`, and topics 240 to 249 are ten in `written`. The
      // second group thus stands at the very end of the table.
      const values = { [ids.Title!]: `Topic ${at}`, [ids.State!]: at < 240 ? 'idea' : 'written' };
      add.run(`topic-${at}`, id, JSON.stringify(values));
    }
  })();
  database.close();
  const stateOf = async (row: string) => (await call(`GET /rows/${row}`)).row.values[ids.State!];

  await press(page, 'Business Twin');
  await press(page, 'Business of Films');
  await press(page, 'Topics');
  await page.getByRole('cell', { name: 'Topic 0', exact: true }).waitFor();
  // Who comes to the end while the table is being read again gets the rest of it all the same.
  const areRead = Promise.withResolvers<void>();
  // The route is set after the first rows have arrived, so it holds just the later requests. Once
  // the promise is resolved it stays so, and requests after that pass without delay.
  await page.route('**/rows?*', async route => {
    await areRead.promise;
    await route.continue();
  });
  const isAsked = page.waitForRequest('**/rows?*');
  // The name stays the same; the write is there to make the page read the table again.
  await call(`PATCH /tables/${id}`, { name: 'Topics' });
  // Scrolling has to wait for this request, or it would not fall into the time of the reading.
  await isAsked;
  await page.locator('.grid-box').evaluate(box => box.scrollTo(0, box.scrollHeight));
  await page.getByRole('cell', { name: 'Topic 199' }).waitFor();
  areRead.resolve();
  await page.getByRole('cell', { name: 'Topic 201' }).waitFor();

  const areCounted = Promise.withResolvers<void>();
  // The counts are held back to show that the board draws its cards without them: the header has
  // the bare name until the answer comes, and then 240 as well.
  await page.route('**/aggregate?*', async route => {
    await areCounted.promise;
    await route.continue();
  });
  await press(page, 'Board');
  await column(page, 'idea').getByRole('article').first().waitFor();
  // The last row of the table must get its card although 240 rows of another state come before it.
  await card(page, 'Topic 249').waitFor();
  expect(await column(page, 'idea').locator('header').innerText()).toBe('idea');
  areCounted.resolve();
  await column(page, 'idea').locator('header').getByText('240').waitFor();

  await card(page, 'Topic 249').dragTo(column(page, 'done'));
  // The drop returns before the new state is stored, so the value is polled.
  await expect.poll(() => stateOf('topic-249')).toBe('done');
  // From here on the page's writes to a row are refused. The move must be reported as failed, and
  // the card has to be in `written` again.
  await page.route('**/api/map/rows/*', route => route.fulfill({ status: 400, json: { error: 'Not now' } }));
  await card(page, 'Topic 248').getByRole('button', { name: '→ done' }).press('Enter');
  await page.getByText('Not now').waitFor();
  await column(page, 'written').getByText('Topic 248').waitFor();
  // The refusal has to go as well as the two held routes, so that the page talks to the backend
  // again.
  await page.unrouteAll();

  await press(page, 'Edit table');
  const designer = page.getByRole('dialog', { name: 'Edit table' });
  await designer.getByLabel('State 2', { exact: true }).fill('scripted');
  // The third Delete button belongs to the state `idea`, as the 240 rows in the question show. The
  // first Cancel takes back this deletion, and Save then stores just the new name of State 2.
  await designer.getByRole('button', { name: 'Delete' }).nth(2).press('Enter');
  await page.getByText('Rows in this state: 240').waitFor();
  await press(page, 'Cancel');
  await press(page, 'Save');
  await column(page, 'scripted').getByText('Topic 248').waitFor();
  // Topic 248 was never moved, since its write was refused, so it follows `written` to its new
  // name. Topic 0 keeps `idea` because the deletion was cancelled.
  expect([await stateOf('topic-248'), await stateOf('topic-0')]).toEqual(['scripted', 'idea']);
});

test('with an API key, too, a picture is uploaded into a row, shown in the gallery, and saved under its name', async () => {
  const key = 'the key';
  await using workbench = await openWorkbench({ prepare: showMap, env: { MORLITH_API_KEY: key } });
  const { page, backend } = workbench;
  // The page is already open when the key is put into its storage, so it is loaded again to start
  // with it.
  await page.evaluate(value => localStorage.setItem('morlith_api_key', value), key);
  await page.reload();
  const [node] = await addNodes(backend, 'Shop');
  await addTable(backend, node!, 'Goods', [{ name: 'Name' }, { name: 'Picture', type: 'file' }]);
  await press(page, 'Business Twin');
  await press(page, 'Business of Shop');
  await press(page, 'Goods');
  await press(page, 'Gallery');
  await press(page, 'New row');
  await page.getByRole('textbox', { name: 'Name' }).fill('Tent');
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Choose file')]);
  // The width of 40 is what the gallery is measured by further down.
  const picture =
    '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30"/></svg>';
  await chooser.setFiles({ name: 'tent.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(picture) });
  // The field gets its path once the upload is through. Creating the row earlier could store it
  // without the picture.
  await expect.poll(() => page.getByLabel('Picture').inputValue()).toContain('uploads/');
  await press(page, 'Create');
  const image = card(page, 'Tent').locator('img');
  // An image that failed to load has a natural width of 0, so 40 proves that the picture itself
  // arrived, key and all. The cast is needed because `evaluate` knows the element by a more
  // general type.
  const width = () =>
    image.evaluate(element => (element as unknown as { naturalWidth: number }).naturalWidth);
  await expect.poll(width).toBe(40);

  await press(page, 'Grid');
  await press(page, 'tent.svg');
  const [download] = await Promise.all([page.waitForEvent('download'), press(page, 'Save file')]);
  expect(download.suggestedFilename()).toBe('tent.svg');
});

test('a row holds the number and the date that were meant, or the user is told why not', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [node] = await addNodes(backend, 'Shop');
  const { id, ids } = await addTable(backend, node!, 'Bills', [
    { name: 'Amount', type: 'number' },
    { name: 'Due', type: 'date' },
  ]);
  // Gives each row as a pair of amount and due date, whatever ids the fields have.
  const stored = async () =>
    (await call(`GET /tables/${id}/rows`)).rows.map(({ values }: any) => [
      values[ids.Amount!],
      values[ids.Due!],
    ]);
  const amount = page.getByLabel('Amount');
  const alert = (text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor();
  // Asks the focused element, so `true` says two things: the field is marked as wrong, and the
  // cursor has been put into it.
  const isMarked = () => page.evaluate(() => (globalThis as any).document.activeElement?.ariaInvalid);

  await press(page, 'Business Twin');
  await press(page, 'Business of Shop');
  await press(page, 'Bills');
  await press(page, 'New row');
  // A comma before three digits can mean 1250 or 1.25, so the form has to ask back and leave the
  // text as typed. In `−12,5` further down a single digit follows, and it is read as -12.5.
  await amount.fill('1,250');
  await page.keyboard.press('Enter');
  await alert('Amount is incomplete or not valid.');
  expect([await isMarked(), await amount.inputValue()]).toEqual(['true', '1,250']);
  // Above 9007199254740991 a JavaScript number can't hold every integer: this one would become
  // 12345678901234568.
  await amount.fill('12345678901234567');
  await page.keyboard.press('Enter');
  await alert('Use a text field for it.');
  // A sign in the middle leaves the cursor where it is.
  await amount.fill('−15');
  // The cursor goes between 1 and 5, so typing `2,` makes `−12,5`. If the field rewrote its text
  // and put the cursor at the end, the characters would land behind the 5.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('2,');
  expect(await amount.inputValue()).toBe('−12,5');
  await page.getByLabel('Due').focus();
  // In a field that takes month, day and year in this order, the keys give January 20 of the year
  // 27. That is a complete date, but hardly the one that was meant.
  await page.keyboard.type('012027');
  await page.keyboard.press('Enter');
  await alert('Due is incomplete or not valid.');
  // `fill` takes a date in ISO form, whatever order the field shows.
  await page.getByLabel('Due').fill('2027-01-20');
  await page.keyboard.press('Enter');
  await page.getByRole('cell', { name: '-12.5' }).waitFor();
  expect(await stored()).toEqual([[-12.5, '2027-01-20']]);

  // Others may have written what the form doesn't take.
  await call(`PATCH /rows/${(await call(`GET /tables/${id}/rows`)).rows[0].id}`, {
    values: { [ids.Due!]: '0027-01-20' },
  });
  await page.getByRole('cell', { name: '0027-01-20' }).dblclick();
  // One step up makes -11.5 of -12.5. The row must be saved although its date is one the form
  // would refuse, because the user has not touched that field.
  await amount.press('ArrowUp');
  await page.keyboard.press('Enter');
  await page.getByRole('cell', { name: '-11.5' }).waitFor();
  expect(await stored()).toEqual([[-11.5, '0027-01-20']]);
});

test('whoever deletes a state hears which nodes take their work from it', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [shop, bank] = await addNodes(backend, 'Shop', 'Bank');
  const fields = [{ name: 'Title' }, { name: 'State', type: 'select', options: ['new', 'paid', 'done'] }];
  const { id, ids } = await addTable(backend, shop!, 'Orders', fields);
  // Bank takes its work from `paid`, the second state, which is why the question about that state
  // has to name it.
  await call(`PUT /nodes/${bank}/contract`, {
    contract: { consumes: [{ tableId: id, state: 'paid' }] },
  });
  await call(`POST /tables/${id}/rows`, { values: { [ids.Title!]: 'Tent', [ids.State!]: 'new' } });

  await press(page, 'Business Twin');
  await press(page, 'Business of Shop,Bank');
  await press(page, 'Orders');
  await press(page, 'Edit table');
  // `at` counts the states still in the designer, so it shifts with each deletion. The loss is
  // read before the deletion is confirmed.
  const remove = async (at: number, loss: string) => {
    await page.locator('.state').nth(at).getByRole('button', { name: 'Delete' }).press('Enter');
    const question = page.getByRole('dialog', { name: 'Delete the state' });
    await question.getByText(loss).waitFor();
    // The designer has Delete buttons too; this relies on `press` taking the last one, which has
    // to be the one in the question.
    await press(page, 'Delete');
  };
  await remove(1, 'Nodes that take their work from it, and will get none: Bank.');
  await remove(0, 'Rows in this state: 1. They will have none once you save.');
  // `new` and `paid` are gone, so `done` is now State 1 and gets the name of a deleted state. The
  // row that was in the old `new` must not slip into it.
  await page.getByLabel('State 1', { exact: true }).fill('new');
  await press(page, 'Save');
  // The designer closes after saving; reading the row earlier could still find the old values.
  await page.getByRole('dialog', { name: 'Edit table' }).waitFor({ state: 'detached' });
  // The value of the state has left the row altogether instead of staying behind empty.
  expect((await call(`GET /tables/${id}/rows`)).rows[0].values).toEqual({ [ids.Title!]: 'Tent' });
});

test('nothing is deleted by a slip of the hand, and what goes is named', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [node] = await addNodes(backend, 'Shop');
  const fields = [{ name: 'Name' }, { name: 'Price', type: 'number' }];
  const { id, ids } = await addTable(backend, node!, 'Goods', fields);
  // Rope has no price: `undefined` drops out of the JSON, so its row is stored without that value.
  // Once Tent is deleted, two rows are left and one of them, Lamp, has a price, which are the
  // numbers the questions give below.
  for (const [name, price] of [['Tent', 90], ['Rope'], ['Lamp', 12]]) {
    await call(`POST /tables/${id}/rows`, { values: { [ids.Name!]: name, [ids.Price!]: price } });
  }
  const count = async () => (await call(`GET /tables/${id}/rows`)).rows?.length;
  const button = (name: string) => page.getByRole('button', { name, exact: true }).last();
  /** By a double click and by a held key; then only what was asked is on the screen. */
  const slip = async (name: string, question: string) => {
    // The second click comes when the question may already be open. It must neither confirm nor
    // dismiss it.
    await button(name).dblclick();
    await page.getByRole('dialog', { name: question }).waitFor();
    await press(page, 'Cancel');
    await button(name).focus();
    // Without an `up` in between, Playwright sends every `down` after the first as a repeat, just
    // like a key that is held. The question stays open at the end, and the caller answers it.
    for (let times = 0; times < 5; times++) await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
    await page.getByRole('dialog', { name: question }).waitFor();
  };

  await press(page, 'Business Twin');
  await press(page, 'Business of Shop');
  await press(page, 'Goods');
  await page.getByRole('cell', { name: '90' }).dblclick();
  await page.getByRole('dialog', { name: 'Edit row' }).waitFor();
  await slip('Delete row', 'Delete this row?');
  await page.getByRole('dialog', { name: 'Delete this row?' }).getByText('Tent').waitFor();
  // The question alone has deleted nothing yet.
  expect(await count()).toBe(3);
  await press(page, 'Delete');
  await page.getByRole('cell', { name: 'Tent' }).waitFor({ state: 'detached' });

  await press(page, 'Edit table');
  await slip('Delete', 'Delete the field “Price”?');
  await page.getByText('Rows with a value in it: 1.').waitFor();
  // The first Cancel closes the question and the second the designer, so the next Delete is that
  // of the table.
  await press(page, 'Cancel');
  await press(page, 'Cancel');

  await slip('Delete', 'Delete the table “Goods”?');
  await page.getByText('It goes with all its rows: 2.').waitFor();
  expect(await count()).toBe(2);
  await press(page, 'Delete');
  await expect.poll(async () => (await call('GET /tables')).tables).toEqual([]);
});

test('a card tells what a row holds, and opens it unless a button was meant', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const call = mapCalls(backend);
  const [node] = await addNodes(backend, 'Shop');
  const [others] = await addNodes(backend, 'Customers');
  const people = await addTable(backend, others!, 'People', [{ name: 'Name' }]);
  // A relation stores the id of the row it points to, so Anna's row must exist before the order
  // does.
  const buyer = await call(`POST /tables/${people.id}/rows`, { values: { [people.ids.Name!]: 'Anna' } });
  const { id, ids } = await addTable(backend, node!, 'Orders', [
    { name: 'Order' },
    { name: 'State', type: 'select', options: STATES },
    { name: 'Kind', type: 'select', options: ['gift', 'own'] },
    { name: 'Buyer', type: 'relation', refTableId: people.id },
  ]);
  const values = { [ids.Order!]: 'Tent', [ids.State!]: 'idea', [ids.Kind!]: 'gift', [ids.Buyer!]: buyer.id };
  const { id: rowId } = await call(`POST /tables/${id}/rows`, { values });

  await press(page, 'Business Twin');
  await press(page, 'Business of Shop');
  await press(page, 'Orders');
  await press(page, 'Board');
  const tent = card(page, 'Tent');
  await tent.getByText('gift').waitFor();
  await tent.getByRole('button', { name: 'Move to' }).focus();
  // The held key opens the menu, and its repeats must not choose the first state in it.
  for (let times = 0; times < 5; times++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await page.getByRole('menuitem', { name: 'written' }).waitFor();
  await page.keyboard.press('Escape');
  // A click on the footer is taken as meant for its buttons and must not open the row, while one
  // on the text of the card does.
  await tent.locator('footer').click();
  expect(await page.getByRole('dialog', { name: 'Edit row' }).isVisible()).toBe(false);
  await tent.getByText('gift').click();
  // The last of these buttons is the one for Kind, as the stored values show below.
  await page.getByRole('button', { name: 'Choose nothing' }).last().click();
  await press(page, 'Save');
  await tent.getByText('gift').waitFor({ state: 'detached' });
  await page.getByRole('dialog', { name: 'Edit row' }).waitFor({ state: 'detached' });
  // The id is given as an array so that it counts as one key; a plain string would be split at
  // dots.
  expect((await call(`GET /rows/${rowId}`)).row.values).not.toHaveProperty([ids.Kind!]);

  await press(page, 'Tent');
  await press(page, 'Open linked row');
  await page.getByText('Business of Customers · Customers').waitFor();
});

test('a row that is being written leaves and comes back with its screen', async () => {
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  const [node] = await addNodes(backend, 'Shop');
  await addTable(backend, node!, 'Goods', [{ name: 'Name' }]);
  /** As another window does, after which the user comes back to this one. */
  const switchMap = async (isOn: boolean) => {
    await backend.json('/api/config', { method: 'PATCH', body: { features: { businessMap: isOn } } });
    // The setting is changed past the page, and this event is its occasion to notice.
    await page.evaluate('dispatchEvent(new Event("focus"))');
  };
  await press(page, 'Business Twin');
  await press(page, 'Business of Shop');
  await press(page, 'Goods');
  await press(page, 'New row');
  const name = page.getByRole('textbox', { name: 'Name' });
  await name.fill('Tent');

  await switchMap(false);
  await page.getByRole('heading', { name: 'Chat' }).waitFor();
  // The form has really left the document, so the text found later was kept somewhere outside it.
  await name.waitFor({ state: 'detached' });
  await switchMap(true);
  await press(page, 'Business Twin');
  expect(await name.inputValue()).toBe('Tent');

  const mayStore = Promise.withResolvers<void>();
  // The pattern ends at `rows`, so it holds the request that creates the row but not the reading,
  // which has a query behind it.
  await page.route('**/rows', async route => {
    await mayStore.promise;
    await route.continue();
  });
  await name.press('Enter');
  // What is typed while the row is on its way would not be in the stored row, so the field must
  // not take it.
  await page.keyboard.type(' for two');
  expect(await name.inputValue()).toBe('Tent');
  mayStore.resolve();
  await page.getByRole('cell', { name: 'Tent' }).waitFor();
});
