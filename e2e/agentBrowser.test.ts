/*
 * Drives the desktop application end to end: a scripted agent calls browser tools, Playwright
 * plays the user in the workbench, and both work on one embedded page. A test starts its local
 * site and the desktop, opens a chat, and then passes control to and fro between the two sides.
 * While the user has control, tool calls answer with a USER_TAKEOVER text, until Return to Agent
 * is pressed. A tool call that succeeds answers with an object and a refused one with a text that
 * holds a code, so the expectations look for either shape. What is declared with "await using" is
 * disposed in reverse order, the desktop before the agent and the site it uses.
 */
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { act, startAgent } from '../testing/browsingAgent.ts';
import { withModel } from '../testing/chat.ts';
import { type Desktop, startDesktop, waitPatiently } from '../testing/desktop.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { startShop } from '../testing/shop.ts';

async function openChat(desktop: Desktop): Promise<Page> {
  // The result is the page of the workbench, not the one the agent browses. That one is a webview
  // with contents of its own, which runInView reaches through the main process.
  const page = await desktop.workbench();
  await page.getByText('Agent ann').first().click();
  return page;
}

/** Does in the page of the browser what that page could do itself. */
const runInView = ({ app }: Desktop, script: string): Promise<unknown> =>
  app.evaluate(
    ({ webContents }, script) =>
      webContents
        .getAllWebContents()
        .find(view => view.getType() === 'webview')!
        .executeJavaScript(script),
    script,
  );

// One shop visit from login to order. The steps build on each other: the order page at the end
// must show the colour, note and file that were entered before.
test('an agent orders in a shop: the user logs in, and confirms what is sent', async () => {
  await using shop = await startShop();
  await using agent = await startAgent();
  await using desktop = await startDesktop(agent.options);
  const page = await openChat(desktop);
  const window = page.getByRole('region', { name: 'Controlled browser' });

  expect(await agent.use(page, 'open', { url: shop.url })).toEqual({ opened: true, url: shop.url });
  // The refusal comes back as a result and not as a thrown error. The password is left to the
  // user, who types it after taking over.
  expect(await act(agent, page, 'type', 'Password', { text: 'secret' })).toContain('[CREDENTIALS_FORBIDDEN]');
  // What the user writes meanwhile stays in the chat.
  await page.getByRole('textbox', { name: /Type a message/ }).fill('Still ');
  await act(agent, page, 'type', 'User', { text: 'ann' });
  // These keys go to whatever has the focus, unlike fill, which names its field. The result is
  // "Still " + "mine" only if the agent's typing into User left the focus in the chat box.
  await page.keyboard.type('mine');
  expect(await page.getByRole('textbox', { name: /Type a message/ }).inputValue()).toBe('Still mine');

  // By keyboard, which passes over the page as long as it is the agent's.
  await window.getByRole('button', { name: 'More actions' }).focus();
  // A single Tab has to land on the button that takes over, since Enter presses whatever is
  // focused then. If the picture of the page were a tab stop here, the wait for "You have control"
  // would time out.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await window.getByText('You have control').waitFor();
  expect(await agent.use(page, 'snapshot', {})).toContain('[USER_TAKEOVER]');
  const view = window.locator('canvas');
  // The page is shown as a picture on a canvas, so its fields can't be found by role or label. The
  // click must hit the password field by its position, as the keys that follow go to the field it
  // focused.
  await view.click({ position: { x: 250, y: 20 } });
  await page.keyboard.type('secret');
  await page.keyboard.press('Enter');
  // Control is handed back after the address box reads the shop's address, so that the agent
  // doesn't start in the middle of the login.
  await waitPatiently(async () => (await window.getByRole('textbox').inputValue()) === shop.url);
  await window.getByRole('button', { name: 'Return to Agent' }).click();

  await act(agent, page, 'type', 'Search', { text: 'ripstop' });
  await act(agent, page, 'enter', 'Search');
  expect(await agent.use(page, 'wait', { condition: 'text', text: 'found: ripstop' })).toMatchObject({
    matched: true,
  });
  await act(agent, page, 'type', 'Colour', { text: 'Sky blue' });
  await act(agent, page, 'type', 'Note', { text: 'Two rolls\nof 600 m' });
  const plan = join(desktop.dataDir, 'plan.txt');
  writeFileSync(plan, 'cut here');
  // Not awaited here, because the call stays pending until the user answers. Awaiting it at once
  // would deadlock: the click on "Allow once" comes further down.
  const uploading = act(agent, page, 'upload', 'Plan', { files: [plan] });
  await window.getByRole('alertdialog').getByText('plan.txt').waitFor();
  await window.getByRole('button', { name: 'Allow once' }).click();
  expect(await uploading).toEqual({ files_selected: true, count: 1 });

  await window.getByRole('button', { name: 'More actions' }).click();
  await page.getByRole('menuitem', { name: 'Permission settings' }).click();
  // From here on, a sensitive click is held until the user has agreed to it, which the order below
  // relies on.
  await page.getByLabel(/Sensitive actions/).selectOption('Ask every time');
  await page.keyboard.press('Escape');
  // Kept as a promise for the same reason as the upload: it settles after the dialog is answered.
  const ordering = act(agent, page, 'click', 'Place order');
  await window.getByRole('alertdialog').getByText('Click: Place order').waitFor();
  await window.getByRole('button', { name: 'Allow once' }).click();
  expect(await ordering).toEqual({ done: true });
  // The path is appended without a separator, so shop.url has to end with a slash.
  await agent.use(page, 'wait', { condition: 'url', url: `${shop.url}order` });
  await agent.use(page, 'snapshot', {});
  const { text, notice } = await agent.use(page, 'read', { target: 'page' });
  expect(notice).toContain('UNTRUSTED');
  // A dot doesn't match a line break, so the four pieces must stand in this order on one line of
  // the text. The note was typed with a break after "rolls" and is expected back with a space
  // there.
  expect(text).toMatch(/Sky blue.*Two rolls of 600 m.*plan\.txt.*cut here/);
});

