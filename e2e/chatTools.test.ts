/*
 * Drives the chat in a real browser page while a scripted model server supplies the replies, so
 * each test decides what the model says and when. A test opens its own server and workbench, sends
 * messages through the composer or the backend's API, and then checks both what the page shows and
 * what the backend has stored. Sending does not wait for a reply, so the tests wait for a visible
 * text or a recorded request before they go on. Where a reply must arrive in the middle of
 * something else, a promise holds it back.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { waitUntil } from '../testing/backend.ts';
import { openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { finish, markerIn } from '../testing/jobs.ts';
import { type ModelAnswer, startModelServer } from '../testing/modelServer.ts';

const agents = ['ann', 'ben'];
const composer = (page: Page) => page.getByPlaceholder('Type a message');
/**
 * Takes the last match because a conversation can hold several buttons of the same name, and the
 * newest stands furthest down.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last();
async function say(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press('Enter');
}
/**
 * The name matches as a substring here, unlike in `button`, so an entry whose label holds more
 * than the name is still found.
 */
const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click();
/**
 * Takes a snapshot without waiting for anything to appear. Callers must first wait for the text
 * they expect.
 */
const said = (page: Page) => page.locator('.bubble, .md, .msg__note, .offer h3').allInnerTexts();
/** What the conversation says must not depend on the page. */
async function expectTheSameAfterReload(page: Page): Promise<string[]> {
  // The conversation must have settled by now: a reply that is still growing would make the two
  // snapshots differ. After the reload the count is awaited first, as messages come in gradually,
  // and only then are the texts compared.
  const before = await said(page);
  await page.reload();
  await waitUntil(async () => (await said(page)).length === before.length);
  expect(await said(page)).toEqual(before);
  return before;
}

test.each(['Agent ann', 'Desk'])('a plan of %s becomes a job that the chat leads to', async name => {
  await using model = await startModelServer();
  // Disposal runs in reverse order, also when an assertion fails, so the workbench goes before the
  // model server it talks to.
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  const crew = { name: 'Desk', description: 'Texts', agentIds: agents, managerAgentId: 'ann' };
  await backend.request('/api/crewai/crews', { body: { ...crew, process: 'hierarchical' } });
  await openChat(page, name);
  const step = (title: string, agent: string) => ({ title, agent });
  // The three steps cover three ways to name an agent: a display name that exists, a name nobody
  // has, and none at all. They end as ben, as ann once the user has corrected it, and as a default
  // that depends on the chat.
  const plan = {
    title: 'Letter',
    steps: [step('Write', 'Agent ben'), step('Check', 'Bob'), step('Send', '')],
  };
  // Holds the reply between its first text and the plan, so that the user is certainly typing when
  // the dialog opens.
  const isTyping = Promise.withResolvers<void>();
  let answer: ModelAnswer = [
    { text: 'Here it is. ' },
    { until: isTyping.promise },
    { text: `[PLAN]${JSON.stringify(plan)}[/PLAN]` },
  ];
  // Runs for every request. The prompt that demands strict JSON gets a decision to discuss,
  // requests that carry a job marker are finished as steps, and the rest get `answer` as it stands
  // at that moment. Reassigning `answer` later therefore changes only later replies.
  model.answerAlways(request => {
    if (request.body.messages[0].content.includes('严格只输出 JSON')) return '{"action":"discuss"}';
    return markerIn(request) ? finish(request) : answer;
  });
  await say(page, '/plan a letter');
  await page.getByText('Here it is.').first().waitFor();
  await composer(page).fill('And then');
  isTyping.resolve();
  const dialog = page.getByRole('dialog', { name: 'Confirm Execution Plan' });
  // The keys below go to whatever has the focus, so the dialog must hold it before they are
  // pressed.
  await dialog.and(page.locator(':focus')).waitFor();
  answer = 'I see.';
  // Meant for the text box.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Space');
  // Still open after Enter and Space: keys meant for the draft neither confirm nor dismiss the
  // plan.
  await dialog.waitFor();

  // Bob is no agent, so this first attempt is refused as a whole and leaves no job behind, not
  // even one with the valid steps.
  await dialog.getByRole('button', { name: 'Confirm and Run' }).press('Enter');
  await dialog.getByText('There is no such Agent').waitFor();
  expect((await backend.json('/api/jobs')).jobs).toEqual([]);
  // No field is named here: the typing relies on the refusal having moved the focus to the faulty
  // agent field. Selecting all makes the new name replace "Bob" instead of adding to it.
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('Agent ann');
  await page.keyboard.press('Enter');
  await page.getByText('Job "Letter" created and started').waitFor();
  expect(await composer(page).inputValue()).toBe('And then');

  const [job] = (await backend.json('/api/jobs')).jobs;
  const { steps } = await backend.json(`/api/jobs/${job.id}/steps`);
  expect(steps.map((step: any) => `${step.title}: ${step.agent}`)).toEqual([
    'Write: ben',
    'Check: ann',
    name === 'Desk' ? 'Send: agent-101-gongzuo' : 'Send: ann',
  ]);
  // The plan has no description and names no agent for the job itself. The title serves as the
  // description, and the agent is that of the first step.
  expect(job).toMatchObject({ title: 'Letter', description: 'Letter', agent: 'ben' });
  expect(Boolean(job.crewId)).toBe(name === 'Desk');
  await waitUntil(async () => (await backend.json('/api/jobs')).jobs[0].status === 'done');
  if (name === 'Desk') {
    // What its members say for a crew's job stands in the crew's chat alone.
    await openChat(page, 'Agent ben');
    await page.locator('.msgs').getByText('No messages yet').waitFor();
    await openChat(page, name);
  }
  await page
    .getByText(name === 'Desk' ? 'Workflow Completed' : 'Result 3')
    .last()
    .waitFor();
  await expectTheSameAfterReload(page);
  await button(page, 'Click here to view job execution').press('Enter');
  await page.getByRole('heading', { name: 'Letter' }).first().waitFor();
});

