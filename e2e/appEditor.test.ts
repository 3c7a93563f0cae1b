/*
 * Tests the editor for mini apps in a browser, with a real backend behind it. openEditor starts
 * both and adds two ways to act: press uses the page as the user does, read calls the interface
 * for apps as somebody else would. Most tests set the two against each other, changing or deleting
 * an app behind the back of an open draft, or cutting off the network or the backend. They then
 * check both what the editor shows and what is stored, since either could be right without the
 * other.
 */
import { expect, test } from 'vitest';
import { shownApp } from '../testing/appPages.ts';
import { appCalls, withApps } from '../testing/apps.ts';
import { startBackend } from '../testing/backend.ts';
import { openScreen, openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { addJob, finish } from '../testing/jobs.ts';
import { startModelServer } from '../testing/modelServer.ts';

async function openEditor(options = withApps({})) {
  const workbench = await openWorkbench(options);
  const { backend, page } = workbench;
  const main = page.getByRole('main');
  // Buttons are worked by the Enter key, not the mouse, so every step through this helper also
  // proves that the button can be used by keyboard.
  const press = (name: string | RegExp) => main.getByRole('button', { name, exact: true }).press('Enter');
  await openScreen(page, 'Mini Apps');
  return { ...workbench, ...appCalls(() => backend), main, press };
}
type Editor = Awaited<ReturnType<typeof openEditor>>;

/**
 * Shared by several tests, so it must not be changed in place; a test that needs another text
 * clones the schema first.
 */
const PAGE = {
  ui: { type: 'composed' },
  uiSchema: {
    version: 1,
    layout: { type: 'rows', children: [{ type: 'MarkdownView', id: 'text', props: { content: '# Old' } }] },
  },
};

/** Opens an app with a page in the editor; answers its id. */
async function edit({ read, main, press, page }: Editor): Promise<string> {
  const { id } = await read('POST ', { title: 'Desk', ...PAGE });
  await main.getByRole('button', { name: 'Desk' }).press('Enter');
  await press('Compose');
  // The page of the app sits in a frame within a frame. Clicking its text selects that block,
  // which brings up the Content field the tests then fill.
  await page.frameLocator('iframe').last().frameLocator('iframe').getByText('Old').click();
  return id;
}

test('an app is composed by the keyboard alone, saved, and used', async () => {
  await using model = await startModelServer();
  model.answerAlways(request => finish(request));
  await using editor = await openEditor(withApps(withModel(model)));
  const { backend, page, main, press, read, problems } = editor;
  await addJob(backend, [{ title: 'Gather' }], { title: 'Quote' });
  await addJob(backend, [{ title: 'Gather' }], { title: 'Other' });

  await press('New Mini App');
  await main.getByLabel('App name').fill('Export');
  await main.getByLabel('App name').press('Enter');
  await press('Save');
  // An app without any block can't be saved; the message takes the place of a stored app.
  await page.getByText('"rows" layout is empty').waitFor();
  // The order matters: "Other" is ticked first and so becomes the default workflow.
  for (const job of ['Other', 'Quote']) await main.getByLabel(job).press('Space');
  await press('Form');
  await main.getByLabel('Title').fill('Conditions');
  // The empty value stands for the first workflow, which is "Other" at this point.
  expect(await main.getByLabel('Workflow to run on submit').inputValue()).toBe('');
  await main.getByLabel('Workflow to run on submit').selectOption('Quote');
  await press('Workflow board');
  await main.getByLabel('Workflow', { exact: true }).selectOption('Quote');
  // The form and the board stay with their workflow, which is the first one now.
  await main.getByLabel('Other').press('Space');
  // The board was added after the form and is still selected, so this puts it on top, as the
  // stored order below confirms.
  await press('Move up');
  await press('Save');
  await page.getByText('Saved', { exact: true }).waitFor();
  await press('Close');

  const { apps } = await read('GET ');
  const { uiSchema, workflows } = await read(`GET /${apps[0].id}/container`);
  expect(workflows).toMatchObject([{ alias: 'default', title: 'Quote' }]);
  // Both blocks were set to "Quote" while it was second. With "Other" gone it is the first, so the
  // reference is rewritten to the empty value and still means the same workflow.
  expect(uiSchema.layout.children).toMatchObject([
    { type: 'WorkflowBoard', props: { workflow: '' } },
    { type: 'Form', on: { onSubmit: { target: '' } } },
  ]);
  const frame = shownApp(page);
  await frame.getByRole('textbox').fill('tea');
  await frame.getByRole('button', { name: 'Submit' }).click();
  await frame.getByText('Result 1').waitFor();
  expect(problems).toEqual([]);
});

test('nobody’s work is lost when somebody else changes the app', async () => {
  await using editor = await openEditor();
  const { backend, page, main, press, read } = editor;
  // Not a constant: after "Save as copy" the editor goes on with another app, and the helpers
  // below read the id when they are called.
  let id = await edit(editor);
  const frame = page.frameLocator('iframe').last().frameLocator('iframe');
  const content = main.getByLabel(/^Content/);
  // Writes straight to the backend, past the editor, as another user or an agent would. The clone
  // keeps the shared PAGE as it is for the next test.
  const saveElsewhere = async (text: string) => {
    const uiSchema = structuredClone(PAGE.uiSchema);
    uiSchema.layout.children[0]!.props.content = text;
    await read(`PUT /${id}/container`, { title: 'Desk', ...PAGE, uiSchema });
  };
  const storedText = async (app: string) =>
    (await read(`GET /${app}/container`)).uiSchema.layout.children[0].props.content;

  // Without changes of its own, the editor follows, also while the user talks to the agent who makes them.
  await openScreen(page, 'Chat');
  await saveElsewhere('# Newer');
  await openScreen(page, 'Mini Apps');
  await frame.getByText('Newer').waitFor();
  // The frame and the field are updated separately, so the new text in one doesn't mean that the
  // other has it yet.
  await expect.poll(() => content.inputValue()).toBe('# Newer');
  await content.fill('# Mine');
  await frame.getByText('Mine').waitFor();
  await saveElsewhere('# Theirs');
  await main.getByText('This app was updated elsewhere').waitFor();
  await press('Save');
  const question = page.getByRole('dialog', { name: 'A newer app version is available' });
  await question.getByRole('button', { name: 'Continue editing' }).click();
  expect(await content.inputValue()).toBe('# Mine');
  // Neither the refused save nor "Continue editing" may write: the draft stays in the editor, and
  // the other version in the store.
  expect(await storedText(id)).toBe('# Theirs');
  await press('Resolve conflict');
  await question.getByRole('button', { name: 'Overwrite latest with draft' }).click();
  await expect.poll(() => storedText(id)).toBe('# Mine');
  await page.getByText('Saved', { exact: true }).waitFor();

  await content.fill('# Beside');
  const switchApps = (lightApp: boolean) =>
    backend.json('/api/config', { method: 'PATCH', body: { features: { lightApp } } });
  // Switching the feature off takes the editor away while it holds an unsaved text. That text must
  // be back when the feature returns.
  await switchApps(false);
  await content.waitFor({ state: 'hidden' });
  await switchApps(true);
  await openScreen(page, 'Mini Apps');
  expect(await content.inputValue()).toBe('# Beside');
  await saveElsewhere('# Theirs');
  await main.getByText('This app was updated elsewhere').waitFor();
  await press('Resolve conflict');
  await question.getByRole('button', { name: 'Save as copy' }).click();
  const copies = async () => (await read('GET ')).apps.filter((app: any) => app.id !== id);
  // An array must match in length too, so this also shows that exactly one copy was made.
  await expect.poll(copies).toMatchObject([{ title: 'Desk (copy)' }]);
  await main.getByText('This app was updated elsewhere').waitFor({ state: 'detached' });
  await read(`DELETE /${id}`);
  // copies() still filters by the old id when it runs, and the assignment follows after. From here
  // on, the id is that of the copy, which the editor now has open.
  id = (await copies())[0].id;

  await content.fill('# Later');
  await read(`DELETE /${id}`);
  await main.getByText('This app was deleted elsewhere').waitFor();
  await press('Close');
  await page.getByRole('button', { name: 'Save & Close', exact: true }).click();
  // The app is gone, so there is nothing to save over, and the draft can be kept only as a new
  // app.
  await page.getByRole('button', { name: 'Save as new app' }).click();
  await main.getByRole('button', { name: 'Back to Mini Apps' }).waitFor();
  const { apps } = await read('GET ');
  expect(apps).toMatchObject([{ title: 'Desk (copy)' }]);
  await press('Back to Mini Apps');
  await openScreen(page, 'Chat');
  // Created while the chat is in front, so the list has to pick up the new app by the time the
  // user comes back.
  await read('POST ', { title: 'Made by an agent', ...PAGE });
  await openScreen(page, 'Mini Apps');
  await main.getByRole('button', { name: 'Made by an agent' }).waitFor();
  expect(await storedText(apps[0].id)).toBe('# Later');
});

test('a new app whose first save got no answer is made once', async () => {
  await using editor = await openEditor();
  const { page, main, press, read } = editor;
  await press('New Mini App');
  await main.getByLabel('App name').fill('Once');
  await main.getByLabel('App name').press('Enter');
  await press('Markdown view');
  await page.route(
    '**/api/apps',
    async route => {
      // The request does reach the backend, which makes the app, but the abort hides the answer
      // from the editor. As the route applies once, the second save goes through untouched.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await press('Save');
  await page.getByText(/^Save failed: /).waitFor();
  // The change between the saves matters: the second one must find the app made by the first and
  // still store the newer text, not just report the old result.
  await main.getByLabel(/^Content/).fill('# Later');
  await press('Save');
  await page.getByText('Saved', { exact: true }).waitFor();
  const { apps } = await read('GET ');
  expect(apps).toMatchObject([{ title: 'Once' }]);
  const { uiSchema } = await read(`GET /${apps[0].id}/container`);
  expect(uiSchema.layout.children).toMatchObject([{ props: { content: '# Later' } }]);
});

test('a draft outlives the backend, and the text of a page locks the canvas until it is applied', async () => {
  const options = withApps({});
  await using editor = await openEditor(options);
  const { backend, page, main, press, read } = editor;
  const id = await edit(editor);
  await main.getByLabel(/^Content/).fill('# Mine');
  // SIGKILL gives the backend no chance to finish anything, so the draft can survive only on the
  // side of the page.
  await backend.stop('SIGKILL');
  await press('Save');
  await page.getByText(/^Save failed: /).waitFor();
  // The page keeps calling the address it was loaded from, so the new backend has to take over the
  // same port.
  const env = { PORT: new URL(backend.url).port };
  // It starts on the folder of the killed one, without preparing it again, so the app is still
  // there under its id.
  await using _again = await startBackend({ ...options, prepare: undefined, dataDir: backend.dataDir, env });
  await press('Save');
  await page.getByText('Saved', { exact: true }).waitFor();

  await main.getByText('Advanced JSON').click();
  const json = main.getByRole('textbox', { name: 'Advanced JSON' });
  // This parses as JSON but describes no page, so the refusal has to come from checking the
  // content, too.
  await json.fill('null');
  await main.getByText(/JSON text has changes/).waitFor();
  await press('Save');
  await page.getByText(/^Invalid JSON/).waitFor();
  // A "cols" layout around the "rows" layout of PAGE: valid as a page, but nested, which the
  // canvas can't edit. It can still be saved.
  const nested = { version: 1, layout: { type: 'cols', children: [PAGE.uiSchema.layout] } };
  await json.fill(JSON.stringify(nested));
  await press('Apply JSON');
  await main.getByText(/contains nested layouts/).waitFor();
  await press('Save');
  await expect.poll(async () => (await read(`GET /${id}/container`)).uiSchema.layout.type).toBe('cols');
});

test('an editor that can’t be fetched opens once the backend is back', async () => {
  await using editor = await openEditor();
  const { page, main, press } = editor;
  await page.route('**/ContainerEditor-*.js', route => route.abort());
  await press('New Mini App');
  await main.getByText('Network connection failed').waitFor();
  // Nothing is clicked after this, so the editor has to try the download again by itself.
  await page.unroute('**/ContainerEditor-*.js');
  await main.getByLabel('App name').waitFor();
});

test('an app that is still loading has no changes, and its editor closes when the app is deleted', async () => {
  await using editor = await openEditor();
  const { page, main, press, read } = editor;
  const { id } = await read('POST ', { title: 'Desk', ...PAGE });
  // The handler neither answers nor passes the request on, so the editor stays in the state of
  // loading for the rest of the test.
  await page.route('**/container', () => {});
  await main.getByRole('button', { name: 'Desk' }).press('Enter');
  await press('Compose');
  await main.getByRole('heading', { name: 'Container Composer' }).waitFor();
  expect(await main.getByText('Unsaved changes').count()).toBe(0);
  // This goes past the held route, as its path doesn't end in /container. The editor has to close
  // although its app never arrived.
  await read(`DELETE /${id}`);
  await main.getByRole('button', { name: 'New Mini App' }).first().waitFor();
});

test('the checks of an app stay in sight while its programs are off', async () => {
  await using editor = await openEditor(withApps({ env: { VANTREL_APP_PLATFORM: 'darwin-arm64' } }));
  const { page, main, press, read } = editor;
  const packages = { 'darwin-arm64': { entry: 'server.js' } };
  const check = { id: 'sum', kind: 'http', component: 'web', path: '/', expect: { includes: '42' } };
  const { id } = await read('POST ', {
    title: 'Desk',
    permissions: { network: true },
    ui: { type: 'web', source: 'remote', entry: 'https://shop.example', renderer: 'webview' },
    runtime: { primary: 'web', processes: [{ id: 'web', kind: 'service', profile: 'node', packages }] },
    runtimeFiles: { 'runtime/server.js': 'run();' },
    verification: { checks: [check] },
  });
  await main.getByRole('button', { name: 'Desk' }).press('Enter');
  await press('Compose');
  // Space unticks the box and switches the programs off, which is why runtime is stored as null
  // below.
  await main.getByLabel('This app also needs local processes').press('Space');
  await main.getByText('Real business verification checks').click();
  // The old check asks the component "web", one of the programs that are now off. It must still be
  // visible to be removed and replaced by one for the page.
  await press('Remove check');
  await press('+ ui');
  await main.getByLabel('selector').fill('h1');
  await press('Save');
  await page.getByText('Saved', { exact: true }).waitFor();
  const { runtime, verificationDeclaration } = await read(`GET /${id}/container`);
  expect([runtime, verificationDeclaration.checks]).toMatchObject([null, [{ kind: 'ui', selector: 'h1' }]]);
});
