/*
 * Shows the pages of apps in a frame and looks at them from inside: blocks that work together,
 * sites made by a build, files, limits and the canvas of the editor. `makeApp` stores an app built
 * from `PAGE` with a test's own changes, and `showAppPage` returns the frame in which it runs.
 * What a page tells the workbench collects in `window.reports` of the outer page, where `reports`
 * reads it. Files that aren't part of `PAGE` are written straight into the app's folder before its
 * page is opened.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
import { build } from 'vite';
import { expect, test } from 'vitest';
import { showAppPage } from '../testing/appPages.ts';
import { appCalls } from '../testing/apps.ts';
import { startBackend, type TestBackend, waitUntil } from '../testing/backend.ts';
import { openWorkbench, type Workbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, finish, markerIn } from '../testing/jobs.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * The id is the type in lower case, and bindings use it: `FileList` becomes `filelist`, which is
 * what `{{filelist.selected}}` refers to. Two blocks of one type in a layout would share their id.
 */
const block = (type: string, props: object = {}, on: object = {}) => ({
  type,
  id: type.toLowerCase(),
  props,
  on,
});

/** Counts how often the page was opened. */
const COUNTER = `export default async (body, props, { vnx, t }) => {
  const count = ((await vnx.storage.get('count')) ?? 0) + 1;
  await vnx.storage.set('count', count);
  body.textContent = t('run') + ' ' + count;
};`;

/**
 * The blocks are tied together by bindings: the topic of the form goes into the workflow and into
 * the heading, and the file chosen in the list into the viewer. `custom:Counter` is looked up
 * under `Counter` in the schema, whose path must also be a key in the outer `components`, where
 * the code is.
 */
const PAGE = {
  ui: { type: 'composed' },
  uiSchema: {
    version: 1,
    layout: {
      type: 'cols',
      children: [
        {
          type: 'rows',
          children: [
            block(
              'Form',
              { fields: [{ key: 'topic', label: 'Topic' }], submitLabel: 'Write' },
              { onSubmit: { action: 'runWorkflow', inputs: { topic: '{{form.values.topic}}' } } },
            ),
            block('FileList'),
            block('custom:Counter'),
          ],
        },
        {
          type: 'rows',
          children: [
            block('ChatPanel', { agent: 'agent-001' }),
            block('MediaView', { src: '{{filelist.selected}}' }),
            block('WorkflowBoard'),
            block('MarkdownView', { content: '# About {{form.values.topic}}' }),
          ],
        },
      ],
    },
    components: { Counter: 'components/counter.js' },
  },
  components: { 'components/counter.js': COUNTER },
};
/**
 * The width of 30 is what the first test measures to know that this picture was drawn.
 */
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';

/**
 * `payload` is spread last, so its keys replace those of `PAGE` as a whole. A `uiSchema` given by
 * a test isn't merged with the one above.
 */
async function makeApp(backend: TestBackend, payload: object = {}): Promise<string> {
  return (await appCalls(() => backend).read('POST ', { title: 'Reports', ...PAGE, ...payload })).id;
}

const reports = ({ page }: Workbench): Promise<any[]> => page.evaluate('window.reports');
/**
 * `naturalWidth` is 0 until the picture has loaded, so it tells more than the mere presence of the
 * element.
 */
const widthOf = (frame: Frame, selector: string) =>
  frame.locator(selector).evaluate((picture: any) => picture.naturalWidth);

