/*
 * Checks when an app counts as proven, who may ask for the proof and what ends it. The proof is
 * asked for either in the editor, through the helpers of `editorOf`, or by an agent started with
 * `startAgent`, whose answers carry fields such as `ready` and `uiVerified`. The usual path is to
 * create an app over HTTP, verify it, then change its page or source and look at the verdict
 * again. Several tests also watch the user's side, since a proof by an agent must neither disturb
 * an open page nor hold up its opening.
 */
import { expect, test } from 'vitest';
import { hearOutSoon, shownApp } from '../testing/appPages.ts';
import { appCalls, withApps } from '../testing/apps.ts';
import { openScreen, openWorkbench, type Workbench } from '../testing/browser.ts';
import { startAgent } from '../testing/browsingAgent.ts';

/**
 * Has to agree with the key in `packages`, under which the program's entry is filed.
 */
const env = { VANTREL_APP_PLATFORM: 'darwin-arm64' };
/**
 * Answers `42` on `/sum` and `ok` on other paths, so a check that reached the wrong address would
 * not find its number.
 */
const SERVER = `require('node:http').createServer((req, res) => {
  res.end(req.url === '/sum' ? '42' : 'ok');
}).listen(process.env.PORT, '127.0.0.1')`;
const packages = { 'darwin-arm64': { entry: 'server.js' } };
/**
 * One service and one check that fits it: the check asks the component `web` for `/sum` and wants
 * `42` in the answer. The programs hold their promise throughout, so where a proof fails in the
 * tests using them, the page is the cause.
 */
const programs = {
  runtime: { primary: 'web', processes: [{ id: 'web', kind: 'service', profile: 'node', packages }] },
  runtimeFiles: { 'runtime/server.js': SERVER },
  verification: {
    checks: [{ id: 'sum', kind: 'http', component: 'web', path: '/sum', expect: { includes: '42' } }],
  },
};
/** A block of the app's own; where it lies says whether the page is a draft. */
const composed = (title: string, source = '') => ({
  title,
  ui: { type: 'composed' },
  uiSchema: {
    version: 1,
    layout: { type: 'rows', children: [{ type: 'custom:Sum', id: 'sum' }] },
    components: { Sum: 'components/sum.js' },
  },
  components: {
    'components/sum.js': `const isDraft = !import.meta.url.startsWith('http');
${source}
export default el => { el.textContent = 'Sums'; };`,
  },
  ...programs,
});
/**
 * The tests read this label as the sign of a standing proof: it must appear after a successful
 * one, and its count must be 0 once the proof has ended or was never given.
 */
const SELF_CONTAINED = 'Self-contained';

/**
 * `press` focuses a button and sends Enter, so it doesn't depend on the button being free for a
 * mouse click. Its names match exactly, which keeps similar buttons apart.
 */
function editorOf({ page }: Workbench) {
  const main = page.getByRole('main');
  const press = (name: string) => main.getByRole('button', { name, exact: true }).press('Enter');
  return {
    main,
    press,
    // Leads from any screen into the editor. The title matches as a part of a button's name here,
    // so it must fit a single app. The list has to be showing: callers with an app still open go
    // back first.
    async edit(title: string) {
      await openScreen(page, 'Mini Apps');
      await main.getByRole('button', { name: title }).press('Enter');
      await press('Compose');
    },
  };
}

test('the editor shows a proof as long as it holds, and says what has ended it', async () => {
  await using workbench = await openWorkbench(withApps({ env }));
  await hearOutSoon(workbench.page);
  const { read } = appCalls(() => workbench.backend);
  const { main, press, edit } = editorOf(workbench);
  const { id } = await read('POST ', composed('Sums'));
  await edit('Sums');
  await press('Verify');
  await main.getByText(SELF_CONTAINED).waitFor();

  // A look from elsewhere starts and ends its programs.
  await read(`POST /${id}/runtime/restart`, {});
  await read(`POST /${id}/runtime/stop`, {});
  expect((await read(`GET /${id}/runtime`)).verification.ready).toBe(true);
  // Saving without having changed anything must keep the proof as well.
  await press('Save');
  await workbench.page.getByText('Saved', { exact: true }).waitFor();
  expect(await main.getByText(SELF_CONTAINED).count()).toBe(1);

  // The added declaration has no effect on what the block shows, yet it alters the source, and
  // that is enough to end the proof.
  await read(`PUT /${id}/container`, composed('Sums', 'let anything;'));
  // The message is awaited before the counts are taken, since a count doesn't wait and would
  // otherwise read the page before it has changed.
  await main.getByText('The app has changed since it was verified. Verify it again.').waitFor();
  expect(await main.getByText(SELF_CONTAINED).count()).toBe(0);
  expect(await main.getByText('Real package').count()).toBe(0);
});

