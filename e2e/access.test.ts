/*
 * Drives the workbench in a browser as somebody would who can't use a mouse or sees poorly. The
 * tests run axe over the screens, work through whole tasks by keyboard, follow where the focus
 * goes when things open and close, and read computed styles under forced colours. Each test opens
 * a workbench of its own, which "await using" disposes of even when the test fails. Elements are
 * mostly found by the names a screen reader would say, so changing a label can break a test.
 */
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { openFullWorkbench } from '../testing/fullWorkbench.ts';
import { PATIENCE } from '../testing/patience.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * press() focuses the button before it sends the key, so no mouse event is involved. Where several
 * buttons share the name, the last in the document is taken.
 */
const press = (page: Page, name: string) => button(page, name).last().press('Enter');
const focused = (page: Page) => page.locator(':focus');

/** What stands in the way of those who hear the page or use it by keyboard, once it has come to rest. */
async function findFaults(page: Page): Promise<string[]> {
  // Resolves after 300 ms in which no element was added or removed; each such change starts the
  // wait anew. Changes to attributes alone don't count.
  await page.evaluate(`new Promise(resolve => {
    let rest = setTimeout(resolve, 300);
    new MutationObserver(() => {
      clearTimeout(rest);
      rest = setTimeout(resolve, 300);
    }).observe(document.body, { childList: true, subtree: true });
  })`);
  // Needs the global axe, which the test must have put into the page beforehand.
  const { violations } = await page.evaluate<axe.AxeResults>(
    `axe.run(document, { iframes: false, resultTypes: ['violations'] })`,
  );
  // Lesser impacts are let through. Each element gives an entry of its own, with its HTML cut to
  // 200 characters to keep a failure readable.
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`));
}

test('nobody is kept out of any screen, nor of what it opens', { timeout: 180_000 }, async () => {
  await using workbench = await openFullWorkbench();
  const { page } = workbench;
  // What fades in has no contrast yet.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // The script lives as long as this document, so a reload would require it again.
  await page.evaluate(axe.source);
  // Faults are gathered by place and compared at the end, so one run names them all instead of
  // stopping at the first.
  const faults: Record<string, string[]> = {};
  const look = async (place: string) => {
    const found = await findFaults(page);
    if (found.length > 0) faults[place] = found;
  };

  const tabs = await page.locator('nav.side__nav button').all();
  for (const screen of await Promise.all(tabs.map(tab => tab.getAttribute('title')))) {
    await openScreen(page, screen!);
    await look(screen!);
    // count() doesn't wait, but look() has just let the page come to rest. A screen with none of
    // these items has nothing to open.
    const first = page.locator('main').locator('.item--2, .item__open, .mail-row, .tile').first();
    if ((await first.count()) === 0) continue;
    await first.press('Enter');
    await look(`${screen}, opened`);
  }
  // Nothing is opened in between, so these buttons are looked for on the page as the loop above
  // left it.
  for (const settings of await page.getByRole('navigation', { name: 'Settings' }).getByRole('button').all()) {
    await settings.press('Enter');
    await look(await settings.innerText());
  }
  expect(faults).toEqual({});
});

/** Goes on with the Tab key until a screen reader says this name, or one that begins with it; it may come late. */
async function tabTo(page: Page, name: string): Promise<void> {
  const heard: string[] = [];
  const end = Date.now() + PATIENCE.timeout;
  // Gives up only when 150 names have been heard and the time is up too, so neither a long page
  // nor a slow one fails early.
  while (heard.length < 150 || Date.now() < end) {
    await page.keyboard.press('Tab');
    if ((await focused(page).count()) === 0) continue;
    // The first line of the snapshot describes the focused element itself, such as: button "Ada
    // Writer". Only the opening quote is part of the search, so "Ada" finds this one but not "New
    // Ada".
    const [said = ''] = (await focused(page).ariaSnapshot()).split('\n');
    if (said.includes(`"${name}`)) return;
    heard.push(said);
  }
  throw new Error(`Tab doesn't lead to "${name}", but to:\n${heard.slice(-150).join('\n')}`);
}

