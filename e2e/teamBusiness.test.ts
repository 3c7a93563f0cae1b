/*
 * Tests a business shared by a team: the user works in the browser, the colleague Ben has a
 * workbench of his own, and both exchange their changes through one company server started by the
 * test. The server's state is the lever for trouble: `shared.disturbed` replaces the answers for
 * one member, `shared.hidden` closes a business, and `shared.accept` puts in facts as if another
 * computer had sent them. A business is published and joined before its rows are used. A
 * disturbance lasts until it is cleared or replaced, so its end decides when the user's changes
 * can get through.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { TwinFact } from '../server/shared/records/twins.ts';
import { waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { MEMBER, startCompanyServer } from '../testing/companyServer.ts';
import { BEN, DISTURBANCES, join, OFFERS, shareTwins } from '../testing/companyTwins.ts';
import { showMap } from '../testing/map.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { openTeamWorkbench } from '../testing/teamWorkbench.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/** Waits while it is busy with something else. */
const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true, disabled: false }).first().press('Enter');

/**
 * For saves that are expected to succeed, since a refused one leaves the dialog open. Where a
 * refusal is tested, 'Save' is pressed directly.
 */
async function saveRow(page: Page): Promise<void> {
  await press(page, 'Save');
  await page.getByRole('dialog', { name: 'Edit row' }).waitFor({ state: 'detached' });
}