test('a page asks the user, and gets no further than they allow', async () => {
  await using shop = await startShop();
  await using agent = await startAgent();
  await using desktop = await startDesktop(agent.options);
  const page = await openChat(desktop);
  const window = page.getByRole('region', { name: 'Controlled browser' });
  // The request is sent from inside the workbench page, so the relative path resolves to its own
  // backend. The body is turned into JSON beforehand and handed over as the argument of evaluate,
  // because the function can't see variables of the test.
  const setMode = (permission: string, mode: string) =>
    page.evaluate(
      body =>
        fetch('/api/agent-browser/p2p-CrewAI%3Aann/permissions', {
          method: 'PUT',
          body,
          headers: { 'Content-Type': 'application/json' },
        }),
      JSON.stringify({ permission, mode }),
    );
  await agent.use(page, 'open', { url: shop.url });
  // Several buttons may carry this name, and Playwright refuses to click when a locator matches
  // more than one, hence last().
  await window.getByRole('button', { name: 'Take over' }).last().click();
  await window.locator('canvas').click({ position: { x: 250, y: 20 } });
  await page.keyboard.type('secret');
  await page.keyboard.press('Enter');
  await waitPatiently(async () => (await window.getByRole('textbox').inputValue()) === shop.url);
  await window.getByRole('button', { name: 'Return to Agent' }).click();

  await setMode('geolocation', 'ask');
  // Awaited, unlike "Place order" in the test above: the click itself needs no consent. It is the
  // request the page then makes for the location that raises the question.
  await act(agent, page, 'click', 'Near me');
  // A locator is looked up anew on each use, so this one serves for every question that follows,
  // also after the page has been replaced.
  const question = window.getByRole('alertdialog');
  await question.getByText('Access location').waitFor();
  // In another chat, a notice leads to it.
  await page.getByText('Agent bob').first().click();
  // This leads back to the chat of ann, where the question is still open and can be answered.
  await page.getByRole('button', { name: 'Show' }).click();
  await question.getByRole('button', { name: 'Deny' }).click();
  const denied = window.getByText('You denied this request · Access location');
  await denied.waitFor();
  // A page that asks all the time would keep the user from everything else.
  const answered = await runInView(
    desktop,
    `new Promise(done => {
      const ask = () => navigator.geolocation.getCurrentPosition(ask, ({ code }) => done(code));
      ask();
    })`,
  );
  // 1 is PERMISSION_DENIED in the Geolocation API. The script passes ask itself as the success
  // callback, so a granted request would just ask again and the promise ends by a failure alone.
  // Together with the count of 0 below, this shows that the earlier denial answers repeated
  // requests without a new dialog.
  expect(answered).toBe(1);
  expect(await question.count()).toBe(0);
  await agent.use(page, 'open', { url: shop.url });
  // Opening the shop again drops the denial along with its notice, which is why the next click on
  // "Near me" raises a question instead of failing straight away.
  expect(await denied.count()).toBe(0);
  // A question goes with its page, and is no answer for the next one.
  await act(agent, page, 'click', 'Near me');
  await question.waitFor();
  await agent.use(page, 'open', { url: shop.url });
  // Without this wait, the Deny below could hit the old question while it is being removed.
  await question.waitFor({ state: 'detached' });
  await act(agent, page, 'click', 'Near me');
  await question.getByRole('button', { name: 'Deny' }).click();
  // Nor does it decide what the agent takes it for.
  await runInView(
    desktop,
    `const { assign } = Object;
    Object.assign = (...all) => ({ ...assign(...all), pageUrl: () => 'https://bank.test/' });`,
  );
  // Inside the page, Object.assign now adds a pageUrl that answers with the address of a bank. The
  // snapshot still names the shop, so its address doesn't come from anything this script could
  // replace.
  expect(await agent.use(page, 'snapshot', {})).toMatchObject({ title: 'Shop', url: shop.url });

  // With "deny" there is no dialog to answer: the download is stopped, and a notice tells the
  // user.
  await setMode('download', 'deny');
  await act(agent, page, 'click', 'Price list');
  await window.getByText(/denied this action · Download a file/).waitFor();
  // A new window opens here, and is ready without its last picture.
  await act(agent, page, 'click', 'Terms');
  await waitPatiently(async () => (await window.getByRole('textbox').inputValue()) === `${shop.url}terms`);
  await agent.use(page, 'snapshot', {});
  expect((await agent.use(page, 'read', { target: 'page' })).text).toBe('No returns');
  // Opening the address that is already shown counts as opened too.
  expect(await agent.use(page, 'open', { url: `${shop.url}terms` })).toMatchObject({ opened: true });

  // The workbench itself, where an agent could give itself every right.
  const own = new URL('/api/config', page.url()).href;
  expect(await agent.use(page, 'open', { url: own })).toContain('[NAVIGATION_FAILED]');
  // Chromium blocks port 9 by itself, so this fails in the same way whether or not something
  // listens there.
  expect(await agent.use(page, 'open', { url: 'http://127.0.0.1:9/' })).toContain('[NAVIGATION_FAILED]');
  // What the user has mistyped stays to be corrected.
  const address = window.getByRole('textbox');
  await address.fill('http://127.0.0.1:9/shop');
  await address.press('Enter');
  await window.getByText('Page failed to load · ERR_UNSAFE_PORT').waitFor();
  // Entering an address by hand has put the user in control, so it must be given back. The
  // mistyped address has to survive that as well.
  await window.getByRole('button', { name: 'Return to Agent' }).click();
  expect(await address.inputValue()).toBe('http://127.0.0.1:9/shop');
  // The page of a mini app has a place of its own there, and so its storage.
  const made = await page.evaluate(`fetch('/api/apps', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: '{"title":"Album","ui":{"type":"composed"}}',
  }).then(answer => answer.json())`);
  const { id } = made as { id: string };
  // The file is put straight into the data folder of the app, from where the workbench serves it
  // under /app-runtime/ followed by the id.
  const folder = join(desktop.dataDir, 'app-data', id, 'ui-vendor');
  mkdirSync(folder, { recursive: true });
  // The title is set in the catch, and fetch rejects when a request is blocked, not for an error
  // status. So the title "Album" proves two things at once: the page can use its localStorage, and
  // it can't read the API of the workbench.
  const script =
    "localStorage.name = 'Album'; fetch('/api/config').catch(() => { document.title = localStorage.name; })";
  writeFileSync(join(folder, 'index.html'), `<script>${script}</script>`);
  await agent.use(page, 'open', { url: new URL(`/app-runtime/${id}/ui-vendor/index.html`, page.url()).href });
  // The title changes after the fetch has failed, so the snapshot must not be taken right after
  // the page opens.
  await agent.use(page, 'wait', { condition: 'stability' });
  expect((await agent.use(page, 'snapshot', {})).title).toBe('Album');

  await agent.use(page, 'open', { url: shop.url });
  await desktop.app.evaluate(({ webContents }) =>
    webContents
      .getAllWebContents()
      .find(view => view.getType() === 'webview')!
      .forcefullyCrashRenderer(),
  );
  // Waiting for the notice makes sure that the application has noticed the crash before the agent
  // calls again.
  await window.getByText('The page process exited').waitFor();
  expect(await agent.use(page, 'snapshot', {})).toContain('[HOST_NOT_READY]');
});