test('a page of blocks works with an agent, a workflow, files and values that stay', async () => {
  await using model = await startModelServer();
  // Two kinds of requests reach the same model. Those with a marker belong to a job and are
  // finished, and the rest come from the chat and get Markdown.
  model.answerAlways(request => (markerIn(request) ? finish(request) : 'All about **tea**.'));
  await using workbench = await openWorkbench(withModel(model));
  const { backend, page, problems } = workbench;
  const job = await addJob(backend, [{ title: 'Gather' }]);
  const app = await makeApp(backend, {
    workflows: [{ jobId: job.id }],
    permissions: { agents: ['agent-001'] },
  });
  const frame = await showAppPage(page, backend.url, app);

  // Filling in the field and pressing Enter sets off three things that are awaited below: the
  // heading follows the value, the workflow runs to step 1 of 1, and its result appears.
  await frame.getByLabel('Topic').fill('Tea');
  await frame.getByLabel('Topic').press('Enter');
  await frame.getByRole('heading', { name: 'About Tea' }).waitFor();
  await frame.getByText('Completed · Step 1/1').waitFor();
  await frame.getByText('Result 1').waitFor();

  await frame.getByPlaceholder('Type a message…').fill('What is new?');
  await frame.getByPlaceholder('Type a message…').press('Enter');
  await frame.getByText('All about tea.').waitFor();
  // The two asterisks on each side have to become a `strong` element. The text alone would not
  // show that the Markdown was rendered.
  expect(await frame.locator('.vnx-bubble strong').innerText()).toBe('tea');

  const chooser = page.waitForEvent('filechooser');
  await frame.getByRole('button', { name: 'Upload' }).click();
  await (await chooser).setFiles({
    name: 'cup.svg',
    mimeType: 'image/svg+xml',
    buffer: Buffer.from(PICTURE),
  });
  // Choosing the file in the list changes `filelist.selected`, and through it the source of the
  // viewer.
  await frame.getByRole('button', { name: 'cup.svg' }).click();
  await frame.locator('img').waitFor();
  await waitUntil(async () => (await widthOf(frame, 'img')) === 30);

  await frame.getByText('Run 1').waitFor();
  // The comparison covers the whole list: the page has reported once that it is ready, and no
  // error since.
  expect(await reports(workbench)).toEqual([
    { ns: 'vnxapp', type: 'ui-status', status: { loaded: true, bridgeReady: true, errors: [] } },
  ]);
  await backend.stop();
  // A second backend starts on the same data folder. The counter goes from 0 + 1 to 1 + 1, so 'Run
  // 2' can only appear if the 1 has outlived the first process.
  await using again = await startBackend({ dataDir: backend.dataDir });
  await (await showAppPage(page, again.url, app)).getByText('Run 2').waitFor();
  // Stopping the backend breaks connections of the page that is still open. Those messages contain
  // `ERR_` and are left out, while other problems still fail the test.
  expect(problems.filter(problem => !problem.includes('ERR_'))).toEqual([]);
});

test('a page with more blocks than fit scrolls, and each is high enough to be used', async () => {
  await using workbench = await openWorkbench({ browser: { viewport: { width: 900, height: 500 } } });
  const { backend, page } = workbench;
  const fields = ['a', 'b', 'c'].map(key => ({ key, label: key }));
  // 99 paragraphs are far higher than the window of 500 pixels, so this block would push the
  // others away if it could grow freely.
  const text = block('MarkdownView', { title: 'Rules', content: 'One\n\n'.repeat(99) });
  const children = [text, block('Form', { fields }), block('ChatPanel', { agent: 'agent-001' })];
  const column = { type: 'rows', children };
  // The same column is tried as the outermost layout and inside of columns, since its height comes
  // from a different parent in each case.
  for (const layout of [column, { type: 'cols', children: [column] }]) {
    const app = await makeApp(backend, {
      uiSchema: { version: 1, layout },
      permissions: { agents: ['agent-001'] },
    });
    const frame = await showAppPage(page, backend.url, app);
    // The click scrolls the field into view first, and fails if it can't be reached or something
    // covers it.
    await frame.getByPlaceholder('Type a message…').click();
    const heights = await frame
      .locator('.vnx-comp-body')
      .evaluateAll(bodies => bodies.map((body: any) => [body.clientHeight, body.scrollHeight]));
    // The pairs are in the order of `children`, each with the visible height first and the height
    // of the content second. The text may be cut and scroll, but for the form both numbers have to
    // be equal.
    const [[rules], form, [chat]] = heights as [number[], number[], number[]];
    expect(rules).toBeGreaterThanOrEqual(100);
    expect(rules).toBeLessThan(500);
    expect(form[0]).toBe(form[1]);
    expect(chat).toBeGreaterThanOrEqual(180);
  }
});