test('a user looks after what a colleague has published, until it is closed', async () => {
  await using model = await startModelServer();
  model.answerAlways('All is well');
  await using company = await startCompanyServer();
  const shared = shareTwins(company);
  const options = withModel(model);
  await using workbench = await openWorkbench({
    ...options,
    // This takes the place of the `prepare` spread in from `options`, so it has to call that one
    // itself, or what the model needs wouldn't be set up.
    prepare(dataDir) {
      options.prepare?.(dataDir);
      showMap(dataDir);
    },
  });
  const { page, backend } = workbench;
  await openScreen(page, 'Business Twin');
  await button(page, 'Import business package').waitFor();
  // `count` doesn't wait. The import button has been seen by now, so zero means that the screen is
  // there without a team, not that it is still loading.
  expect(await button(page, 'Team collaboration').count()).toBe(0);
  await join(backend, company);
  const { id } = shared.publish(OFFERS, 'Offers of the team');
  await using ben = await openTeamWorkbench(company, BEN, id);
  const field = (key: string) => `${id}:field:offers:${key}`;
  await ben.addOffer({ [field('title')]: 'Tents' });
  const rowId = String((await ben.offers()).Tents!.id);

  await press(page, 'Team collaboration');
  await press(page, 'Open business');
  await page.getByText('3 capabilities unbound').last().waitFor();
  await page.getByLabel('Check the offer').selectOption('agent-101-gongzuo');
  // What happens elsewhere leaves a choice alone that isn't saved yet.
  const heard = page.waitForResponse(response => response.url().endsWith('/executions'));
  // Ben's request makes the page read the executions again while the chosen agent isn't saved yet.
  // The response is listened for beforehand, as it could otherwise be missed.
  await ben.twin('POST /executions', { rowId, capabilityKey: 'check' });
  await heard;
  await press(page, 'Save binding');
  await page.getByText('Local capability binding updated').waitFor();
  await press(page, 'Assign this device');
  await button(page, 'This device is on duty').waitFor();
  await page.getByText('Execution and member diagnostics').press('Enter');
  await page.getByText('Offers · Tents · Completed').waitFor();

  // A colleague's computer has taken something that may be done only once, and never comes back.
  const { facts } = shared.twins.get(id)!;
  // The copy leaves out these four, so that it doesn't carry the number, time and hash of a fact
  // that the server has already accepted.
  const {
    companyId: _c,
    seq: _s,
    receivedAt: _r,
    contentHash: _h,
    ...asked
  } = facts.find(({ type }) => type === 'execution.requested')!;
  // The fact's id 'left' also serves as the id of the request, which the claim names as its
  // `requestId`. No workbench of this test runs as the instance 'gone', so nobody will finish the
  // work.
  const gone = { ...asked, factId: 'left', actor: { ...asked.actor, instanceId: 'gone' } };
  // A lease of 300 milliseconds runs out during the test. After that the claimed request is shown
  // as not finished and can be done again.
  const leaseUntil = new Date(Date.now() + 300).toISOString();
  const claim = { factId: 'taken', type: 'execution.claimed', payload: { requestId: 'left', leaseUntil } };
  const { version } = shared.twins.get(id)!.projection.entities[asked.entityKey]!;
  shared.accept(id, gone as TwinFact);
  // `claim` is spread after `gone` and so replaces id, type and payload, while the actor stays the
  // same. The request has to be accepted first, because the claim refers to it.
  shared.accept(id, { ...gone, ...claim, baseVersion: version } as TwinFact);
  await page.getByText('Offers · Tents · Not finished').waitFor();
  await press(page, 'Do it again');
  await page.getByText('Execution result submitted').waitFor();
  await page.getByText('It was taken and never finished, and has been done again since').waitFor();
  expect(await page.getByText('Execution action failed').count()).toBe(0);

  // Just the user's requests are cut off, as the entry is made under the user's member id. Ben can
  // still reach the server, so his change below arrives first.
  shared.disturbed.set(MEMBER.member_id, request => void request.socket.destroy());
  const path = `/api/map/rows/${encodeURIComponent(rowId)}`;
  // This is stored locally and can't be sent. With Ben's change to the same field it becomes a
  // conflict once the connection is back.
  await backend.json(path, { method: 'PATCH', body: { values: { [field('title')]: 'Blue tents' } } });
  await ben.changeOffer(rowId, { [field('title')]: 'Red tents' });
  await page.getByRole('heading', { name: 'Offline' }).waitFor();
  // Three failures are told apart in this test: no connection is 'Offline', this answer is
  // reported by its status, and the 401 further down counts as an expired login.
  shared.disturbed.set(MEMBER.member_id, DISTURBANCES.proxy);
  await press(page, 'Sync now');
  await page.getByText('Synchronization failed: The company server answered with HTTP 403').waitFor();
  shared.disturbed.clear();
  await press(page, 'Sync now');
  await page.getByText('Somebody else has changed it meanwhile').waitFor();
  // The value on the left is the colleague's, the one on the right the user's own.
  await page.getByText('title Red tents → Blue tents').waitFor();
  await press(page, 'Discard local conflict');
  // Escape closes the question without an answer. The conflict must still be there, which is why
  // the same button can be pressed again.
  await page.keyboard.press('Escape');
  await press(page, 'Discard local conflict');
  await press(page, 'Discard change');
  await page.getByText('No pending or conflicting items').waitFor();
  // Giving up the own change also has to bring the colleague's value into the local row.
  await waitUntil(async () => (await backend.json(path)).row.values[field('title')] === 'Red tents');

  // Nobody presses 'Sync now' after this. The page has to find out by itself, and says so both in
  // the dialog and in the overview.
  shared.disturbed.set(MEMBER.member_id, (_request, response) => {
    response.writeHead(401, { 'Content-Type': 'application/json' }).end('{"success":false,"code":"TOKEN"}');
  });
  await page.getByRole('heading', { name: 'Login expired' }).waitFor();
  await page.getByRole('dialog').getByText('Your login at the company has expired').waitFor();
  await page.locator('.overview').getByText('Your login at the company has expired').waitFor();
  // A business that can't be read at the moment mustn't be taken for none at all.
  expect(await page.getByText('Create a business first').count()).toBe(0);
  shared.disturbed.clear();
  await press(page, 'Sync now');
  await page.getByText('Local capability bindings').waitFor();
  // Closing is told apart from the failures before: the login still holds, but the bindings can no
  // longer be saved. Opened again, the business comes back with the next synchronization.
  shared.hidden.add(id);
  await page.getByText('An administrator closed this business twin').waitFor();
  expect(await button(page, 'Save binding').count()).toBe(0);
  shared.hidden.clear();
  await press(page, 'Sync now');
  await page.getByText('Local capability bindings').waitFor();
  await button(page, 'Sync now').waitFor();

  // The drawer was opened from another place than it leaves the user at.
  await page.keyboard.press('Escape');
  await page.locator('button:focus', { hasText: 'Team collaboration' }).waitFor();
  await press(page, 'Sales');
  await press(page, 'Write offers');
  // The work was done while the row was still called 'Tents'. It is listed under the title that
  // the row has now.
  await page.getByText('Offers · Red tents · Completed').first().waitFor();
  await page.getByRole('button', { name: 'Sales · Send offers' }).press('Enter');
  await page.getByRole('dialog', { name: 'Send offers' }).waitFor();
});

