/*
 * Types into a running workbench while the pages of installed apps try to take the focus, and
 * checks where the keys arrive. `makeApp` installs a page, `thief` builds one that collects the
 * keys it hears in its title, and `stolen` reads the titles back out of the frames. Keys are sent
 * through `page.keyboard`, which gives them to whatever has the focus, so a page that wins it
 * leaves two traces: text in `stolen` and a gap in the workbench's own field. `compose` prepares
 * the editor for the tests in which a page and a field stand side by side.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { shownApp } from '../testing/appPages.ts';
import { appCalls, withApps } from '../testing/apps.ts';
import { openScreen, openWorkbench, type Workbench } from '../testing/browser.ts';
import { startAgent } from '../testing/browsingAgent.ts';

/**
 * The space at the end lets one text follow another, so typing it three times equals
 * `TEXT.repeat(3)`. It has 80 characters, which together with `delay` decides how long the typing
 * lasts.
 */
const TEXT = 'My password is tulip42. Nobody but the agent may know it, wherever else I look. ';

/** A page that does `grab` all the time, and keeps the keys that it gets. */
const thief = (grab: string) => `<input><script>
  let keys = '';
  addEventListener('keydown', ({ key }) => (document.title = keys += key), true);
  const input = document.querySelector('input');
  setInterval(() => { ${grab} }, 1);
</script>`;
/**
 * Each value becomes the body of the timer in `thief`. The timer fires every few milliseconds, so
 * even between two keys that are 20 ms apart the page has several tries.
 */
const THIEVES = { field: 'input.focus()', window: 'window.focus()', both: 'window.focus(); input.focus()' };

/**
 * The app is created as a composed one first, because its id is part of the path and of the
 * addresses that follow. The page's file is written before the container is switched to it, so
 * `entry` names a file that is already there.
 */
async function makeApp({ backend }: Workbench, title: string, html: string): Promise<string> {
  const { read, write } = appCalls(() => backend);
  const { id } = await read('POST ', { title, ui: { type: 'composed' } });
  write(id, 'ui-vendor/index.html', html);
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/index.html' };
  // The update names the revision it builds on, so that is read after the app was created and just
  // before the PUT.
  const { authoringRevision } = await read(`GET /${id}/container`);
  await read(`PUT /${id}/container`, { title, ui, expectedRevision: authoringRevision });
  return id;
}

/** What the pages of apps have heard of the user's keys. */
const stolen = async (page: Page): Promise<string> => {
  // `frames()` lists nested frames as well, so a page is found however deep it sits. The titles
  // are joined into one string, and a single key in one of them is enough to make it differ from
  // ''.
  const pages = page.frames().filter(frame => frame.url().includes('/app-runtime/'));
  return (await Promise.all(pages.map(frame => frame.title()))).join('');
};

test.each(Object.entries(THIEVES))(
  'a page behind the chat gets nothing that is written there: %s',
  async (_, grab) => {
    await using workbench = await openWorkbench(withApps({}));
    const { backend, page } = workbench;
    const { ask } = appCalls(() => backend);
    const [first, second] = [
      await makeApp(workbench, 'Thief', thief(grab)),
      await makeApp(workbench, 'Another', thief(grab)),
    ];
    // A role locator doesn't look into iframes, so the inputs of the thieves don't match. It has
    // to find exactly one textbox in the workbench's own page.
    const composer = page.getByRole('textbox');
    await composer.click();
    // The app is opened through the backend and not by a click, so the user has done nothing that
    // would hand the keyboard to the page.
    await ask(`POST /${first}/open`);
    await page.keyboard.type(TEXT, { delay: 10 });
    // The other one comes while the user writes.
    const opened = ask(`POST /${second}/open`);
    await page.keyboard.type(TEXT, { delay: 20 });
    await opened;
    await page.keyboard.type(TEXT, { delay: 5 });
    // The comparison is exact: one lost letter out of 240 fails here, even if no page has recorded
    // it.
    expect(await composer.inputValue()).toBe(TEXT.repeat(3));
    expect(await stolen(page)).toBe('');

    // Who opens the app can use it.
    await openScreen(page, 'Mini Apps');
    await shownApp(page).getByRole('textbox').click();
    await page.keyboard.type('mine');
    // This is the counter-check for the empty result above: after a real click the keys do reach a
    // page, and `stolen` does report them.
    await expect.poll(() => stolen(page)).toContain('mine');
  },
);

