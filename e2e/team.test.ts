/*
 * Drives the Agents and Crews screens in a browser against a running backend, and compares what
 * the page shows with what the backend has stored. Every test opens its own workbench and takes a
 * page and a backend from it; `await using` disposes of it when the test ends. What the user does
 * goes through the page, while what happens elsewhere is sent straight to the backend, so that
 * both can meet in one open form. Stored records are read after a visible text has shown that the
 * action is through.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type TestBackend, waitUntil } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { addNodes, addTable, mapCalls } from '../testing/map.ts';

/** By keyboard, so that this road is tried too. */
const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).last().press('Enter');
/**
 * The label is matched as the beginning of the field's name, so whatever follows it there doesn't
 * matter. It becomes part of a pattern, so characters with a meaning in patterns would have to be
 * escaped.
 */
const fill = (page: Page, label: string, text: string) =>
  page.getByRole('textbox', { name: new RegExp(`^${label}`) }).fill(text);
const member = (page: Page, name: string) => page.locator('.member', { hasText: name });

const readAgents = async (backend: TestBackend) => (await backend.json('/api/crewai/agents')).agents;
const readCrews = async (backend: TestBackend) => (await backend.json('/api/crewai/crews')).crews;

/** Answers the agent's id. */
async function addAgent(backend: TestBackend, name: string, fields = {}): Promise<string> {
  // The given fields come last and so replace the defaults: `{ backstory: story('') }` takes the
  // place of 'Careful', and `{ llmId: 'gone' }` is added to the rest.
  const body = { name, role: 'Writer', goal: 'Notes', backstory: 'Careful', ...fields };
  return (await backend.json('/api/crewai/agents', { body })).agent.id;
}

/**
 * Deletes an entry of the list through its dialog, with the text in `losses` expected there. It
 * returns once the answer is given, not once the entry is gone: the backend may still refuse, so
 * callers wait for the outcome themselves.
 */
async function remove(page: Page, name: string, losses = ''): Promise<void> {
  // `press` puts the focus on the entry first, and Tab then moves it one step on. The Enter that
  // follows therefore relies on the entry's delete button coming right behind it in the tab order.
  await page.getByRole('button', { name }).press('Tab');
  await page.keyboard.press('Enter');
  const dialog = page.getByRole('dialog');
  const answer = dialog.getByRole('button', { name: 'Delete' });
  await answer.waitFor();
  expect(await dialog.innerText()).toContain(losses);
  // However much is lost, the answers stay in view.
  expect((await answer.boundingBox())!.y).toBeLessThan(page.viewportSize()!.height);
  // What is out of sight is read with the keyboard.
  const text = dialog.locator('> p');
  // `scrollTop` may be a fraction while the two heights are rounded, hence the one pixel of
  // tolerance. At 99.5 + 200 against 300 the end counts as reached, since 299.5 isn't below 299.
  const isCut = () =>
    text.evaluate(element => element.scrollTop + element.clientHeight < element.scrollHeight - 1);
  // A text that fits has nothing to scroll to, so the keys are spared there.
  if (await isCut()) {
    await page.keyboard.press('Shift+Tab');
    await page.keyboard.press('End');
    // The scrolling may still be under way when the key press returns, so the position is asked
    // for repeatedly.
    await expect.poll(isCut).toBe(false);
  }
  await answer.press('Enter');
}