test('a page that was built by Vite has its scripts, styles and fonts', async () => {
  await using workbench = await openWorkbench();
  const { backend, page, problems } = workbench;
  const app = await makeApp(backend);
  const source = mkdtempSync(join(tmpdir(), 'vantrel-site-'));
  // The path is relative, so the test has to be started from the folder that holds `node_modules`.
  const font = 'node_modules/@fontsource-variable/inter/files/inter-latin-wght-normal.woff2';
  // Each file stands for one way in which a page loads something: a module, a later import, a
  // style, and a font that the style refers to. `main.js` writes its line only after it has them.
  const files: Record<string, string | Buffer> = {
    'index.html':
      '<p>Loading</p><script src="/vnxapp-sdk.js"></script><script type="module" src="./main.js"></script>',
    'main.js': `import './style.css';
      const { later } = await import('./later.js');
      await document.fonts.load('20px Own');
      const count = await vnx.storage.get('count');
      document.querySelector('p').textContent = later + count + document.fonts.check('20px Own');`,
    'later.js': "export const later = 'Ready ';",
    'style.css': "@font-face { font-family: Own; src: url('./own.woff2') } p { color: rgb(1, 2, 3) }",
    'own.woff2': readFileSync(font),
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(source, name), content);
  const outDir = join(appCalls(() => backend).folderOf(app), 'ui-vendor', 'site');
  mkdirSync(outDir, { recursive: true });
  // `configFile: false` keeps the project's own settings out of this build. The relative `base` is
  // needed because the site lies deep below `/app-runtime/`, and `esnext` leaves the `await` at
  // the top of `main.js` as it is.
  await build({
    configFile: false,
    root: source,
    base: './',
    logLevel: 'error',
    build: { outDir, target: 'esnext' },
  });
  // The sources are removed before the page is opened, so it can live only on what the build has
  // written.
  rmSync(source, { recursive: true });

  const address = `/app-runtime/${app}/ui-vendor/site/index.html`;
  const frame = await showAppPage(page, backend.url, app, { page: address });
  // The line is put together from 'Ready ', a stored value that doesn't exist yet and so gives
  // `null`, and `true` for the font.
  await frame.getByText('Ready nulltrue').waitFor();
  expect(await frame.evaluate("getComputedStyle(document.querySelector('p')).color")).toBe('rgb(1, 2, 3)');
  expect(problems).toEqual([]);
});