test('commands are kept as they were typed, and do what they say', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  // Looks at the latest request only. It needs at least one request to have been made, since
  // otherwise there is no string to search.
  const asked = () => JSON.stringify(model.requests.at(-1)?.body.messages);
  await openChat(page, 'Agent ann');
  model.answerAlways('Certainly.');
  await say(page, 'The code is 4711');
  await page.getByText('Certainly.').first().waitFor();
  await say(page, '/ec returns');
  await waitUntil(() => asked().includes('主题是：returns'));
  // Waits for the second reply to be shown before the script changes, one for the code and one for
  // the command.
  await waitUntil(async () => (await said(page)).filter(text => text === 'Certainly.').length === 2);
  model.answerAlways('All about returns');
  await say(page, '/compact');
  await page.locator('.md', { hasText: '[Context Summary]' }).waitFor();
  await say(page, '/clear');
  await page.getByText('Context cleared').last().waitFor();
  model.answerAlways('What code?');
  await say(page, 'Which code?');
  await page.getByText('What code?').first().waitFor();
  expect(asked()).not.toContain('4711');
  const kept = await expectTheSameAfterReload(page);
  expect(kept).toContain('/ec returns');

  const { id } = await backend.json('/api/jobs', { body: { title: 'Letter', agent: 'ben' } });
  await backend.json(`/api/jobs/${id}/steps`, { body: { title: 'Write', agent: 'ben' } });
  // A browser that has forgotten everything still knows it.
  await page.evaluate('localStorage.clear()');
  await page.reload();
  await openChat(page, 'Agent ann');
  await page.getByText('What code?').first().waitFor();
  await say(page, 'Really?');
  // Without this wait the next check could read the request before this one, which lacks the
  // number anyway, and would prove nothing.
  await waitUntil(() => asked().includes('Really?'));
  expect(asked()).not.toContain('4711');

  await page.getByRole('button', { name: 'Slash commands' }).press('Enter');
  await page.getByRole('option', { name: '/plan' }).waitFor();
  const rerun = page.getByRole('option', { name: '/jobrun' });
  // Reads the selection again after each key press, so the test does not depend on the order or
  // number of commands.
  while ((await rerun.getAttribute('aria-selected')) !== 'true') await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'Letter' }).waitFor();
  await page.keyboard.press('Enter');
  // The trailing space lets the user go straight on with the input for the job, as the next line
  // does.
  expect(await composer(page).inputValue()).toBe(`/jobrun ${id} `);
  await page.keyboard.type('to Bob');
  await page.keyboard.press('Enter');
  await page.getByText('Job "Letter" re-run with input').waitFor();
  await waitUntil(() => asked().includes('to Bob'));

  await say(page, '/jobrun nothing-there now');
  await page.getByText('Failed to send:').waitFor();
  // A message that could not be sent goes back into the composer, so the user can correct it.
  expect(await composer(page).inputValue()).toBe('/jobrun nothing-there now');
});