test('a team is made and deleted with the keyboard alone', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  // Unlike `press`, this sends the keys to whatever has the focus at that moment, so it also tests
  // where the page has put it.
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name);
  };
  // No field is chosen by name for the first three texts. The form has to open with the focus in
  // the name, and Tab has to lead on to the role and the goal, or the texts land in the wrong
  // fields.
  const writeAgent = async (name: string) => {
    await press(page, 'New Agent');
    for (const text of [name, 'Writer', 'Notes']) {
      await page.keyboard.type(text);
      await keys('Tab');
    }
    // This moves the focus to the button, away from the fields. 'Careful' can reach the backstory
    // just because the refused form puts the focus there itself.
    await press(page, 'Create');
    // What is missing has the keyboard.
    await page.getByText('Please fill in the backstory').last().waitFor();
    await page.keyboard.type('Careful');
    // Enter inside a field has to send the form as well, without the Create button.
    await page.getByRole('textbox', { name: /^Goal/ }).press('Enter');
    await page.getByRole('button', { name }).waitFor();
  };
  await press(page, 'Agents');
  await writeAgent('Ada');
  await writeAgent('Ben');
  // The list may hold agents that were there before, so the two new ones are taken from its end,
  // in the order they were made.
  const [ada, ben] = (await readAgents(backend)).slice(-2);
  expect(ada).toMatchObject({ name: 'Ada', role: 'Writer', goal: 'Notes', backstory: 'Careful', tools: [] });

  await press(page, 'Crews');
  await press(page, 'New Crew');
  await page.keyboard.type('Launch');
  // From here on Create is refused for one gap after another: description, members, task, manager.
  // After each message that one gap is dealt with, so the next message shows that the form has got
  // one check further.
  await press(page, 'Create');
  await page.getByText('Please fill in the description').waitFor();
  await page.keyboard.type('Names and texts');
  await press(page, 'Create');
  await page.getByText('Please select at least one member Agent').waitFor();
  await page.getByRole('checkbox', { name: 'Ada' }).press('Space');
  await page.getByRole('checkbox', { name: 'Ben' }).press('Space');
  await press(page, 'Create');
  await page.getByText('Sequential mode requires at least one predefined task').waitFor();
  // Free-form is stored as 'hierarchical'. It gets by without a task, but asks for a manager
  // instead.
  await page.getByLabel('Process').selectOption('Free-form');
  await press(page, 'Create');
  await page.getByText('Free-form mode requires a Manager Agent').waitFor();
  await member(page, 'Ada').getByRole('radio').press('Space');
  await member(page, 'Ben').getByRole('combobox').selectOption('Speak only when mentioned');
  // Ada, Ben becomes Ben, Ada; the two keys after it lead to Ada, Ben and back to Ben, Ada. They
  // go to the focused element, so the handle must keep the focus while its row moves.
  await member(page, 'Ben').getByTitle('Drag to reorder speaking order').press('ArrowUp');
  await keys('ArrowDown', 'ArrowUp');
  await press(page, 'Create');
  await page.getByRole('button', { name: 'Launch' }).waitFor();
  // `toMatchObject` lets further fields of a crew pass, but the length of an array has to agree,
  // so this also says that there is a single crew.
  expect(await readCrews(backend)).toMatchObject([
    {
      name: 'Launch',
      description: 'Names and texts',
      process: 'hierarchical',
      agentIds: [ben.id, ada.id],
      managerAgentId: ada.id,
      memberSpeakModes: { [ben.id]: 'mention' },
      tasks: [],
    },
  ]);

  await press(page, 'Members');
  // Ada is still in the crew, so this first attempt is refused. She can be deleted further down,
  // after the crew has gone.
  await remove(page, 'Ada');
  const reason = "Agent belongs to crew 'Launch' and cannot be deleted. Remove from crew first.";
  await page.getByText(`Delete failed: ${reason}`).waitFor();
  await press(page, 'Crews');
  await remove(page, 'Launch');
  await page.getByText('No Crews yet').waitFor();
  await press(page, 'Members');
  // The trigger is written into the backend's own database file. Its description has 20 + 150 × 20
  // = 3020 characters, far more than a short question holds, and `remove` scrolls if the text is
  // cut.
  const database = new Database(join(backend.dataDir, 'db', 'morlith.db'));
  database
    .prepare(
      `INSERT INTO hooks (id, agent_id, description, type, config_json, instruction) VALUES ('h', ?, ?, 'time', ?, '')`,
    )
    .run(
      ada.id,
      `Water the roses at 7${' and look for snails'.repeat(150)}`,
      '{"kind":"daily","times":["07:00"]}',
    );
  database.close();
  const [nodeId] = await addNodes(backend, 'Desk');
  // Mounted at the node that gets the table 'Bookings', the agent follows its rows. That makes a
  // second trigger, besides the one written into `hooks`.
  await mapCalls(backend)('POST /mounts', { nodeId, itemType: 'agent', itemId: ada.id });
  await addTable(backend, nodeId!, 'Bookings', [{ name: 'Guest' }]);
  const triggers = [
    'Its triggers are deleted with it:',
    'Follows the rows of “Bookings”',
    'Water the roses at 7',
  ];
  // Joined, this is one string with line breaks and bullets, so heading, entries and their order
  // are compared together. The long description is matched by its beginning.
  await remove(page, 'Ada', triggers.join('\n· '));
  await page.getByText('Agent deleted').waitFor();
  expect((await readAgents(backend)).map(({ id }: { id: string }) => id)).not.toContain(ada.id);
});

