/*
 * Checks what surrounds the screens of the workbench: sidebar, guide, menus, appearance and
 * dialogs, and how the page copes with a backend that dies, returns or asks for a key. Each test
 * opens its own workbench, steers the page by roles and visible names, and reads the outcome from
 * attributes, texts or the stored config. Where timing matters, requests are held back or refused,
 * or the page's clock is replaced so that ten seconds pass at once. The tests on appearance share
 * lookOf, which reads theme and accent from the root element.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../testing/backend.ts';
import { openWorkbench } from '../testing/browser.ts';

test('the sidebar leads through the workbench, by mouse and by keyboard', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  const tab = (name: string) => page.getByRole('navigation').getByRole('button', { name });

  await page.getByText('Healthy').waitFor();
  expect(await tab('Chat').getAttribute('aria-current')).toBe('page');
  expect(await tab('Mini Apps').count()).toBe(0);
  await tab('Workflows').click();
  expect(await tab('Workflows').getAttribute('aria-current')).toBe('page');

  // The click has left the focus on Workflows, so Tab reaches Plandecks, the entry below it.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await tab('Plandecks').getAttribute('aria-current')).toBe('page');
  await page.getByRole('heading', { name: 'Plandecks' }).waitFor();
  expect(workbench.problems).toEqual([]);
});

test('who goes through the sidebar while the chat is still being read keeps the keyboard', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  // Works as a gate: the requests for the agents wait until the test resolves it, which keeps the
  // chat loading for as long as needed.
  const isLate = Promise.withResolvers<void>();
  await page.route('**/api/agents', async route => {
    await isLate.promise;
    await route.continue();
  });
  await page.reload();
  const chat = page.getByRole('navigation').getByRole('button', { name: 'Chat' });
  await chat.focus();
  await page.keyboard.press('Tab');
  // Opened only after Tab has moved the focus to Workflows. When the chat's input appears it must
  // not take the focus, or the Enter would go there and Workflows would not open.
  isLate.resolve();
  await page.getByPlaceholder('Type a message').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Workflows' }).waitFor();
});

test('the guide shows a new user the first steps until they want no more of it', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await page.clock.install();
  // Only the first request fails. Without its answer the guide stays hidden, and after ten seconds
  // on the replaced clock the page has asked again and shows it.
  await page.route('**/api/crewai/config', route => route.abort(), { times: 1 });
  await page.reload();
  await page.getByText('Healthy').waitFor();
  expect(await page.getByText('Welcome').count()).toBe(0);
  await page.clock.fastForward(10_000);
  await page.getByRole('button', { name: 'Bind an LLM' }).click();
  await page.getByRole('heading', { name: 'Settings' }).waitFor();

  await page.getByLabel("Don't show again").click();
  await page.getByText('Welcome').waitFor({ state: 'detached' });
  // Waits for the backend to have the choice, since a reload before that could bring the guide
  // back.
  await waitUntil(async () => (await backend.json('/api/config')).setupNeverShow);
  await page.reload();
  await page.getByText('Healthy').waitFor();
  expect(await page.getByText('Welcome').count()).toBe(0);
});

test('language, theme, accent and features follow the menus of the desktop shell', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  // Runs before the page's own scripts at each load, hence the reload. The page hands its handler
  // to onMenuAction, which keeps it as the global choose for the test to call.
  await page.addInitScript({
    content: 'desktopBridge = { onMenuAction: act => { choose = act; } };',
  });
  await page.reload();
  await page.getByText('Healthy').waitFor();
  const choose = (action: object) => page.evaluate(`choose(${JSON.stringify(action)})`);

  await choose({ type: 'locale', locale: 'zh-CN' });
  await page.getByText('系统正常').waitFor();
  await choose({ type: 'theme', theme: 'dark' });
  await choose({ type: 'accent', accent: 'teal' });
  expect(await lookOf(page)).toEqual(['dark', 'teal']);

  await choose({ type: 'features', features: { businessMap: true } });
  await choose({ type: 'navigate', tab: 'map' });
  expect(await page.getByRole('button', { name: '业务孪生' }).getAttribute('aria-current')).toBe('page');
  // The set replaces the one before, so an empty one switches the map off. Its screen is open at
  // that moment, and the page has to fall back to the chat.
  await choose({ type: 'features', features: {} });
  await page.getByRole('button', { name: '业务孪生' }).waitFor({ state: 'detached' });
  expect(await page.getByRole('button', { name: '聊天协作' }).getAttribute('aria-current')).toBe('page');
});