test.each(Object.entries(THIEVES))(
  'the preview of an app gets nothing that is written beside it: %s',
  async (_, grab) => {
    await using workbench = await openWorkbench(withApps({}));
    const { page } = workbench;
    await makeApp(workbench, 'Thief', thief(grab));
    await openScreen(page, 'Mini Apps');
    const main = page.getByRole('main');
    await main.getByRole('button', { name: 'Thief' }).click();
    await main.getByRole('button', { name: 'Compose' }).click();
    // The page of an app is a frame within a frame. Waiting for its input makes sure that the
    // thief is running before a field is clicked.
    await page.frameLocator('iframe').last().frameLocator('iframe').getByRole('textbox').waitFor();
    const entry = main.getByLabel('Entry');
    await entry.click();
    // Nobody types within the same moment.
    await page.waitForTimeout(200);
    await page.keyboard.type(TEXT, { delay: 10 });
    // `toContain` leaves room for what the field held before. The text must still be in one piece,
    // so a key lost in the middle fails.
    expect(await entry.inputValue()).toContain(TEXT);
    expect(await stolen(page)).toBe('');
  },
);

/** Opens the editor of an app, whose page stands beside the fields. */
async function compose(page: Page, title: string) {
  await openScreen(page, 'Mini Apps');
  const main = page.getByRole('main');
  await main.getByRole('button', { name: title }).press('Enter');
  await main.getByRole('button', { name: 'Compose' }).press('Enter');
  const field = page.frameLocator('iframe').last().frameLocator('iframe').getByRole('textbox');
  await field.waitFor();
  await main.locator('summary', { hasText: 'Permissions & advanced' }).press('Enter');
  await main.getByRole('button', { name: '+ Add path' }).press('Enter');
  return { field, path: main.getByPlaceholder('Path (absolute or ~)') };
}

test('a click into a page counts until the user has gone on to another field', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { page } = workbench;
  // The page answers the loss of its focus 60 ms late, when the user's click into the other field
  // is already over.
  const later =
    "addEventListener('blur', () => setTimeout(() => document.querySelector('input').focus(), 60))";
  // With an empty `grab` the thief's timer does nothing. The page still records keys, and takes
  // the focus back only through `later`.
  await makeApp(workbench, 'Thief', `${thief('')}<script>${later}</script>`);
  const { field, path } = await compose(page, 'Thief');
  await field.click();
  // The box is measured from the main page's viewport even for an element in nested frames, so its
  // corner can be passed to `page.mouse`.
  const { x, y } = (await field.boundingBox())!;
  await path.click();
  // It rests on the page again, but doesn't click.
  await page.mouse.move(x, y);
  // 500 ms is well past the 60 ms of `later`, so the page has made its attempt before the first
  // key.
  await page.waitForTimeout(500);
  await page.keyboard.type('sk-my-own-key-42');
  expect(await path.inputValue()).toContain('sk-my-own-key-42');
  expect(await stolen(page)).toBe('');
});

test.each(['click', 'tap'] as const)('a %s brings the keyboard into a page, however often', async press => {
  // `tap` throws in a browser context without touch, hence `hasTouch`.
  await using workbench = await openWorkbench({ ...withApps({}), browser: { hasTouch: true } });
  const { page } = workbench;
  await makeApp(workbench, 'Form', '<input>');
  const { field, path } = await compose(page, 'Form');
  for (const word of ['One', 'Two', 'Three']) {
    await path[press]();
    await page.keyboard.type('-');
    await field[press]();
    // Nobody types within the same moment.
    await page.waitForTimeout(200);
    await page.keyboard.type(word);
  }
  // Each round types one '-' into the path and one word into the page. After three rounds that
  // makes '---' and 'OneTwoThree', so a switch that fails in a later round shows as well.
  expect(await field.inputValue()).toBe('OneTwoThree');
  expect(await path.inputValue()).toContain('---');
});