// The block takes itself for a draft when its own address doesn't start with `http`. In the first
// row the draft throws and the saved page works, so the proof succeeds; in the second the draft
// looks fine and the saved page throws, so it fails.
test.each([
  ['isDraft', SELF_CONTAINED],
  ['!isDraft', 'The page could not be loaded'],
])('of an unsaved page that breaks if %s, what is saved is verified', async (condition, found) => {
  await using workbench = await openWorkbench(withApps({ env }));
  await hearOutSoon(workbench.page);
  const { page, backend } = workbench;
  const { main, press, edit } = editorOf(workbench);
  await appCalls(() => backend).read(
    'POST ',
    composed('Sums', `if (${condition}) throw new Error('Breaks');`),
  );
  await edit('Sums');
  await press('Back to basic info');
  // Typing another name without saving is what makes the page in the editor a draft.
  await main.getByLabel('App name').fill('Better sums');
  await main.getByLabel('App name').press('Enter');
  const draft = page.frameLocator('iframe').last().frameLocator('iframe');
  // Makes sure the draft has run and shown its own outcome, which is the opposite of the verdict
  // expected below. Without this wait the test wouldn't show that the two differ.
  await draft.getByText(condition === 'isDraft' ? /Breaks/ : 'Sums').waitFor();
  await press('Verify');
  await main.getByText(found).waitFor();
});

test('an agent proves a composed page that the workbench shows, and takes no page from its user', async () => {
  await using agent = await startAgent('verify');
  // A spread replaces `env` as a whole, so the agent's own variables are taken out and merged with
  // the platform by hand.
  const { env: agentEnv, ...options } = agent.options;
  await using workbench = await openWorkbench(withApps({ ...options, env: { ...agentEnv, ...env } }));
  await hearOutSoon(workbench.page);
  const { page, backend } = workbench;
  const { read } = appCalls(() => backend);
  const { id } = await read('POST ', composed('Sums'));
  const verify = () => agent.use(page, 'vnxapp', { app_id: id });
  expect(await verify()).toMatchObject({ ready: true, uiVerified: { status: 'passed' } });

  const form = { type: 'Form', id: 'form', props: { fields: [{ key: 'note' }] } };
  const uiSchema = { version: 1, layout: { type: 'rows', children: [form] } };
  await read('POST ', { title: 'Mine', ui: { type: 'composed' }, uiSchema });
  await openScreen(page, 'Mini Apps');
  const main = page.getByRole('main');
  const back = main.getByRole('button', { name: 'Back to Mini Apps' });
  // The first proof has left its app open on this screen, so the way to the other app leads back
  // through the list.
  await back.press('Enter');
  await main.getByRole('button', { name: 'Mine' }).press('Enter');
  const mine = page.locator('[data-mini-app][aria-label="Mine"]');
  await mine.waitFor();
  await shownApp(page).getByRole('textbox').fill('A draft');
  // Proves one app while the user is typing in another. Afterwards the user's page must still be
  // there with its draft, and a single frame on the page means that none is left over from the
  // proof.
  expect(await verify()).toMatchObject({ ready: true, uiVerified: { status: 'passed' } });
  expect(await mine.count()).toBe(1);
  expect(await shownApp(page).getByRole('textbox').inputValue()).toBe('A draft');
  expect(await page.locator('iframe').count()).toBe(1);

  await back.press('Enter');
  // With no other app open this brings the proven one to the screen, ready for the change that
  // follows.
  await verify();
  // It is open, and shows what the app is now.
  await read(`PUT /${id}/container`, composed('Sums', "throw new Error('Breaks');"));
  // The new source throws while the block loads. A verdict of failed shows that the proof judged
  // the saved change and not the page that was already open.
  expect(await verify()).toMatchObject({ ready: false, uiVerified: { status: 'failed' } });
});