test('rows of the team say what it doesn’t know yet, and take files and work for everybody', async () => {
  await using company = await startCompanyServer();
  const shared = shareTwins(company);
  const { id } = shared.publish(OFFERS);
  await using ben = await openTeamWorkbench(company, BEN, id);
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  await join(backend, company);
  const field = (key: string) => `${id}:field:offers:${key}`;
  await ben.addOffer({ [field('title')]: 'Tents' });
  await openScreen(page, 'Business Twin');
  await press(page, 'Sales');
  await press(page, 'Offers');
  expect(await button(page, 'Edit table').count()).toBe(0);

  await press(page, 'Tents');
  // The chooser opens as soon as the key is pressed, so the waiting has to begin together with it.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Choose file')]);
  await chooser.setFiles({ name: 'offer.txt', mimeType: 'text/plain', buffer: Buffer.from('Cheap') });
  await button(page, 'offer.txt').waitFor();
  await saveRow(page);
  await page.getByRole('dialog').last().getByRole('cell', { name: 'offer.txt' }).waitFor();
  // Ben's row holds a reference with an `artifactId` and not the content itself. Fetching that
  // through his own backend shows that the file has reached the colleague as well.
  await ben.sync();
  const { file } = (await ben.offers()).Tents as any;
  const content = await ben.backend.request(`/api/team-twins/${id}/artifacts/${file.artifactId}/content`);
  expect(await content.text()).toBe('Cheap');

  // Without a connection the row can still be saved, so `saveRow` succeeds and the row is marked
  // as not sent.
  shared.disturbed.set(MEMBER.member_id, request => void request.socket.destroy());
  await press(page, 'Tents');
  await page.getByLabel('title').fill('Blue tents');
  await saveRow(page);
  await page.getByRole('button', { name: 'Not sent to the team yet' }).waitFor();
  shared.disturbed.clear();
  // Nothing is pressed after the connection is back. The waiting change has to be sent by itself,
  // and the mark goes with it.
  await page.getByRole('button', { name: 'Not sent to the team yet' }).waitFor({ state: 'detached' });

  await page.getByRole('checkbox', { name: 'Select', exact: true }).first().check();
  await press(page, 'Run batch');
  await page.getByRole('button', { name: 'Check the offer' }).press('Enter');
  // Two buttons may have this name, the one above the table and the one in the dialog. The last is
  // the dialog's.
  await button(page, 'Run batch').last().press('Enter');
  await page.getByText('1 row is asked of whoever is on duty').waitFor();
  await page.getByRole('dialog', { name: 'Check the offer' }).waitFor({ state: 'detached' });
  await ben.sync();
  const { requests } = await ben.twin('GET /executions');
  expect(requests).toMatchObject([{ capabilityKey: 'check' }]);

  // The colleague's agent can't do it, and who has asked opens the row from the notice.
  const [{ requestId, entityKey }] = requests;
  // The newest fact serves as a template for what the colleague's agent reports. As above, what
  // belongs to the accepted fact itself is left out.
  const {
    companyId: _c,
    seq: _s,
    receivedAt: _r,
    contentHash: _h,
    ...asked
  } = shared.twins.get(id)!.facts.at(-1)!;
  const actor = { memberId: BEN.member_id, instanceId: 'ben', kind: 'agent' } as const;
  // Later parts win, so type, actor, entity and payload replace those of the template. The type
  // doubles as the fact's id, which works here because the two facts told are of different types.
  const tell = (type: string, payload: object, baseVersion?: number) =>
    shared.accept(id, {
      ...{ ...asked, factId: type, actor, entityKey, type },
      ...{ payload: { requestId, ...payload }, baseVersion },
    } as TwinFact);
  const { version } = shared.twins.get(id)!.projection.entities[entityKey]!;
  // The claim comes before the failure, against the version just read. Its lease of a minute is
  // long enough not to run out before the failure is told.
  tell('execution.claimed', { leaseUntil: new Date(Date.now() + 60_000).toISOString() }, version);
  tell('execution.failed', { error: 'There is no price', resultFactIds: [] });
  await openScreen(page, 'Chat');
  await page
    .getByRole('button', { name: /^System Notifications/ })
    .first()
    .click();
  await page.getByText('There is no price').waitFor();
  await page.getByRole('link', { name: 'Blue tents' }).click();

  await page.getByLabel('title').fill('Green tents');
  // Reading still works and everything else is refused, as for a member who may look but not
  // write. A refusal of the reads as well would hide which of the two the message is about.
  shared.disturbed.set(MEMBER.member_id, (request, response, body) => {
    if (request.method === 'GET') return shared.answer(request, response, body);
    response.writeHead(403, { 'Content-Type': 'application/json' }).end('{"success":false,"code":"READER"}');
  });
  await press(page, 'Save');
  await page.getByText('You may see this business, but not change this').waitFor();
  shared.disturbed.clear();
  // The row stays open while the business is closed. Saving is refused, and the check at the end
  // makes sure that the user's words are still in the field.
  shared.hidden.add(id);
  await page.getByText('An administrator has closed this business').waitFor();
  await press(page, 'Save');
  await page.getByRole('alert').getByText('An administrator has closed this business').waitFor();
  expect(await page.getByLabel('title').inputValue()).toBe('Green tents');
});