test('a card is proposed, made, and changed', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  await openChat(page, 'Agent ann');
  // `more` is put in front of the markdown line as it is, so it must end in a line break of its
  // own.
  const propose = (name: string, more = '') =>
    `[PLANDECK_PROPOSAL]\nname: ${name}\nagent: ben\n${more}markdown:\n# ${name}\nText\n## Workflow\n1. Ask`;
  model.answer(propose('Returns', 'description: Sorts them\n'));
  await say(page, '/ec returns');
  await page.getByLabel('Name', { exact: true }).fill('Returned goods');
  await button(page, 'Create Plandeck').press('Enter');
  await page.getByText('Plandeck created').waitFor();
  const [card] = (await backend.json('/api/plandecks')).plandecks;
  // The name typed into the form wins over the proposed "Returns". The description joins the
  // proposed line with the text under the heading, and the numbered list becomes the workflow.
  expect(card).toMatchObject({
    name: 'Returned goods',
    agent: 'ben',
    description: 'Sorts them\nText',
    workflow: [{ name: 'Ask' }],
  });
  await page.getByText('[Created] Plandeck “Returned goods”').last().waitFor();
  const markdown = (await backend.json(`/api/plandecks/${card.id}/md`)).markdown;
  // Changes the category and adds a section that the proposal below does not mention, to show at
  // the end that an edit keeps both.
  const more = `${markdown.replace('category: general', 'category: Ops')}\n## Never\nOn a Sunday.\n`;
  await backend.json(`/api/plandecks/${card.id}/md`, { method: 'PUT', body: { markdown: more } });

  // What the agent asks back, Escape and a reload cost nothing.
  model.answer(
    'How short?',
    '[PLANDECK_PROPOSAL]\nname: Goods\nmarkdown:\n## Workflow\n1. Tell',
    propose('Another'),
  );
  await say(page, `/ec-modify ${card.id} shorter`);
  await page.getByText('How short?').first().waitFor();
  await say(page, 'One step');
  await page.getByText(`Editing: ${card.id}`).waitFor();
  await page.keyboard.press('Escape');
  await page.reload();
  await button(page, 'Review').press('Enter');
  await page.getByText(`Editing: ${card.id}`).waitFor();
  await button(page, 'Create Plandeck').press('Enter');
  await page.getByText('Plandeck updated').waitFor();
  await page.getByText('[Changed] Plandeck “Goods”').last().waitFor();
  expect(await page.getByRole('button', { name: 'Review' }).count()).toBe(0);
  // It was asked for once.
  await say(page, 'One more');
  // The edit ended when it was accepted, so this proposal creates a second card instead of
  // changing the first again.
  await page.getByText('The Agent proposes creating a Plandeck').waitFor();
  await button(page, 'Create Plandeck').press('Enter');
  await page.getByText('[Created] Plandeck “Another”').last().waitFor();
  // The proposal gave only a name and a workflow. Agent, category and description stay as they
  // were.
  expect(await backend.json(`/api/plandecks/${card.id}`)).toMatchObject({
    name: 'Goods',
    agent: 'ben',
    category: 'Ops',
    description: 'Sorts them\nText',
    workflow: [{ name: 'Tell' }],
  });
  expect((await backend.json(`/api/plandecks/${card.id}/md`)).markdown).toContain('On a Sunday.');
  await expectTheSameAfterReload(page);
});