test('a crew is changed: members by dragging, tasks, and who is no longer in it', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const [a, b, c] = [
    await addAgent(backend, 'Ada'),
    await addAgent(backend, 'Ben'),
    await addAgent(backend, 'Cleo'),
  ];
  // `maxIterations` and `cache` aren't touched in the form below. They are compared again at the
  // end, since a save has to keep them.
  const crew = {
    name: 'Launch',
    description: 'Texts',
    agentIds: [a, b, c],
    process: 'hierarchical',
    managerAgentId: a,
    memberSpeakModes: { [a]: 'mention', [b]: 'mention' },
    tasks: [],
    maxIterations: 7,
    cache: false,
  };
  await backend.request('/api/crewai/crews', { body: crew });
  await press(page, 'Agents');
  await press(page, 'Crews');
  const open = () => page.getByRole('button', { name: 'Launch' }).click();
  await open();
  const rows = () => page.locator('.member .item__text').allTextContents();
  const drag = (from: string, to: string) => member(page, from).locator('.grip').dragTo(member(page, to));
  // A dragged row takes the place of the one it is dropped on: upwards it lands before Ada, and
  // downwards, in the next drag, behind Ben.
  await drag('Cleo', 'Ada');
  expect((await rows()).map(text => text.trim())).toEqual(['Cleo', 'Ada', 'Ben']);
  await drag('Cleo', 'Ben');
  expect((await rows()).map(text => text.trim())).toEqual(['Ada', 'Ben', 'Cleo']);
  await press(page, 'Cancel editing');
  await open();
  expect(await page.getByPlaceholder('Task description; use {input}').count()).toBe(0);

  // Taking Ada out turns a, b, c into b, c and also takes the manager away, so the update is
  // refused. Put back, she comes last, as b, c, a, and isn't the manager again by herself.
  await page.getByRole('checkbox', { name: 'Ada' }).uncheck();
  await press(page, 'Update');
  await page.getByText('Free-form mode requires a Manager Agent').waitFor();
  await page.getByRole('checkbox', { name: 'Ada' }).check();
  expect(await member(page, 'Ada').getByRole('radio').isChecked()).toBe(false);
  await member(page, 'Cleo').getByRole('radio').check();
  await page.getByLabel('Process').selectOption('Sequential');
  for (const text of ['first', 'second', 'third']) {
    await press(page, '+ Add task');
    await page.getByPlaceholder('Task description; use {input}').last().fill(text);
  }
  await page.locator('.task').first().getByRole('combobox').selectOption('Ben');
  // `nth` counts from zero, so this deletes 'second'.
  await page.locator('.task').nth(1).getByTitle('Delete').press('Enter');
  await press(page, 'Update');
  await page.getByText('Crew saved').waitFor();
  // The remaining tasks aren't numbered anew: 'third' keeps the id task-03 and the order 2
  // although it is now the second. The manager chosen under Free-form stays stored with the
  // sequential crew.
  expect(await readCrews(backend)).toMatchObject([
    {
      agentIds: [b, c, a],
      process: 'sequential',
      managerAgentId: c,
      memberSpeakModes: { [b]: 'mention' },
      maxIterations: 7,
      cache: false,
      tasks: [
        { id: 'task-01', agentId: b, description: 'first', order: 0 },
        { id: 'task-03', agentId: '', description: 'third', order: 2 },
      ],
    },
  ]);
});