test('a page has all of its files, and reads no others that it loads as scripts', async () => {
  await using workbench = await openWorkbench();
  const { backend, page } = workbench;
  const [shop, other] = [await makeApp(backend), await makeApp(backend)];
  const { write } = appCalls(() => backend);
  const picture = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGNgYGBgAAAABQABpfZFQAAAAABJRU5ErkJggg==',
    'base64',
  );
  const secrets = ['settings.txt', 'settings', 'settings.ini', 'settings.cfg', 'kv.json'];
  // The content is valid as a script on purpose. If one of these files were run, it would leave a
  // global `SHOP_KEY`, which is looked for at the end.
  for (const name of secrets) write(shop, name, 'SHOP_KEY="abc"');
  for (const name of ['cup.png', 'cup', 'ui-vendor/cup']) write(shop, name, picture);
  // Each of the five scripts adds 1 to the same global, so `ran` is 5 only if every one of them
  // was really executed and not just fetched.
  for (const name of ['ui-vendor/a.cjs', 'ui-vendor/a', 'ui-vendor/a.js@v=1', 'a.js', 'a.mjs'])
    write(shop, name, 'ran = (self.ran ?? 0) + 1');
  write(shop, 'ui-vendor/a.css', 'p { color: rgb(1, 2, 3) }');

  // The promise resolves in both cases, so a refusal is a result to compare and not an error that
  // ends the test. A stylesheet needs `href` and `rel`, the other tags take `src`.
  const load = `(tag, address) => new Promise(done => {
    const element = document.createElement(tag);
    element.onload = () => done('loaded');
    element.onerror = () => done('refused');
    Object.assign(element, tag === 'link' ? { rel: 'stylesheet', href: address } : { src: address });
    document.head.append(element);
  })`;
  const open = async (app: string) => {
    write(app, 'ui-vendor/index.html', '<!doctype html><p>Site</p>');
    return showAppPage(page, backend.url, app, { page: `/app-runtime/${app}/ui-vendor/index.html` });
  };
  const loaded = async (frame: Frame, tag: string, names: string[]) => {
    // The address names the shop whichever frame does the loading. So the same helper serves the
    // app's own page and the stranger's.
    const loads = names.map(name => frame.evaluate(`(${load})('${tag}', '/app-runtime/${shop}/${name}')`));
    return (await Promise.all(loads)).map((end, at) => `${names[at]} ${end}`);
  };
  const own = await open(shop);
  expect([
    ...(await loaded(own, 'img', ['cup.png', 'cup', 'ui-vendor/cup'])),
    ...(await loaded(own, 'link', ['ui-vendor/a.css'])),
    ...(await loaded(own, 'script', [
      'ui-vendor/a.cjs',
      'ui-vendor/a',
      'ui-vendor/a.js@v=1',
      'a.js',
      'a.mjs',
    ])),
  ]).toSatisfy((ends: string[]) => ends.every(end => end.endsWith(' loaded')));
  expect(await own.evaluate('ran')).toBe(5);

  const stranger = await open(other);
  expect(await loaded(stranger, 'script', secrets)).toEqual(secrets.map(name => `${name} refused`));
  // `typeof` gives 'undefined' for a name that was never declared, where reading it would throw.
  expect(await stranger.evaluate('typeof SHOP_KEY')).toBe('undefined');
});

/** What a page can take from the workbench by itself. */
const REACH = `(async () => {
  const attempt = async work => { try { return await work(); } catch (error) { return error.name; } };
  return {
    origin: self.origin,
    storage: await attempt(() => localStorage.length),
    api: await attempt(async () => (await fetch('/api/jobs')).status),
    around: await attempt(() => parent === self ? 'none' : parent.document.title),
  };
})()`;
/**
 * These are the marks of a page without an origin of its own: it is written as 'null', storage
 * throws, and a request to the workbench's interface fails before there is a status. `around` is
 * missing as it depends on where the page stands.
 */
const NOTHING = { origin: 'null', storage: 'SecurityError', api: 'TypeError' };

test('a page in a tab of its own, or in the frame of another site, reaches nothing', async () => {
  await using workbench = await openWorkbench();
  const { backend, page } = workbench;
  // The app is even allowed to use the network, and this must not open the way to `/api/jobs`.
  const app = await makeApp(backend, { permissions: { network: true } });
  appCalls(() => backend).write(app, 'ui-vendor/index.html', '<p>Site</p>');
  const addresses = [
    `${backend.url}/vnxapp-runtime/composed.html?app=${app}`,
    `${backend.url}/app-runtime/${app}/ui-vendor/index.html`,
  ];
  // The other site doesn't exist. The route answers in its place with a page that frames the
  // address given in `show`.
  await page.route('http://elsewhere.example/*', route => {
    const src = new URL(route.request().url()).searchParams.get('show');
    return route.fulfill({ contentType: 'text/html', body: `<iframe src="${src}"></iframe>` });
  });
  for (const address of addresses) {
    await page.goto(address);
    expect(await page.evaluate(REACH)).toEqual({ ...NOTHING, around: 'none' });
    // The address may contain `?` and `=` itself, so it is encoded to stay a single value.
    await page.goto(`http://elsewhere.example/?show=${encodeURIComponent(address)}`);
    const framed = await (await page.locator('iframe').elementHandle())!.contentFrame();
    // Without this the script could run in the empty document that a frame has before its page
    // arrives.
    await framed!.waitForLoadState();
    expect(await framed!.evaluate(REACH)).toEqual({ ...NOTHING, around: 'SecurityError' });
  }
});