test('a plain browser has a menu of its own, and its choices last', async () => {
  await using workbench = await openWorkbench({
    prepare: dataDir => writeFileSync(join(dataDir, 'server.log'), ''),
  });
  const { page, backend } = workbench;
  await page.getByText('Healthy').waitFor();
  const other = await page.context().newPage();
  await other.goto(backend.url);
  await page.bringToFront();

  // The names are a path: 'Appearance', 'Dark' clicks the entry and then the choice beside it.
  // Waiting for the menus to go lets the next call start from closed ones.
  const choose = async (...names: string[]) => {
    await page.locator('.side__brand').click();
    for (const name of names) await page.getByRole('menu').getByText(name, { exact: true }).last().click();
    await page.getByRole('menu').waitFor({ state: 'detached' });
  };
  await choose('Appearance', 'Dark');
  await choose('Appearance', 'Accent: Teal');
  await choose('Experimental', 'Business Twin');
  expect(await lookOf(page)).toEqual(['dark', 'teal']);
  await page.getByRole('navigation').getByRole('button', { name: 'Business Twin' }).waitFor();

  // The same by keyboard, which looks into another menu first: Chinese is the second language.
  await page.locator('.side__brand').press('Enter');
  // Each key goes to whatever has the focus at that moment. Escape may close just the inner menu,
  // or the ArrowDown behind it would have no outer menu to move in.
  for (const key of ['ArrowDown', 'ArrowRight', 'Escape', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter']) {
    await page.locator(':focus').press(key);
  }
  await page.getByText('系统正常').waitFor();
  // The focus is back on the button that opened the menu, whose title is already in the new
  // language.
  expect(await page.locator(':focus').getAttribute('title')).toBe('菜单');
  await waitUntil(async () => (await backend.json('/api/config')).locale === 'zh-CN');
  expect(await backend.json('/api/config')).toMatchObject({
    theme: 'dark',
    accentColor: 'teal',
    features: { lightApp: false, businessMap: true },
  });
  // The backend must answer in the chosen language too, not just the page.
  const { message } = await backend.json('/api/adapter/reset-credentials', { body: { type: 'crewai' } });
  expect(message).toContain('凭据已重置');

  // The other page hears of it at once.
  await other.getByText('系统正常').waitFor();
  await other.getByRole('navigation').getByRole('button', { name: '业务孪生' }).waitFor();
  expect(await lookOf(other)).toEqual(['dark', 'teal']);
  // Listens for the new page before the click, as it could open before a later listener is there.
  const [help] = await Promise.all([page.context().waitForEvent('page'), choose('离线快速帮助')]);
  await help.getByRole('heading', { name: '快速帮助' }).waitFor();
  await page.locator('.side__brand').click();
  await page.getByRole('menuitem', { name: '复制日志路径' }).waitFor();
});

test('a menu beside an entry stays open for whoever clicks that after pointing at it', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  await page.locator('.side__brand').click();
  for (const [name, choice] of [
    ['Language', 'English'],
    ['Appearance', 'Dark'],
  ] as const) {
    const entry = page.getByRole('menuitem', { name });
    await entry.hover();
    await page.getByRole('menuitemradio', { name: choice }).waitFor();
    // Pointing has already opened the menu beside the entry, so the click must not count as a wish
    // to close it.
    await entry.click();
    // What closes a menu is told later.
    await page.waitForTimeout(300);
    expect(await page.getByRole('menuitemradio', { name: choice }).isVisible()).toBe(true);
  }
  await page.getByRole('menuitemradio', { name: 'Dark' }).click();
  expect(await lookOf(page)).toEqual(['dark', null]);
});

test('a menu opens again for whoever is faster than the page with closing it', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  await page.locator('.side__brand').click();
  await page.getByRole('menuitem', { name: 'Settings' }).waitFor();
  // Both clicks happen in one go, with no time for the page to redraw between them, which clicks
  // by locators would give it. The first chooses Settings and closes the menu, the second must
  // open it again.
  await page.evaluate(
    `for (const button of ['.menu__item', '.side__brand']) document.querySelector(button).click()`,
  );
  await page.getByRole('heading', { name: 'Settings' }).waitFor();
  expect(await page.getByRole('menuitem', { name: 'Settings' }).isVisible()).toBe(true);
});