test('an open agent takes in what it learns, but nothing over the words of its user', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const id = await addAgent(backend, 'Ada', { llmId: 'gone' });
  const learn = (experience: string) =>
    backend.request(`/api/crewai/agents/${id}`, { method: 'PATCH', body: { experience } });
  await press(page, 'Agents');
  await page.getByRole('button', { name: 'Ada' }).click();
  const experience = page.getByRole('textbox', { name: 'Experience' });
  // The form has an unsaved change before the experience arrives. The untouched field has to take
  // in the new text, while the role keeps the user's.
  await fill(page, 'Role', 'Editor');
  await learn('Short sentences');
  await waitUntil(async () => (await experience.inputValue()) === 'Short sentences');
  expect(await page.getByRole('textbox', { name: 'Role' }).inputValue()).toBe('Editor');

  await experience.fill('My own words');
  await learn('More');
  // Ben serves as a signal. He is added after 'More' was stored, so once he is in the list, the
  // page has heard of something later, and the check below doesn't come too early.
  await addAgent(backend, 'Ben');
  await page.getByRole('button', { name: 'Ben' }).waitFor();
  expect(await experience.inputValue()).toBe('My own words');

  // The screen is as it was left.
  await page.setViewportSize({ width: 900, height: 400 });
  await experience.scrollIntoViewIfNeeded();
  // The page hears of it with the next frame.
  await page.evaluate('new Promise(requestAnimationFrame)');
  // The same place after leaving and coming back means that the form is scrolled as before, not
  // merely that its texts are still there.
  const place = await experience.boundingBox();
  await press(page, 'System');
  await press(page, 'Agents');
  expect(await experience.boundingBox()).toEqual(place);
  await press(page, 'Update');
  await page.getByText('Agent saved').waitFor();
  expect((await readAgents(backend)).find((agent: { id: string }) => agent.id === id)).toMatchObject({
    role: 'Editor',
    experience: 'My own words',
    llmId: 'gone',
  });
});

test('a save changes what the user has changed, and nothing is dropped without being asked', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const change = (path: string, body: object) => backend.request(path, { method: 'PATCH', body });
  const story = (user: string) => `## §1 Ways\n\nBe brief.\n\n## §3 User\n\n- Name:${user}`;
  const id = await addAgent(backend, '007', { backstory: story('') });
  const crew = { name: 'Launch', description: 'Texts', agentIds: [id], process: 'hierarchical' };
  const created = await backend.json('/api/crewai/crews', { body: { ...crew, managerAgentId: id } });
  await openScreen(page, 'Agents');
  await page.getByRole('button', { name: '007' }).click();
  // The user changes §1 and the backend §3 of the same text. The save has to bring both together,
  // 'Be kind.' and '- Name: Ann', so neither version may simply replace the other.
  await fill(page, 'Backstory', story('').replace('brief', 'kind'));
  await change(`/api/crewai/agents/${id}`, { backstory: story(' Ann'), goal: 'Letters' });
  // Goal and backstory were sent in one request, so the new goal in the form shows that the change
  // has reached the page before the update.
  await waitUntil(
    async () => (await page.getByRole('textbox', { name: /^Goal/ }).inputValue()) === 'Letters',
  );

  // Choosing another agent with unsaved changes brings up a question. After Cancel the form must
  // still be that of 007.
  await page.getByRole('button', { name: 'Work Assistant' }).click();
  await press(page, 'Cancel');
  expect(await page.getByRole('textbox', { name: /^Name/ }).inputValue()).toBe('007');
  await press(page, 'Update');
  await page.getByText('Agent saved').waitFor();
  expect((await readAgents(backend)).find((agent: { id: string }) => agent.id === id)).toMatchObject({
    name: '007',
    goal: 'Letters',
    backstory: story(' Ann').replace('brief', 'kind'),
  });

  await press(page, 'Crews');
  await page.getByRole('button', { name: 'Launch' }).click();
  await fill(page, 'Name', 'Start');
  // Nothing waits here for the page to hear of the new description. Whether it has or not, saving
  // the changed name mustn't put the old description back.
  await change(`/api/crewai/crews/${created.crew.id}`, { description: 'Names' });
  await press(page, 'Update');
  await page.getByText('Crew saved').waitFor();
  expect(await readCrews(backend)).toMatchObject([{ name: 'Start', description: 'Names' }]);
});