test('a page that was loaded anew gets no answer meant for the one before', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench(withModel(model));
  const { backend, page } = workbench;
  const app = await makeApp(backend, { permissions: { agents: ['agent-001'] } });
  appCalls(() => backend).write(app, 'ui-vendor/index.html', '<script src="/vnxapp-sdk.js"></script>');
  const address = `/app-runtime/${app}/ui-vendor/index.html`;
  const frame = await showAppPage(page, backend.url, app, { page: address });
  await frame.evaluate('vnx.ready()');

  const answered = Promise.withResolvers<void>();
  // The answer stops after 'Old ' until the promise resolves, which leaves it half finished while
  // the page is replaced.
  model.answer([{ text: 'Old ' }, { until: answered.promise }, { text: 'answer' }]);
  // This resolves with the first piece and not with the whole answer, because the rest is held
  // back and would never come.
  const chunk = "new Promise(resolve => void vnx.chat('agent-001', 'Hi', { onChunk: resolve }))";
  expect(await frame.evaluate(chunk)).toBe('Old ');
  // Only the frame goes to the address again. The page around it stays, and with it whatever still
  // waits for the first answer.
  await frame.goto(`${backend.url}${address}`);
  // The ids of calls begin anew, too.
  await frame.evaluate("void (window.answer = vnx.chat('agent-001', 'Again'))");
  model.answer('New answer');
  // The old answer ends while the new call is open. If the two were mixed up by their ids,
  // 'answer' would turn up in a result that has to be exactly 'New answer'.
  answered.resolve();
  expect(await frame.evaluate('window.answer')).toBe('New answer');
});

test('components are put into the canvas of the editor, and moved in it', async () => {
  await using workbench = await openWorkbench();
  const { backend, page } = workbench;
  const layout = {
    type: 'rows',
    children: [
      block('Form', { title: 'First' }),
      block('MarkdownView', { title: 'Second', content: 'Text' }),
    ],
  };
  const app = await makeApp(backend);
  // Sends the layout as a draft to the editor and opens the page again, so the saved app isn't
  // what is shown.
  const show = (children: object[]) =>
    showAppPage(page, backend.url, app, {
      init: { editor: true, draft: true, schema: { version: 1, layout: { ...layout, children } } },
    });
  const frame = await show(layout.children);
  // Reports arrive after the action that causes them, so this waits until there is one of the type
  // and then returns the latest.
  const next = async (type: string) => {
    const find = async () => (await reports(workbench)).findLast(report => report.type === type);
    await waitUntil(find);
    return find();
  };
  expect((await next('layout')).blocks).toHaveLength(2);
  await frame.getByText('Second').click();
  expect(await next('select')).toMatchObject({ id: 'markdownview' });

  const cards = frame.locator('.vnx-comp');
  // The second card is dropped 5 pixels below the upper edge of the first, which means in front of
  // it: from index 1 to index 0.
  await cards
    .nth(1)
    .locator('.vnx-editor-handle')
    .dragTo(cards.nth(0), { targetPosition: { x: 200, y: 5 } });
  expect(await next('move')).toMatchObject({ sourceIndex: 1, targetIndex: 0 });

  const empty = await show([]);
  await empty.getByText('Drag components here to start composing').waitFor();
  // `drop` is a constant defined further down. That works because the test's body runs only after
  // the whole module has been evaluated.
  await drop(page, empty, 'ChatPanel');
  expect(await next('add')).toMatchObject({ componentType: 'ChatPanel', index: 0 });
});

/** As from the palette, which is in the page around the frame. */
const drop = (_page: Page, frame: Frame, type: string) =>
  frame.evaluate(`(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/vnxapp-component', '${type}');
    const options = { dataTransfer, bubbles: true, cancelable: true, clientY: 100 };
    document.getElementById('root').dispatchEvent(new DragEvent('drop', options));
  })()`);