test('with no other keys than Tab, Enter and letters, a user makes an agent, gets work done and clears up', {
  timeout: 180_000,
}, async () => {
  await using workbench = await openFullWorkbench();
  const { page, backend } = workbench;
  // Each search starts from where the focus is now, so the order of the names matters.
  const choose = async (...names: string[]) => {
    for (const name of names) {
      await tabTo(page, name);
      await page.keyboard.press('Enter');
    }
  };
  await choose('Agents', 'New Agent');
  // Typing starts without a Tab, so the form has to put the focus into its first field by itself.
  for (const text of ['Ada', 'Writer', 'Short letters']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Tab');
  }
  await tabTo(page, 'Backstory');
  await page.keyboard.type('Careful');
  await choose('Create');
  await button(page, 'Ada Writer').waitFor();

  await choose('Chat', 'Ada');
  // Choosing the agent must also have moved the focus to the message field, as nothing here does
  // so.
  await page.keyboard.type('What do tents cost?');
  await page.keyboard.press('Enter');
  await page.getByRole('cell', { name: '1,399' }).waitFor();

  await choose('Workflows', 'Report', 'Run');
  await page.getByText('Last run').waitFor();

  await choose('Mail', 'Unread Bob: Order', 'Reply');
  // Waits until the field has the focus; letters typed earlier would go elsewhere.
  await page.getByRole('textbox', { name: 'Write your message' }).and(focused(page)).waitFor();
  await page.keyboard.type('Tomorrow');
  await choose('Send');
  await page.getByText('The SMTP server accepted the message.').waitFor();

  await choose('Agents');
  await tabTo(page, 'Ada');
  // The first "Delete" belongs to the agent, the second confirms it.
  await choose('Delete', 'Delete');
  await button(page, 'Ada Writer').waitFor({ state: 'detached' });
  // The button's absence shows only what the page believes, so the backend is asked as well.
  const { agents } = await backend.json('/api/crewai/agents');
  expect(agents.some(({ name }: { name: string }) => name === 'Ada')).toBe(false);
});

test('whoever uses the keyboard alone never loses their place', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  // Two agents, so that one is left to take the focus when the other is deleted.
  for (const name of ['Ada', 'Ben']) {
    const body = { name, role: 'Writer', goal: 'Notes', backstory: 'Careful' };
    await backend.json('/api/crewai/agents', { body });
  }
  await openScreen(page, 'Agents');
  const remove = async (answer: string) => {
    await button(page, 'Ada Writer').focus();
    // The delete button has to be the next stop after the agent's own.
    await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await page.getByRole('dialog').getByRole('button', { name: answer }).press('Enter');
  };
  await remove('Cancel');
  expect(await focused(page).innerText()).toContain('Ada');
  await remove('Delete');
  // The focused element is gone with Ada, and the focus must move to her neighbour instead of
  // falling back to the page.
  await focused(page).getByText('Ben').waitFor();

  await openScreen(page, 'Chat');
  await press(page, 'System Notifications');
  expect(await focused(page).innerText()).toBe('System Notifications');

  // Screen readers click without taking the keyboard along, also out of a field in which nobody has written.
  await page.getByRole('button', { name: 'Ben' }).press('Enter');
  await page.getByPlaceholder('Type a message').and(focused(page)).waitFor();
  // A dispatched click moves no focus, unlike a real one, so the screen itself must take it out of
  // the empty field.
  await page.getByRole('navigation').getByTitle('Knowledge').dispatchEvent('click');
  await button(page, 'New Document').and(focused(page)).waitFor();

  await openScreen(page, 'System');
  await press(page, '+ Add Model');
  await page.getByLabel('Vendor').and(focused(page)).waitFor();
  await page.keyboard.press('Escape');
  // Closing the dialog gives the focus back to the button that opened it.
  expect(await focused(page).innerText()).toBe('+ Add Model');
});

test('in the few colours of high contrast, all that is chosen or has the keyboard can be seen', async () => {
  await using workbench = await openWorkbench({ browser: { forcedColors: 'active' } });
  const { page } = workbench;
  const look = (selector: string, property: string) =>
    page.evaluate(`getComputedStyle(document.querySelector('${selector}')).${property}`);
  const chat = '.pane--list .item--2';
  await page.locator(`${chat}[aria-current]`).waitFor();
  // The comparison needs an item that isn't chosen as well; without one, querySelector gives null
  // and the look fails.
  expect(await look(`${chat}[aria-current]`, 'backgroundColor')).not.toBe(
    await look(`${chat}:not([aria-current])`, 'backgroundColor'),
  );
  await page.getByPlaceholder('Type a message').focus();
  expect(await look('.write > textarea', 'outlineStyle')).toBe('solid');
  // This is how a computed style writes "transparent": the outline alone marks the focused field.
  expect(await look('.write > textarea', 'borderBottomColor')).toBe('rgba(0, 0, 0, 0)');
  await openScreen(page, 'System');
  await press(page, '+ Add Model');
  expect(await look('.dialog', 'borderTopStyle')).toBe('solid');
});