test('a list that could not be read says so until it is there, and no notice lies over a button', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  // The pattern ends with the path, so requests for a single agent, with an id behind it, aren't
  // caught.
  const address = /\/api\/crewai\/agents$/;
  await page.route(address, route => route.abort());
  await page.getByRole('button', { name: 'Agents', exact: true }).click();
  await page.getByText("This couldn't be loaded").waitFor();
  await page.unroute(address);
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByRole('button', { name: 'Work Assistant' }).waitFor();

  await page.getByRole('button', { name: 'New Agent' }).click();
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('textbox', { name: /^Name/ }).fill('Ada');
  // The notice would go away by itself.
  await page.clock.install();
  // The jump of a minute lets timers that are already running expire, and then the page's clock
  // stands still. A notice shown after this can't time out, so if it goes, leaving the form has
  // removed it.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByText('Please fill in the role').waitFor();
  await page.getByRole('button', { name: 'New Agent' }).click();
  await press(page, "Don't Save & Close");
  await page.clock.runFor(1000);
  await page.getByText('Please fill in the role').waitFor({ state: 'detached' });
});

test('what others delete while it is open goes away with a word, but not what the user is writing', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const remove = (path: string) => backend.request(path, { method: 'DELETE' });
  const open = (name: string) => page.getByRole('button', { name }).press('Enter');

  const [ada, ben] = [await addAgent(backend, 'Ada'), await addAgent(backend, 'Ben')];
  await openScreen(page, 'Agents');
  await open('Ada');
  // The waiting starts before the deletion, as the notice might otherwise have come and gone
  // unseen.
  const isTold = page.locator('.toast', { hasText: 'Agent deleted' }).waitFor();
  await remove(`/api/crewai/agents/${ada}`);
  await isTold;
  await page.getByText('No Agent selected').waitFor();
  await open('Ben');
  await fill(page, 'Role', 'Editor');
  // Ben's form holds an unsaved role. He leaves the list, but the form stays open, whereas Ada's,
  // without changes, was closed.
  await remove(`/api/crewai/agents/${ben}`);
  await page.getByRole('button', { name: 'Ben' }).waitFor({ state: 'detached' });
  expect(await page.getByRole('textbox', { name: /^Role/ }).inputValue()).toBe('Editor');

  const cleo = await addAgent(backend, 'Cleo');
  await press(page, 'Crews');
  await press(page, 'New Crew');
  await page.getByRole('checkbox', { name: 'Cleo' }).check();
  await page.getByLabel('Process').selectOption('Free-form');
  // Without this the wait for 'detached' at the end could succeed at once, because no member had
  // been shown yet.
  await member(page, 'Cleo').waitFor();
  await remove(`/api/crewai/agents/${cleo}`);
  await page.locator('.member').waitFor({ state: 'detached' });
});