test('who writes the same as a faster colleague decides anew, at once or later', async () => {
  await using company = await startCompanyServer();
  const shared = shareTwins(company);
  const { id } = shared.publish(OFFERS);
  await using ben = await openTeamWorkbench(company, BEN, id);
  await using workbench = await openWorkbench({ prepare: showMap });
  const { page, backend } = workbench;
  await join(backend, company);
  // Writes through the user's backend and past the page, so no dialog is there to ask about a
  // colleague's change. What can't be sent ends up among the conflicts.
  const change = (rowId: string, values: object) =>
    backend.json(`/api/map/rows/${encodeURIComponent(rowId)}`, { method: 'PATCH', body: { values } });
  for (const title of ['Tents', 'Chairs', 'Lamps']) await ben.addOffer({ title, state: 'draft' });
  const offers = await ben.offers();
  const [tents, chairs, lamps] = ['Tents', 'Chairs', 'Lamps'].map(title => String(offers[title]!.id));
  /** The colleague changes a row just before the user's change arrives. */
  const overtake = (rowId: string, values: Record<string, unknown>) =>
    shared.disturbed.set(MEMBER.member_id, async (...exchange) => {
      // Reads pass through untouched. The first POST ends the disturbance, so one change is
      // overtaken and the later ones go straight through.
      if (exchange[0].method === 'POST') {
        shared.disturbed.clear();
        // Waiting for Ben here holds the user's request back. By the time it is answered below,
        // the server already has the colleague's value.
        await ben.changeOffer(rowId, values);
      }
      shared.answer(...exchange);
    });

  await openScreen(page, 'Business Twin');
  await press(page, 'Sales');
  await press(page, 'Offers');
  await press(page, 'Tents');
  await page.getByLabel('title').fill('Blue tents');
  // Set up after the typing, immediately before 'Save', so that the request it catches is the one
  // of this save.
  overtake(tents!, { title: 'Red tents' });
  await press(page, 'Save');
  await page.getByRole('alert').getByText('A colleague has just changed the same').waitFor();
  await page.getByText('A colleague has written in “title”: Red tents').waitFor();
  expect(await page.getByLabel('title').inputValue()).toBe('Blue tents');
  // The same text is saved again. Now that the colleague's value has been shown, this counts as a
  // decision to replace it, so it goes through.
  await saveRow(page);
  await button(page, 'Blue tents').waitFor();
  await waitUntil(async () => (await ben.offers())['Blue tents']);
  // It may also have arrived while the user was still writing.
  await press(page, 'Blue tents');
  await page.getByLabel('title').fill('Black tents');
  // This time nothing is overtaken on the way: the new title is in the grid before the user saves.
  // The dialog must object all the same, as its user hasn't been told.
  await ben.changeOffer(tents!, { title: 'White tents' });
  await button(page, 'White tents').waitFor();
  await page.getByLabel('amount').fill('7');
  await press(page, 'Save');
  await page.getByRole('alert').getByText('A colleague has just changed the same').waitFor();
  // Each further change of others is told, too.
  await ben.changeOffer(tents!, { amount: 8 });
  // The local row must have the 8 before 'Save' is pressed again. Otherwise the second refusal,
  // which names both the amount and the title, could fail to come.
  await waitUntil(async () => {
    const { row } = await backend.json(`/api/map/rows/${encodeURIComponent(tents!)}`);
    return row.values[`${id}:field:offers:amount`] === 8;
  });
  await press(page, 'Save');
  await page.getByText('A colleague has written in “amount”: 8').waitFor();
  await page.getByText('A colleague has written in “title”: White tents').waitFor();
  // Both values of the colleague have been told by now, so this third attempt is the one that
  // counts.
  await saveRow(page);
  await button(page, 'Black tents').waitFor();

  await press(page, 'Board');
  const column = (state: string) => page.getByRole('region', { name: state, exact: true });
  // Dragging a card has no dialog in which to decide anew. The user's 'ready' is dropped, and the
  // card ends up in the colleague's column, 'checked'.
  overtake(chairs!, { state: 'checked' });
  await page.getByRole('article').filter({ hasText: 'Chairs' }).dragTo(column('ready'));
  await page.getByText('A colleague has just changed the same').waitFor();
  await column('checked').getByText('Chairs').waitFor();

  // Three changes of the user pile up while the server is down, and Ben touches the same rows
  // meanwhile. This gives two conflicts over a field and one over a deleted row.
  shared.disturbed.set(MEMBER.member_id, DISTURBANCES.down);
  await change(chairs!, { state: 'ready' });
  await change(lamps!, { state: 'ready' });
  await change(tents!, { title: 'Green tents' });
  await ben.changeOffer(tents!, { title: 'Pink tents', amount: 3 });
  await ben.changeOffer(chairs!, { state: 'draft' });
  await ben.map(`DELETE /rows/${lamps}`);
  shared.disturbed.clear();
  await press(page, 'Grid');
  const marks = page.getByRole('button', { name: 'The team doesn’t have this change' });
  // `nth(1)` is the second mark. Tents and Chairs have one each; the deleted row of Lamps turns up
  // in the list of conflicts instead.
  await marks.nth(1).waitFor();
  await press(page, 'Green tents');
  await page.getByText('A colleague has written in “title”: Pink tents').waitFor();
  await page.getByText('Save to replace the colleague’s values with yours').waitFor();
  await saveRow(page);
  // Ben's amount of 3 has to survive: the save replaces the title, where the two disagree, and
  // leaves alone what the user hasn't changed.
  await waitUntil(async () => (await ben.offers())['Green tents']?.amount === 3);
  await marks.nth(1).waitFor({ state: 'detached' });
  // A click needs exactly one match, so the mark of Tents must have gone before. The mark leads to
  // the list with the focus on the conflict of its own row, Chairs.
  await marks.click();
  const line = page.locator('li:focus');
  await line.getByText('Offers · Chairs').waitFor();
  await line.getByText('state draft → ready').waitFor();
  const gone = page.getByRole('listitem').filter({ hasText: 'Offers · Lamps' });
  await gone.getByText('The row has been deleted meanwhile').waitFor();
  // Chairs and Lamps are the two that are counted. The question stays open while the next steps
  // bring about a third conflict.
  await press(page, 'Discard all 2 conflicts');
  shared.disturbed.set(MEMBER.member_id, DISTURBANCES.down);
  await change(tents!, { title: 'Grey tents' });
  await ben.changeOffer(tents!, { title: 'Old tents' });
  shared.disturbed.clear();
  await page.getByText('title Old tents → Grey tents').waitFor();
  // The answer holds for the two conflicts that the question was about, although the list shows
  // three by now.
  await page.getByRole('dialog', { name: 'Discard all' }).getByRole('button').last().press('Enter');
  await gone.waitFor({ state: 'detached' });
  // What has come since then wasn't meant.
  await press(page, 'Discard local conflict');
  await press(page, 'Discard change');
  await page.getByText('No pending or conflicting items').waitFor();
  // The server was down twice and several saves were refused, yet none of it may have been
  // recorded as a problem of the workbench.
  expect(workbench.problems).toEqual([]);
});