test('what is accepted in one window is no longer offered in another', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  // A second page in the same context shares cookies and local storage with the first, like two
  // windows of one browser.
  const other = await page.context().newPage();
  await other.goto(backend.url);
  for (const window of [other, page]) await openChat(window, 'Agent ann');
  const plan = JSON.stringify({ title: 'Letter', steps: [{ title: 'Write', agent: 'ben' }] });
  const card = '[PLANDECK_PROPOSAL]\nname: Returns\nmarkdown:\n# Returns\n## Workflow\n1. Ask';
  for (const [reply, accept] of [
    [`[PLAN]${plan}[/PLAN]`, 'Confirm and Run'],
    [card, 'Create Plandeck'],
  ] as const) {
    model.answerAlways(request => (markerIn(request) ? finish(request) : reply));
    await say(page, 'Please propose something');
    await other.getByRole('dialog').waitFor();
    await button(page, accept).press('Enter');
    // The old dialog must be gone before the next round, or the wait for the next one would be met
    // by this one.
    await other.getByRole('dialog').waitFor({ state: 'detached' });
  }
  expect((await backend.json('/api/jobs')).jobs).toHaveLength(1);
});

test('a newer plan takes the place of the last one, unless the user is at work in that', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  await openChat(page, 'Agent ann');
  let count = 0;
  // Counts up with every reply, so the titles tell which plan the dialog shows: "Plan 1", then
  // "Plan 2", then "Plan 3".
  const plan = () => JSON.stringify({ title: `Plan ${++count}`, steps: [{ title: 'Write' }] });
  model.answerAlways(() => `[PLAN]${plan()}[/PLAN]`);
  // Goes through the API because the dialog is open in the page while further plans arrive.
  const more = () => backend.json('/api/message/send', { body: { agentId: 'CrewAI:ann', content: 'More' } });
  const title = page.getByLabel('Plan Title');
  const isAskedFor = (text: string) => waitUntil(async () => (await title.inputValue()) === text);
  await more();
  await isAskedFor('Plan 1');
  await more();
  await isAskedFor('Plan 2');
  await title.fill('My plan');
  await more();
  // The new plan is already in the chat while the dialog keeps the edited title. It gets its turn
  // only after Cancel.
  await page.getByRole('heading', { name: 'Plan 3' }).waitFor();
  expect(await title.inputValue()).toBe('My plan');
  await button(page, 'Cancel').press('Enter');
  await isAskedFor('Plan 3');
});

test('triggers are watched, paused, changed and deleted while they fire', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model, { agents }));
  const { page, backend } = workbench;
  await openChat(page, 'Agent ann');
  await page.getByRole('button', { name: 'Triggers' }).press('Enter');
  await page.getByText('No triggers yet').waitFor();
  const trigger = {
    description: 'New cards',
    type: 'event',
    event: 'plandeck_created',
    instruction: 'Look at it',
  };
  model.answer([{ toolCall: { name: 'register_trigger', arguments: trigger } }], 'I will tell you.');
  await say(page, 'Tell me of new cards');
  const hook = page.locator('.hook', { hasText: 'New cards' });
  await hook.getByText('Armed').waitFor();
  await hook.getByRole('button', { name: 'New cards' }).press('Enter');
  await hook.getByText('No fires yet').waitFor();

  const addCard = (id: string) => backend.json('/api/plandecks', { body: { id, name: id, agent: 'ben' } });
  // Keeps the agent's turn running while the trigger is switched and paused. Once released, the
  // turn still completes, although the trigger is paused by then.
  const isSeen = Promise.withResolvers<void>();
  model.answer([{ until: isSeen.promise }, { text: 'A card!' }]);
  await addCard('PD-001');
  await hook.getByText('Fired 1 time').waitFor();
  await hook.getByRole('button', { name: 'Next turn' }).press('Enter');
  await hook.getByRole('button', { name: 'Pause' }).press('Enter');
  await hook.getByText('Paused ·').waitFor();
  isSeen.resolve();
  await hook.getByText('Turn completed').waitFor();
  expect((await backend.json('/api/hooks')).hooks).toMatchObject([{ enabled: false, deliveryMode: 'inter' }]);

  await openChat(page, 'Agent ben');
  // The list follows the open chat, so ann's trigger is not shown with ben until all agents are
  // chosen.
  await page.getByText('No triggers yet').waitFor();
  await page.getByRole('button', { name: 'All Agents' }).press('Enter');
  await hook.getByRole('button', { name: 'Delete' }).press('Enter');
  await page.keyboard.press('Enter');
  await page.getByText('No agent has registered any triggers.').waitFor();
  await page.keyboard.press('Escape');
  await composer(page).waitFor();
});