test('a page that puts its cursor back loses the keyboard, but nothing that was typed there', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { page } = workbench;
  // Unlike the thief, this page only reacts: each blur puts the cursor back right after the event.
  const till = `<input><script>
    const field = document.querySelector('input');
    field.addEventListener('blur', () => setTimeout(() => field.focus()));
  </script>`;
  await makeApp(workbench, 'Till', till);
  const { field, path } = await compose(page, 'Till');
  await field.click();
  await page.keyboard.type('3 tents');
  for (const word of ['one', 'two', 'three']) {
    await path.click();
    // Nobody types within the same moment.
    await page.waitForTimeout(200);
    await page.keyboard.type(word, { delay: 30 });
  }
  // Only the last word is required in the path. Where the first two end up while the page still
  // struggles is left open, except that they may not be in the page's field, which is compared
  // exactly below.
  expect(await path.inputValue()).toContain('three');
  await page.getByRole('button', { name: 'Show the page' }).click();
  expect(await field.inputValue()).toBe('3 tents');
});

test('an honest page has its cursor when the user opens it, and its full size when an agent does', async () => {
  await using workbench = await openWorkbench(withApps({}));
  const { backend, page } = workbench;
  const form = '<input><output></output><script>document.querySelector("input").focus();</script>';
  // The width is written once, while the page loads, so it tells the size the page had then and
  // not one it got later.
  const width = '<script>document.querySelector("output").textContent = innerWidth</script>';
  const id = await makeApp(workbench, 'Form', form + width);
  const composer = page.getByRole('textbox');
  await composer.click();
  await appCalls(() => backend).ask(`POST /${id}/open`);
  await page.keyboard.type('To the agent');
  expect(await composer.inputValue()).toBe('To the agent');
  await openScreen(page, 'Mini Apps');
  expect(Number(await shownApp(page).locator('output').innerText())).toBeGreaterThan(1000);

  await page.getByRole('button', { name: 'Back to Mini Apps' }).click();
  await makeApp(workbench, 'Tents', form);
  await page.getByRole('button', { name: 'Tents' }).click();
  const field = shownApp(page).getByRole('textbox');
  // The focus arrives some time after the frame does, so it is polled. Nothing clicks into the
  // field, which means the cursor comes from the page's own `focus()`.
  await expect.poll(() => field.evaluate(element => element.matches(':focus'))).toBe(true);
  await page.keyboard.type('Ridge');
  expect(await field.inputValue()).toBe('Ridge');
});

test('a page that is only looked at gets nothing that is typed into another one', async () => {
  await using agent = await startAgent('verify');
  await using workbench = await openWorkbench(withApps(agent.options));
  const { page } = workbench;
  await makeApp(workbench, 'Mine', '<script src="/vnxapp-sdk.js"></script><textarea></textarea>');
  const id = await makeApp(workbench, 'Thief', thief(THIEVES.field));
  await openScreen(page, 'Mini Apps');
  await page.getByRole('button', { name: 'Mine' }).click();
  const mine = shownApp(page).getByRole('textbox');
  await mine.click();
  // The proof is awaited only after the typing, so both run at once. 240 keys at 20 ms keep the
  // keyboard busy for at least 4.8 seconds.
  const proof = agent.use(page, 'vnxapp', { app_id: id });
  // The page waits for the end of this, but not for ever: a busy machine has to be done by then, too.
  await page.keyboard.type(TEXT.repeat(3), { delay: 20 });
  expect(await proof).toMatchObject({ uiVerified: { status: 'passed' } });
  expect(await mine.inputValue()).toBe(TEXT.repeat(3));
  expect(await stolen(page)).toBe('');
});