test('an app without programs is proven by what stands on its page', async () => {
  await using agent = await startAgent('verify');
  await using workbench = await openWorkbench(withApps(agent.options));
  await hearOutSoon(workbench.page);
  const { page, backend } = workbench;
  const { read, write } = appCalls(() => backend);
  const { main, press, edit } = editorOf(workbench);
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/site/index.html', renderer: 'iframe' };
  // Composed at first, because the file of the bundled page can be written only when the app's id
  // is known.
  const { id } = await read('POST ', { title: 'Budget', ui: { type: 'composed' } });
  // Writes the page, saves the app with its check and lets the agent prove it, in that order, so
  // the proof meets the new file. A given `wanted` replaces the default entirely: `{ text:
  // 'storage' }` carries no selector and so isn't tied to the list.
  const show = async (html: string, wanted: object = { selector: '#list', text: 'Rent 900' }) => {
    write(id, ui.entry, html);
    const verification = { checks: [], page: [{ id: 'list', ...wanted }] };
    expect(await read(`PUT /${id}/container`, { title: 'Budget', ui, verification })).toMatchObject({
      success: true,
    });
    return agent.use(page, 'vnxapp', { app_id: id });
  };
  // It draws what it has kept a moment after it has loaded.
  const script = `vnx.storage.get('rent').then(rent => setTimeout(() => {
    document.querySelector('#list').textContent = 'Rent ' + (rent ?? 900);
  }, 500));`;
  // Nothing is stored, so `rent ?? 900` gives 900, and `Rent 900` appears half a second after the
  // stored value has been asked for. A check that looked once at loading would find an empty list.
  const html = `<script src="/vnxapp-sdk.js"></script><ul id="list"></ul><script>${script}</script>`;
  expect(await show(html)).toMatchObject({ ready: true, businessChecks: [{ id: 'list', status: 'passed' }] });
  // That stands in the script alone.
  expect(await show(html, { text: 'storage' })).toMatchObject({ businessReady: { status: 'failed' } });
  // The wanted text is there from the start, but the page doesn't load the SDK's script. The check
  // fails all the same, and its message has to name that script.
  expect(await show('<ul id="list">Rent 900</ul>')).toMatchObject({
    businessChecks: [{ status: 'failed', message: expect.stringContaining('/vnxapp-sdk.js') }],
  });

  await read('POST ', { title: 'Notes', ui: { type: 'composed' } });
  await openScreen(page, 'Mini Apps');
  // Budget is still open from the proofs above; its page has to be left before the list can offer
  // Notes.
  await press('Back to Mini Apps');
  await edit('Notes');
  await main.getByText('Real business verification checks').click();
  await press('+ ui');
  // A selector without a text is enough here: the check is about a composed block standing on the
  // page.
  await main.getByLabel('selector').fill('.vnx-comp');
  await press('Verify');
  await main.getByText(SELF_CONTAINED).waitFor();
});

test('a website in a frame opens, and proves nothing', async () => {
  await using agent = await startAgent('open');
  const { env: agentEnv, ...options } = agent.options;
  await using workbench = await openWorkbench(withApps({ ...options, env: { ...agentEnv, ...env } }));
  await hearOutSoon(workbench.page);
  const { page, backend } = workbench;
  const { main, press } = editorOf(workbench);
  // The workbench refuses to be shown in frames.
  const ui = { type: 'web', source: 'remote', entry: `${backend.url}/`, renderer: 'iframe' };
  // The programs and their check are the same as elsewhere in these tests, so they can't be what
  // withholds the proof.
  const { id } = await appCalls(() => backend).read('POST ', {
    title: 'Shop',
    ...programs,
    ui,
    permissions: { network: true },
  });
  // Opening succeeds although the frame stays without the website; the refusal comes later, when a
  // proof is asked for.
  expect(await agent.use(page, 'vnxapp', { app_id: id })).toMatchObject({ opened: true });
  await openScreen(page, 'Mini Apps');
  await press('Compose');
  await press('Verify');
  await main.getByText("A page from elsewhere in a frame can't prove that it has loaded").waitFor();
  expect(await main.getByText(SELF_CONTAINED).count()).toBe(0);
});