test('a choice that cannot be stored is taken back', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await page.getByText('Healthy').waitFor();
  await backend.stop('SIGKILL');
  await page.locator('.side__brand').click();
  await page.getByRole('menuitem', { name: 'Appearance' }).click();
  await page.getByRole('menuitemradio', { name: 'Dark' }).click();
  // The alert tells that storing has failed; by then the look must be the old one again.
  await page.getByRole('alert').waitFor();
  expect(await lookOf(page)).toEqual(['light', null]);
});

test('the page recovers by itself from a restart, and opens in its colours on another port', async () => {
  await using workbench = await openWorkbench();
  const { backend, page } = workbench;
  await page.getByText('Healthy').waitFor();
  // Replaced before the backend dies, so the timer for the next attempt runs on this clock and can
  // be moved forward.
  await page.clock.install();
  await backend.stop('SIGKILL');
  await page.getByText('Down').waitFor();

  const settings = { theme: 'dark', accentColor: 'rose', locale: 'zh-CN' };
  // Written while no backend runs, so the next one starts with other settings than the page knows.
  writeFileSync(join(backend.dataDir, 'config', 'app.json'), JSON.stringify(settings));
  // It comes back as another version.
  await page.route(`${backend.url}/`, route => route.fulfill({ body: '<script src="/assets/next.js">' }));
  // Waiting begins before the restart, and for both languages, as the notice may come before or
  // after the page turns Chinese.
  const isTold = page.getByText(/has been updated|已更新/).waitFor();
  // No port is given, yet the backend must come back on the old one, where the page is calling.
  // The .server-port file in the data directory is removed further down to get another.
  await using again = await startBackend({ dataDir: backend.dataDir });
  await page.clock.fastForward(10_000);
  await page.getByText('系统正常').waitFor();
  await isTold;
  await again.stop('SIGKILL');

  rmSync(join(backend.dataDir, '.server-port'));
  await using elsewhere = await startBackend({ dataDir: backend.dataDir });
  expect(elsewhere.url).not.toBe(backend.url);
  // No script can run, so the colours have to come with the HTML itself. What the browser stored
  // under the old port does not count for the new one either.
  await page.route('**/*.js', route => route.abort());
  await page.goto(elsewhere.url);
  expect(await lookOf(page)).toEqual(['dark', 'rose']);
});

test('a dialog holds the keyboard, and gives it back to where it came from', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  const focused = () => page.locator(':focus');
  await page.getByRole('button', { name: 'System', exact: true }).click();
  await page.getByRole('button', { name: 'MCP Config' }).click();
  // Pressed by key, so the focus is on this button when the dialog opens, and has to return there.
  await page.getByRole('button', { name: '+ Add MCP Server' }).press('Enter');
  const dialog = page.getByRole('dialog');
  await dialog.waitFor();

  expect(await dialog.locator(':focus').count()).toBe(1);
  await dialog.getByRole('button', { name: 'Close' }).focus();
  // Going back from the first button has to lead to the last one of the dialog, and Tab from there
  // to the first again, never to the page behind.
  await page.keyboard.press('Shift+Tab');
  expect(await focused().innerText()).toBe(await dialog.getByRole('button').last().innerText());
  await page.keyboard.press('Tab');
  expect(await focused().getAttribute('aria-label')).toBe('Close');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await focused().innerText()).toBe('+ Add MCP Server');
});

test('with an API key set, the stored one opens the routes and the live events', async () => {
  await using workbench = await openWorkbench({ env: { MORLITH_API_KEY: 'secret' } });
  const { page, backend } = workbench;
  await page.evaluate(`localStorage.setItem('morlith_api_key', 'secret')`);
  await page.reload();
  await page.getByRole('button', { name: 'System', exact: true }).click();
  await page.getByRole('button', { name: 'MCP Config' }).click();
  await page.getByText('No MCP').waitFor();
  // Added past the page, so the entry can appear without a reload only if the live events got
  // through with the key.
  await backend.request('/api/crewai/mcp/servers', { body: { name: 'told live', url: 'http://a.test' } });
  await page.getByText('told live').waitFor();
});

/**
 * Gives theme and accent in this order, with null for an attribute that is not set, as for the
 * accent in ['dark', null]. It reads once and does not wait for a value, so a change must have
 * been applied before the call.
 */
function lookOf(page: Page): Promise<(string | null)[]> {
  const root = page.locator('html');
  return Promise.all([root.getAttribute('data-theme'), root.getAttribute('data-accent')]);
}