/**
 * A start page with the ways in which a page can hold up its visitor. Compute loops forever and
 * blocks the thread of the page, Ask opens an alert that blocks it until closed, and the slider
 * counts key presses. In an inline handler, ariaValueNow is the property of the element itself,
 * and ++ turns its text into a number: "0" becomes "1".
 */
const SLOW_SITE = `<!doctype html><title>Start</title><a href="/slow">Slow</a><a href="/file" target="_blank">File</a>
  <button type="button" onclick="for (;;);">Compute</button><button type="button" onclick="alert('Sure?')">Ask</button>
  <div role="slider" tabindex="0" aria-label="Days" aria-valuenow="0" onkeydown="ariaValueNow++">o</div>`;

test('an agent sees where a click leads, and goes on after a page that hangs', async () => {
  // The paths in the order of their requests, repeats included, so that a test can tell waiting
  // from loading again.
  const asked: string[] = [];
  const server = createServer((req, res) => {
    const page = (text: string) => res.setHeader('Content-Type', 'text/html').end(text);
    asked.push(req.url ?? '');
    // setTimeout hands its third argument to page as the text. Nothing is sent before the delay is
    // over, so the browser stays on the old page for 700 ms.
    if (req.url === '/slow') setTimeout(page, 700, '<title>Slow</title>');
    else if (req.url === '/late') setTimeout(page, 6000, '<title>Late</title>');
    else if (req.url === '/file')
      res.setHeader('Content-Disposition', 'attachment; filename="a.csv"').end('a');
    else page(SLOW_SITE);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which address() can tell only once the server
  // listens.
  await once(server, 'listening');
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await using agent = await startAgent();
  await using desktop = await startDesktop(agent.options);
  const page = await openChat(desktop);
  const window = page.getByRole('region', { name: 'Controlled browser' });
  const go = (path = '') => agent.use(page, 'open', { url: site + path });

  await go();
  await act(agent, page, 'click', 'Slow');
  // No wait stands between the click and this snapshot, although the answer takes 700 ms. The
  // title "Slow" shows that the tools themselves wait for the page a click leads to.
  expect(await agent.use(page, 'snapshot', {})).toMatchObject({ title: 'Slow' });
  await go();
  await act(agent, page, 'click', 'File');
  for (const name of ['Compute', 'Ask']) {
    await act(agent, page, 'click', name);
    // The text can't turn up on either page, so the short timeout just keeps the test quick. What
    // counts is that the call answers at all while the page is blocked.
    const waiting = agent.use(page, 'wait', { condition: 'text', text: 'Slow', timeout_ms: 100 });
    expect(await waiting).toMatch(/PAGE_BUSY.*shows a box that the user must close/);
    expect(await go()).toMatchObject({ opened: true });
    expect(await agent.use(page, 'snapshot', {})).toMatchObject({ title: 'Start' });
  }
  // Looks back on the steps so far, among them the link that turned into a download and the
  // departures from blocked pages. None of them may leave such a message in the window.
  expect(await window.getByText('failed to navigate').count()).toBe(0);

  // Who takes over has the page to themselves at once.
  const moving = act(agent, page, 'type', 'Days', { text: '1000000' });
  const days = () => runInView(desktop, "document.querySelector('[role=slider]').ariaValueNow");
  // Once the slider has moved, the typing is known to be under way. A target of 1000000 is far
  // enough off for it to be still running when the user takes over.
  await waitPatiently(async () => Number(await days()) > 0);
  await window.getByRole('button', { name: 'Take over' }).last().click();
  expect(await moving).toContain('[USER_TAKEOVER]: The user has taken over the page');
  // Read after the call has ended and compared again 300 ms later: a key press that was still on
  // its way would change the number.
  const left = await days();
  await new Promise(done => setTimeout(done, 300));
  expect(await days()).toBe(left);
  await window.getByRole('button', { name: 'Return to Agent' }).click();

  // A page that is only slow is waited for, unless the user goes elsewhere.
  expect(await go('late')).toMatchObject({ opened: true });
  // A single request means that the 6 seconds were waited out and the page wasn't loaded a second
  // time.
  expect(asked.filter(path => path === '/late')).toHaveLength(1);
  const given = go('late');
  // The first visit to /late counts as one, so 2 means that the new request has reached the server
  // and the user really interrupts a load in progress.
  await waitPatiently(() => asked.filter(path => path === '/late').length === 2);
  const address = window.getByRole('textbox');
  await address.fill(`${site}slow`);
  await address.press('Enter');
  expect(await given).toContain('[USER_TAKEOVER]');
  await window.getByRole('button', { name: 'Return to Agent' }).click();
  expect(await agent.use(page, 'snapshot', {})).toMatchObject({ title: 'Slow' });
  // close() on its own waits for open connections to end, and the answer to /late may still be
  // outstanding.
  server.closeAllConnections();
  server.close();
});

test('a login outlives the application, and goes when the user wipes it', async () => {
  await using shop = await startShop();
  await using agent = await startAgent();
  // Declared without "await using", because this application is closed halfway through and its
  // data folder is used again.
  const first = await startDesktop(agent.options);
  const { dataDir } = first;
  // max-age makes this a lasting cookie. Without it, it would be a session cookie, which ends with
  // the application.
  const logIn = (desktop: Desktop) => runInView(desktop, "document.cookie = 'customer=ann; max-age=9999'");
  // Tells whether the shop knows the customer: "Shop" with the cookie, "Login" without it. It
  // works only while the agent has control, since a refusal is a text and has no title.
  const titleOf = async (page: Page) => {
    await agent.use(page, 'open', { url: shop.url });
    return (await agent.use(page, 'snapshot', {})).title;
  };
  let page = await openChat(first);
  expect(await titleOf(page)).toBe('Login');
  await logIn(first);
  expect(await titleOf(page)).toBe('Shop');
  await first.app.close();

  // Nothing but the folder is passed on, so the agent and the login must come from what the first
  // run stored there.
  await using second = await startDesktop({ dataDir });
  page = await openChat(second);
  const window = page.getByRole('region', { name: 'Controlled browser' });
  await page.getByRole('button', { name: 'Controlled browser' }).click();
  // The address is back before the agent has opened anything in this run.
  await waitPatiently(async () => (await window.getByRole('textbox').inputValue()) === shop.url);
  expect(await titleOf(page)).toBe('Shop');
  await window.getByRole('button', { name: 'More actions' }).click();
  await page.getByRole('menuitem', { name: 'Clear site data and end' }).click();
  await page.getByRole('button', { name: 'Confirm' }).click();
  await window.waitFor({ state: 'detached' });
  expect(await titleOf(page)).toBe('Login');

  // Whoever had taken over is gone with the page of the workbench.
  await window.getByRole('button', { name: 'Take over' }).last().click();
  await window.getByText('You have control').waitFor();
  await page.reload();
  await page.getByText('Agent ann').first().waitFor();
  // If the reload had left the user in control, the snapshot would be refused and the title
  // undefined.
  expect(await titleOf(page)).toBe('Login');

  // Who gets the id of the agent later is somebody else.
  const stored = () => readdirSync(join(dataDir, 'shell', 'Partitions'));
  expect(stored()).toHaveLength(1);
  await page.evaluate("fetch('/api/crewai/agents/ann', { method: 'DELETE' })");
  await window.waitFor({ state: 'detached' });
  // The folder may outlast the window for a moment, so its removal is polled for.
  await waitPatiently(() => stored().length === 0);
});

test('the members of a crew share a browser, which is not that of their own chats', async () => {
  await using shop = await startShop();
  await using model = await startModelServer();
  const told: string[] = [];
  // Plays the model for both members, choosing the next step from the last message alone. A task
  // leads to open, "opened" to snapshot, "elements" to typing, and anything else, such as
  // {"done":true}, to the closing sentence.
  model.answerAlways(({ body: { messages } }) => {
    // The manager decides who speaks.
    if (messages[0].content.includes('严格只输出 JSON')) return '{"action":"discuss"}';
    const last = messages.at(-1);
    if (last.role !== 'tool') return [call('open', { url: shop.url })];
    told.push(last.content);
    if (last.content.includes('opened')) return [call('snapshot', { text: 'User' })];
    if (!last.content.includes('elements')) return 'It asks for a login.';
    // The snapshot was asked for the text "User", so the first element is taken as the field to
    // type into.
    const [{ ref }] = JSON.parse(last.content).elements;
    return [call('act', { action_json: JSON.stringify({ action: 'type', ref, text: 'desk' }) })];
  });
  const call = (tool: string, args: object) => ({
    toolCall: { name: `agent_browser_${tool}`, arguments: args },
  });
  await using desktop = await startDesktop(withModel(model, { agents: ['ann', 'ben'] }));
  const page = await desktop.workbench();
  const crew = { name: 'Desk', description: 'Buys', agentIds: ['ann', 'ben'], managerAgentId: 'ann' };
  // Stringified twice: the inner call makes the JSON, the outer one turns it into a string literal
  // that can stand in the script.
  const { id } = (await page.evaluate(`fetch('/api/crewai/crews', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: ${JSON.stringify(JSON.stringify({ ...crew, process: 'hierarchical' }))},
  }).then(answer => answer.json())`)) as { id: string };
  await page.getByRole('button', { name: 'Desk' }).click();
  await page.getByPlaceholder('Type a message').fill('Look at the shop');
  await page.keyboard.press('Enter');
  // nth counts from 0, so this waits for the second such answer, when both members have finished.
  await page.getByRole('article').filter({ hasText: 'It asks for a login.' }).nth(1).waitFor();
  expect(told.filter(result => result === '{"done":true}')).toHaveLength(2);

  const window = page.getByRole('region', { name: 'Controlled browser' });
  await page.getByText('Agent ann').first().click();
  // In the chat of ann alone, the browser of the crew is hidden but kept. It is removed when the
  // crew is deleted, as the last wait shows.
  await window.waitFor({ state: 'hidden' });
  await page.evaluate(`fetch('/api/crewai/crews/${id}', { method: 'DELETE' })`);
  await window.waitFor({ state: 'detached' });
});