test('what a user would notice at once keeps a page from being ready, and not from being opened', async () => {
  await using agent = await startAgent('verify');
  await using workbench = await openWorkbench(withApps(agent.options));
  await hearOutSoon(workbench.page);
  const { page, backend } = workbench;
  const { ask, read, write } = appCalls(() => backend);
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/site/index.html', renderer: 'iframe' };
  const { id } = await read('POST ', { title: 'Budget', ui: { type: 'composed' } });
  // Two ways for a script to fail: `broken.js` calls a method that doesn't exist as soon as it
  // runs, and `later.js` does so only when the load event fires.
  write(id, 'ui-vendor/site/broken.js', 'document.querySelector("p").onclik();');
  write(id, 'ui-vendor/site/later.js', 'addEventListener("load", () => onclik())');
  const page404 = '/ui-vendor/site/gone.js';
  // Each row pairs a page with a part of the fault it must be charged with, or null if it has to
  // pass. A missing image and a `console.error` are forgiven; missing or throwing scripts,
  // unhandled rejections and failed requests are not. A page needs something visible, and text
  // counts if it is drawn a frame later or sits in a closed shadow root, while the text of a style
  // sheet doesn't.
  const faults: [string, string | null][] = [
    ['<p>Sums</p><img src="gone.png"><script>console.error("no error")</script>', null],
    [`<p>Sums</p><script type="module" src="${page404}"></script>`, page404],
    ['<p>Sums</p><script src="broken.js"></script>', 'broken.js'],
    ['<p>Sums</p><script>setTimeout(() => Promise.reject(new Error("no rent")), 50)</script>', 'no rent'],
    ['<div id="app"></div><style>#app { color: red }</style>', 'nothing to see'],
    ['<p></p><script>requestAnimationFrame(() => document.querySelector("p").append("Sums"))</script>', null],
    [
      `<my-sums></my-sums><script>
      document.querySelector("my-sums").attachShadow({ mode: "closed" }).innerHTML = "<p>Sums</p>";
    </script>`,
      null,
    ],
    ['<my-sums></my-sums>', 'nothing to see'],
    ['<p>Sums</p><script src="later.js"></script>', 'later.js'],
    ['<p>Sums</p><script type="module">await fetch("rent.json")</script>', 'fetch rent.json'],
  ];
  // The rows share one app, whose page is overwritten and saved again before each proof.
  for (const [html, fault] of faults) {
    write(id, ui.entry, `<script src="/vnxapp-sdk.js"></script>${html}`);
    await read(`PUT /${id}/container`, { title: 'Budget', ui });
    const { uiVerified } = await agent.use(page, 'vnxapp', { app_id: id });
    // The page's markup stands on both sides so that a failure names its row. In the other branch
    // `details` is matched as a whole array, so exactly one fault may be reported.
    if (!fault) expect([html, uiVerified.status]).toEqual([html, 'passed']);
    else expect(uiVerified).toMatchObject({ status: 'failed', details: [expect.stringContaining(fault)] });
    // Holds for the faulty rows, too: a failed proof must not keep the app from opening.
    expect(await ask(`POST /${id}/open`)).toMatchObject([200, { result: { opened: true } }]);
  }
  // A drawing is something to see, too.
  write(id, ui.entry, '<script src="/vnxapp-sdk.js"></script><canvas></canvas>');
  await read(`PUT /${id}/container`, { title: 'Budget', ui });
  await openScreen(page, 'Mini Apps');
  await shownApp(page).locator('canvas').waitFor();
});

test('a page that breaks within five seconds is open at once, and isn’t ready', async () => {
  await using agent = await startAgent('verify');
  await using workbench = await openWorkbench(withApps(agent.options));
  const { page, backend } = workbench;
  const { ask, read, write } = appCalls(() => backend);
  const ui = { type: 'web', source: 'bundled', entry: 'ui-vendor/site/index.html', renderer: 'iframe' };
  const { id } = await read('POST ', { title: 'Budget', ui: { type: 'composed' } });
  // Four seconds lies within the five of the test's name, and late enough for the page to have
  // been shown and left before it breaks.
  const breaks = 'setTimeout(() => { throw new Error("No rent") }, 4000)';
  write(id, ui.entry, `<script src="/vnxapp-sdk.js"></script><p>Sums</p><script>${breaks}</script>`);
  await read(`PUT /${id}/container`, { title: 'Budget', ui });
  // Deliberately not awaited yet. The steps below have to happen while the proof is still running,
  // and its result is collected at the end.
  const proof = agent.use(page, 'vnxapp', { app_id: id });
  // The page is visible before the verdict is known, so the user doesn't wait for the proof.
  await shownApp(page).getByText('Sums').waitFor();
  // Another one asks for it meanwhile, and the user turns to something else.
  expect(await ask(`POST /${id}/open`)).toMatchObject([200, { result: { opened: true } }]);
  await read('POST ', { title: 'Notes', ui: { type: 'composed' } });
  await openScreen(page, 'Mini Apps');
  const main = page.getByRole('main');
  await main.getByRole('button', { name: 'Back to Mini Apps' }).press('Enter');
  await main.getByRole('button', { name: 'Notes' }).press('Enter');
  // The error must still be reported although the user has meanwhile gone to another app. A
  // verdict given as soon as the page had opened would wrongly be ready.
  expect(await proof).toMatchObject({
    ready: false,
    uiVerified: { status: 'failed', details: [expect.stringContaining('No rent')] },
  });
});
