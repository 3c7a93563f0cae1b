/*
 * Works through the settings in a browser: models, web search sources, MCP servers and mail. What
 * was saved is read back over HTTP or straight from the JSON files in the data folder, which also
 * show the stored keys. Servers started by the tests play the model vendor, the model catalogue
 * and the company. Where timing or failure matters, page.route holds, aborts or counts the page's
 * requests, while calls through `backend` bypass those routes and so can act as another window.
 * Saves finish after the page has reacted, which is why many checks poll.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../testing/backend.ts';
import { openWorkbench } from '../testing/browser.ts';
import { MEMBER, startCompanyServer } from '../testing/companyServer.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { offerChannel } from '../testing/officialChannel.ts';

/** By keyboard, so that this road is tried too. */
const press = (button: Locator) => button.press('Enter');
const save = (page: Page) => press(page.getByRole('button', { name: 'Save' }));
/**
 * Searches in the open dialog only, and exactly, so that "Name" doesn't also match "Display Name"
 * or "Model Name".
 */
const field = (page: Page, label: string) => page.getByRole('dialog').getByLabel(label, { exact: true });
/**
 * Matches part of the text: "News" still finds the row after it has been renamed to "News 2".
 */
const row = (page: Page, name: string) => page.locator('.entry', { hasText: name });

/**
 * Reads the file anew on each call, so it can be used as a condition to poll.
 */
const readModels = ({ dataDir }: TestBackend) =>
  JSON.parse(readFileSync(join(dataDir, 'config', 'models.json'), 'utf8'));

/** Whether the user is asked before the page goes. */
const wouldAsk = (page: Page) =>
  page.evaluate("!dispatchEvent(new Event('beforeunload', { cancelable: true }))");

async function openTab(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'System', exact: true }).click();
  await page.getByRole('button', { name, exact: true }).click();
}

/** Enters a model by hand; what isn't given stays as the form has it. */
async function addModel(page: Page, fields: Record<string, string>): Promise<void> {
  await press(page.getByRole('button', { name: '+ Add Model' }));
  await field(page, 'Vendor').selectOption('Custom');
  await press(page.getByRole('button', { name: 'Next: configure' }));
  // One field after the other, since each fill needs the page to itself. The keys are the exact
  // labels of the form.
  for (const [label, value] of Object.entries(fields)) await field(page, label).fill(value);
  await save(page);
}

test('a new user follows the guide to a first model that answers', async () => {
  await using model = await startModelServer();
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  // The default covers a configuration that has no list of models yet.
  const { llms: none = [] } = await backend.json('/api/crewai/config');
  expect(none).toEqual([]);

  await press(page.getByRole('button', { name: 'Bind an LLM' }));
  // The answer depends on the key, so the same server first refuses the model and accepts it once
  // the key is corrected.
  model.answerAlways(({ headers }) =>
    headers.authorization === 'Bearer right'
      ? 'OK'
      : { status: 401, body: { error: { message: 'Incorrect API key provided' } } },
  );
  await addModel(page, {
    'Display Name': 'Daily work',
    'Model Name': 'north-chat',
    'Base URL': model.baseUrl,
    'API Key': 'wrong',
  });
  // A failed test doesn't undo the save: the model is listed all the same, with the vendor's
  // reason and a warning.
  await page.getByText('Connection test failed: ').waitFor();
  await row(page, 'Daily work').getByText('Incorrect API key provided').waitFor();
  await row(page, 'Daily work').getByText('Connection test failed, use with caution').waitFor();

  await press(row(page, 'Daily work').getByTitle('Edit'));
  await field(page, 'API Key').fill('right');
  await save(page);
  await page.getByText('Connection test passed. The model is ready to use.').waitFor();
  // count() doesn't wait, so the running test has to be over before the absence of the warning
  // means anything.
  await expect.poll(() => page.getByText('please wait').count()).toBe(0);
  expect(await page.getByText('use with caution').count()).toBe(0);

  // The name contains a slash and must reach the server whole, without its first part being taken
  // for a vendor and cut off. No key is given, so this test fails with 401.
  const full = 'anthropic/north-mini';
  await addModel(page, { 'Display Name': 'Second', 'Model Name': full, 'Base URL': model.baseUrl });
  await row(page, 'Second').getByText('Connection test failed').waitFor();
  await row(page, 'Second').getByText(`${full} · OpenAI-compatible`).waitFor();
  expect(model.requests.at(-1)!.body.model).toBe(full);
  await row(page, 'Second').getByRole('radio').check();
  await row(page, 'Second').getByText('In use').waitFor();
  // The first entry is "Daily work"; its id is needed to give that model to an agent.
  const [first] = (await backend.json('/api/crewai/config')).llms;
  const [{ id, name }] = (await backend.json('/api/crewai/agents')).agents;
  // The page has to reload its agents before Delete is pressed, or the question couldn't name the
  // one that uses the model. The wait is set up before the change that sets it off.
  const listed = page.waitForResponse('**/api/crewai/agents');
  await backend.json(`/api/crewai/agents/${id}`, { method: 'PATCH', body: { llmId: first.id } });
  await listed;
  await press(row(page, 'Daily work').getByTitle('Delete'));
  await page.getByText(`These agents were given it: ${name}`).waitFor();
  await page.getByText('"Second" takes its place').waitFor();
  // The rows have buttons named Delete as well; the one in the question comes last.
  await press(page.getByRole('button', { name: 'Delete', exact: true }).last());
  await waitUntil(async () => (await backend.json('/api/crewai/config')).llms.length === 1);
  const { llms, activeLlmId } = await backend.json('/api/crewai/config');
  // The remaining model has become the active one, and its failed test is still on record.
  expect(llms).toMatchObject([{ name: 'Second', id: activeLlmId, lastTestFailed: true }]);
});

test('a form marks what breaks its limits until it is right, and saves nothing before', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await press(page.getByRole('button', { name: 'Bind an LLM' }));
  // Nothing is expected to listen at this address, so the connection test fails without leaving
  // the machine.
  await addModel(page, { 'Model Name': 'north-chat', 'Base URL': 'http://127.0.0.1:9' });
  await page.getByText('Connection test failed: ').waitFor();
  await press(page.getByTitle('Edit'));
  const advanced = page.getByRole('button', { name: 'Advanced' });
  await press(advanced);
  const [temperature, context] = ['Temperature', 'Context Window'].map(label => field(page, label));
  await context!.fill('128');
  await temperature!.fill('7');
  // Folds the section up again while both values are out of range, 128 being below 1024 and 7
  // above 2. Save then has to deal with errors in fields that are out of sight.
  await press(advanced);

  await save(page);
  await page.getByText('Temperature must be between 0 and 2').waitFor();
  const isWrong = (input: Locator) => input.getAttribute('aria-invalid').then(Boolean);
  // One message is shown at a time, but both fields are marked.
  expect(await Promise.all([temperature, context].map(input => isWrong(input!)))).toEqual([true, true]);
  // No field is clicked: the keys reach Temperature only if the refused save has opened the
  // section and put the focus there.
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('0.5');
  // The mark goes as soon as the value is right, without another save, and the other field keeps
  // its own.
  expect(await Promise.all([temperature, context].map(input => isWrong(input!)))).toEqual([false, true]);
  await page.keyboard.press('Enter');
  await page.getByText('Context Window must be at least 1024').waitFor();
  // Temperature is right by now, but Context Window still blocks the form, so the file must not
  // have the 7 that was entered.
  expect(readModels(backend).llms).toMatchObject([{ temperature: expect.not.closeTo(7) }]);
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('8192');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await waitUntil(() => readModels(backend).llms[0].contextLength === 8192);
});

test('a message that finds no model says so, also later, and leads to where one is added', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  await page.getByPlaceholder('Type a message').fill('Hello');
  await page.keyboard.press('Enter');
  const chat = page.getByRole('main').locator('article');
  const failure = 'Agent execution error: No model is set up yet. Please add one in the settings.';
  await chat.getByText(failure).waitFor();
  // The failure has to be part of the stored conversation, not just of the page that saw it
  // happen.
  await page.reload();
  await chat.getByText(failure).waitFor();
  await press(chat.getByRole('button', { name: 'Bind an LLM' }));
  await page.getByRole('button', { name: '+ Add Model' }).waitFor();
});

test('a model of the catalogue is set up with the keyboard alone', async () => {
  await using catalogue = await startModelServer();
  // Only two of the 52 entries belong to the vendor chosen below, so the list of models has to be
  // narrowed to that vendor for the arrow keys to land on the right one.
  const others = Array.from({ length: 50 }, (_, at) => [`other/model-${at}`, { litellm_provider: 'other' }]);
  catalogue.answerAlways({
    status: 200,
    body: {
      ...Object.fromEntries(others),
      'deepseek/first': { litellm_provider: 'deepseek' },
      'deepseek/second': { litellm_provider: 'deepseek', supports_reasoning: true, max_output_tokens: 8000 },
    },
  });
  await using workbench = await openWorkbench({ env: { VANTREL_MODEL_REGISTRY_URL: catalogue.baseUrl } });
  const { page, backend } = workbench;
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name);
  };
  // Answered in the browser itself, so the made-up key never goes to a vendor.
  await page.route('**/api/crewai/test-llm', route => route.fulfill({ json: { success: true } }));
  await openTab(page, 'LLM');
  await press(page.getByRole('button', { name: '+ Add Model' }));

  // The arrow keys count options, so the vendors of the catalogue must be there first. Options in
  // a closed list aren't visible, hence "attached".
  await field(page, 'Vendor').locator('option', { hasText: 'other' }).waitFor({ state: 'attached' });
  await keys('ArrowDown', 'ArrowDown', 'ArrowDown', 'Tab');
  // The first arrow only opens the list: a choice there leads on at once.
  await keys('ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter');
  // The typing that follows names no field; it relies on this one having the focus.
  await field(page, 'API Key').waitFor();
  await page.keyboard.type('secret');
  await keys('Enter');
  await page.getByText('Connection test passed').waitFor();
  // The choice fills in the rest: "deepseek/second" gives the name "second", max_output_tokens
  // gives 8000, and supports_reasoning turns thinking on.
  expect(readModels(backend).llms).toMatchObject([
    { name: 'second', provider: 'deepseek', apiKey: 'secret', maxTokens: 8000, thinkingEnabled: true },
  ]);
});

test('no save replaces what the screen has not seen', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const stored = { id: 'llm-1', name: 'Mine', provider: 'openai', model: 'm', apiKey: 'secret' };
  await backend.request('/api/crewai/config', { body: { llms: [stored], activeLlmId: stored.id } });

  let posts = 0;
  let isReadable = false;
  // Fails every reading and saving of the page until the flag is set, and counts the attempts to
  // save, including aborted ones.
  await page.route('**/api/crewai/config', route => {
    if (route.request().method() === 'POST') posts++;
    return isReadable ? route.fallback() : route.abort();
  });
  await openTab(page, 'LLM');
  await page.getByText('Some data failed to load: Built-in engine configuration.').waitFor();
  await addModel(page, { 'Display Name': 'New', 'Model Name': 'n' });
  await page.getByText('The configuration could not be read. Nothing was saved').waitFor();
  // A save now would send a list with just "New" in it and so wipe out "Mine", which the page has
  // never seen.
  expect(posts).toBe(0);

  isReadable = true;
  // The dialog is still open with its entries. This time the stored list can be read, so the new
  // model is added to it.
  await save(page);
  await row(page, 'Mine').waitFor();
  await row(page, 'New').waitFor();
  await waitUntil(() => readModels(backend).llms.length === 2);
  const models = readModels(backend);
  expect(models.llms).toMatchObject([stored, { name: 'New' }]);

  // Another window adds a model meanwhile.
  const other = { id: 'llm-2', name: 'Theirs', model: 'o', apiKey: 'other secret' };
  // Leaves out activeLlmId, so "Mine" stays active until the page chooses another model.
  await backend.request('/api/crewai/config', { body: { llms: [...models.llms, other] } });
  await row(page, 'New').getByRole('radio').check();
  await row(page, 'Theirs').waitFor();
  await waitUntil(() => readModels(backend).activeLlmId !== stored.id);
  // Choosing a model must not write back the page's older list, or "Theirs" would be gone.
  expect(readModels(backend).llms).toMatchObject([stored, { name: 'New' }, other]);
});

test('a change that could not be saved stays in view until it is', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await openTab(page, 'Web Search');
  await page.getByLabel('Enable Web Search').waitFor();
  await page.route('**/api/crewai/config', route => route.abort());
  await page.getByLabel('Enable Web Search').check();
  await page.getByText('Your last change could not be saved yet.').waitFor();
  // wouldAsk() sends a cancelable beforeunload event. dispatchEvent returns false if a listener
  // prevented it, so true here means that the page would hold the user back.
  expect(await wouldAsk(page)).toBe(true);

  await page.unroute('**/api/crewai/config');
  await page.getByRole('button', { name: 'Try again' }).click();
  // The notice may go only when the change has really been stored, which the next line confirms.
  await page.getByText('Your last change').waitFor({ state: 'detached' });
  expect((await backend.json('/api/crewai/config')).webSearch.enabled).toBe(true);
});

test('search sources are kept in the order and with the keys that the user gave them', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const stored = () =>
    JSON.parse(readFileSync(join(backend.dataDir, 'config', 'runtime.json'), 'utf8')).webSearch;
  await openTab(page, 'Web Search');
  // An emptied number isn't saved as empty or as 0: once Tab leaves the field, 5 is stored.
  await page.getByLabel('Max Results').fill('');
  await page.keyboard.press('Tab');
  await waitUntil(async () => (await backend.json('/api/crewai/config')).webSearch?.maxResults === 5);

  // The providers may come when the dialog is already open.
  const providers = Promise.withResolvers<void>();
  // Holds back the providers until the URL has been typed, so their late arrival must neither
  // clear the form nor change its choice.
  await page.route('**/search/templates', async route => {
    await providers.promise;
    await route.fallback();
  });
  await page.reload();
  await openTab(page, 'Web Search');
  await press(page.getByRole('button', { name: '+ Add Source' }));
  await field(page, 'URL').fill('http://search.test/?q={query}');
  providers.resolve();
  // Options aren't visible while the list is closed, so the selected one is found by its state and
  // only has to be attached.
  const chosen = field(page, 'Search Provider').getByRole('option', { name: 'Custom', selected: true });
  await chosen.waitFor({ state: 'attached' });
  await save(page);
  await press(page.getByRole('button', { name: '+ Add Source' }));
  await field(page, 'Search Provider').selectOption('Tavily');
  await field(page, 'Name').fill('News');
  await field(page, 'API Key').fill('secret');
  await save(page);

  await row(page, 'News').getByTitle('Move up').press('Enter');
  // News is at the top now and can't go further up. The focus moves to the opposite button of the
  // row instead of being lost.
  expect(await page.locator(':focus').getAttribute('aria-label')).toBe('Move down');
  await row(page, 'News').getByRole('checkbox').uncheck();
  // Waits for both changes at once: the first entry is switched off only if News has been moved
  // there and unchecked.
  await waitUntil(() => stored().sources[0]?.enabled === false);
  expect(stored()).toMatchObject({
    enabled: true,
    fallbackEnabled: true,
    maxResults: 5,
    sources: [
      { name: 'News', provider: 'tavily', apiKey: 'secret', enabled: false },
      { name: '', provider: 'custom', url: 'http://search.test/?q={query}' },
    ],
  });

  // The key never comes to the page, and a change of something else doesn't lose it.
  await page.reload();
  await openTab(page, 'Web Search');
  await row(page, 'News').getByText('API Key set').waitFor();
  await row(page, 'News').getByRole('checkbox').check();
  await waitUntil(() => stored().sources[0].enabled);
  expect(stored().sources[0].apiKey).toBe('secret');

  // Other windows change other things meanwhile.
  await page.getByLabel('Max Results').fill('7');
  // Sends just the given part of the web search settings; what it leaves out, such as the sources,
  // has to stay as it is.
  const change = (webSearch: object) => backend.request('/api/crewai/config', { body: { webSearch } });
  await change({ fallbackEnabled: false });
  await waitUntil(async () => !(await page.getByLabel('Enable Fallback').isChecked()));
  // The 7 was entered but the field hasn't been left yet. News about another setting must not put
  // the stored 5 back.
  expect(await page.getByLabel('Max Results').inputValue()).toBe('7');
  // Waits for the dialog to go, so the next edit can't find the old one still closing. The
  // parameter hides the outer `change`.
  const edit = async (change: () => Promise<void>) => {
    await press(row(page, 'News').getByTitle('Edit'));
    await change();
    await save(page);
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  };
  // Leaves the key field alone, which keeps the stored key. The two edits further down show the
  // other cases: a text replaces the key, and the checkbox removes it.
  await edit(() => field(page, 'Name').fill('News 2'));
  await waitUntil(() => stored().sources[0].name === 'News 2');
  expect(stored()).toMatchObject({
    maxResults: 7,
    fallbackEnabled: false,
    sources: [{ apiKey: 'secret' }, {}],
  });
  await edit(() => field(page, 'API Key').fill('new'));
  await waitUntil(() => stored().sources[0].apiKey === 'new');
  await edit(() => page.getByLabel('Remove the stored key').check());
  await waitUntil(() => !stored().sources[0].apiKey);
  // A source with an empty name is listed as "Unnamed".
  await press(row(page, 'Unnamed').getByTitle('Delete'));
  await waitUntil(() => stored().sources.length === 1);
});

test('MCP servers are added, changed, switched off and deleted, also by others', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  const servers = async () => (await backend.json('/api/crewai/mcp/servers')).servers;
  await openTab(page, 'MCP Config');
  await press(page.getByRole('button', { name: '+ Add MCP Server' }));
  await field(page, 'Transport').selectOption('stdio');
  await field(page, 'Name').fill('files');
  await save(page);
  await page.getByText('Stdio transport requires a command').waitFor();
  await field(page, 'Command').fill('node');
  const args = field(page, 'Arguments (one per line)');
  // Each line is handed over as one argument, so "--caps a,b" would arrive as a single word with a
  // space in it. The form refuses it; "--caps=a,b" really is one argument.
  await args.fill('server.js\n--caps a,b');
  await save(page);
  await page.getByText('two arguments; put each on its own line: --caps a,b').waitFor();
  expect(await args.getAttribute('aria-invalid')).toBe('true');
  await args.fill('server.js\n--caps=a,b');
  await save(page);
  await row(page, 'files').getByText('node server.js --caps=a,b (stdio)').waitFor();
  // The server is saved although it can't start: there is no server.js to run. The s flag lets the
  // dot match line breaks, as Node's error has several lines.
  await row(page, 'files')
    .getByText(/Can't be used \(next try from .*\): .*Cannot find module/s)
    .waitFor();

  await press(row(page, 'files').getByTitle('Edit'));
  await field(page, 'Environment Variables (one key=value per line, optional)').fill('ROOT=/tmp');
  await save(page);
  await page.getByText('MCP Server updated').waitFor();
  await row(page, 'files').getByRole('checkbox').uncheck();
  await waitUntil(async () => !(await servers())[0].enabled);
  expect(await servers()).toMatchObject([
    { name: 'files', args: ['server.js', '--caps=a,b'], env: { ROOT: '/tmp' } },
  ]);

  await backend.request('/api/crewai/mcp/servers', { body: { name: 'from an agent', url: 'http://a.test' } });
  await row(page, 'from an agent').waitFor();

  // The pattern needs something after "servers/", so it fails changes to a single server and
  // leaves the loading of the list alone.
  await page.route('**/api/crewai/mcp/servers/*', route => route.abort());
  // click() and not check(), because check() fails if the box doesn't end up checked, and here it
  // must fall back to unchecked.
  await row(page, 'files').getByRole('checkbox').click();
  await page.getByText('Failed to update status: ').waitFor();
  expect(await row(page, 'files').getByRole('checkbox').isChecked()).toBe(false);
  await page.unroute('**/api/crewai/mcp/servers/*');

  await press(row(page, 'files').getByTitle('Delete'));
  await press(page.getByRole('button', { name: 'Delete', exact: true }).last());
  await page.getByText('MCP Server deleted').waitFor();
  expect(await servers()).toMatchObject([{ name: 'from an agent' }]);
});

test('a form of the settings loses nothing that was typed unasked, and closes at once without a change', async () => {
  await using workbench = await openWorkbench();
  const { page } = workbench;
  const dialogs = page.getByRole('dialog');
  const question = page.getByText('Unsaved changes');
  const answer = (name: string) => press(page.getByRole('button', { name, exact: true }).last());
  const forms = [
    { tab: 'LLM', add: '+ Add Model', label: 'Model Name' },
    { tab: 'Web Search', add: '+ Add Source', label: 'Name' },
    { tab: 'MCP Config', add: '+ Add MCP Server', label: 'Name' },
  ];
  for (const { tab, add, label } of forms) {
    await openTab(page, tab);
    // For a model, the form with the field comes only after the vendor step, so that step is taken
    // first.
    const open = async () => {
      await press(page.getByRole('button', { name: add }));
      if (tab !== 'LLM') return;
      await field(page, 'Vendor').selectOption('Custom');
      await press(page.getByRole('button', { name: 'Next: configure' }));
    };
    await open();
    await field(page, label).waitFor();
    // Nothing was entered, so Escape must close the form without a question.
    await page.keyboard.press('Escape');
    await dialogs.waitFor({ state: 'detached' });

    await open();
    await field(page, label).fill('typed');
    expect(await wouldAsk(page)).toBe(true);
    // A point at the left edge, beside the dialog. Clicking there counts as an attempt to close
    // and must raise the same question as Escape.
    await page.mouse.click(5, 400);
    await question.waitFor();
    await answer('Cancel');
    await question.waitFor({ state: 'detached' });
    expect(await field(page, label).inputValue()).toBe('typed');
    await page.keyboard.press('Escape');
    await answer("Don't Save & Close");
    // The question can be a dialog of its own, and waitFor() refuses several matches. first()
    // avoids that and is satisfied when none is left.
    await dialogs.first().waitFor({ state: 'detached' });
    expect(await wouldAsk(page)).toBe(false);
  }

  await openTab(page, 'Mail Settings');
  const email = page.getByLabel('Email address');
  await email.fill('ann@a.test');
  expect(await wouldAsk(page)).toBe(true);
  // Mail settings have no dialog to hold the user back, so switching tabs asks nothing; the draft
  // is kept and is there on return.
  await openTab(page, 'LLM');
  await openTab(page, 'Mail Settings');
  expect(await email.inputValue()).toBe('ann@a.test');
});

test('the settings are there again after a restart in the middle', async () => {
  await using workbench = await openWorkbench();
  const { page, backend } = workbench;
  await backend.request('/api/crewai/config', { body: { llms: [{ id: 'a', name: 'Mine', model: 'm' }] } });
  await page.getByText('Healthy').waitFor();
  // The screen is fetched soon after the start.
  await page.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => /Settings.*\.js/.test(name)),
  );
  // Puts the page's timers under the control of the test, so the wait before the next attempt can
  // be skipped further down.
  await page.clock.install();
  // SIGKILL can't be handled, so the backend gets no chance to say goodbye to the page or tidy up.
  await backend.stop('SIGKILL');
  await openTab(page, 'LLM');
  await page.getByText('The configuration could not be read').waitFor();

  // Uses the same data folder, so "Mine" is still there. The variable exists only to have this
  // backend stopped when the test ends.
  await using _again = await startBackend({ dataDir: backend.dataDir });
  // Ten seconds pass for the page at once, enough for it to try again by itself; nobody presses a
  // button or reloads.
  await page.clock.fastForward(10_000);
  await row(page, 'Mine').waitFor();
  expect(await page.getByText('The configuration could not be read').count()).toBe(0);
});

test('models of the company come and go while the list is open, and stay when it is saved', async () => {
  await using company = await startCompanyServer();
  const channel = offerChannel(company);
  await using workbench = await openWorkbench();
  const { page, backend, problems } = workbench;
  await openTab(page, 'LLM');
  await page.getByText('No models configured.').waitFor();

  // Joining the company is enough: its model appears in the open list and is in use, as there is
  // no other.
  await backend.json('/api/company/member', { body: { ...MEMBER, server_url: company.url } });
  await row(page, 'Fine').getByText('Official', { exact: true }).waitFor();
  await row(page, 'Fine').getByText('In use').waitFor();
  // The user can choose a model of the company but not edit or delete it, so its row has no
  // buttons.
  expect(await row(page, 'Fine').getByRole('button').count()).toBe(0);

  await addModel(page, { 'Display Name': 'Own', 'Model Name': 'm', 'Base URL': 'http://127.0.0.1:9' });
  await row(page, 'Own').getByRole('radio').check();
  await page.getByText('Model configuration saved').waitFor();
  // The page saves its own model and the choice; the company's entry must still be in the file
  // afterwards, with its billing name.
  expect(readModels(backend).llms).toMatchObject([
    { name: 'Own' },
    { id: 'official:ep-1', billingModel: 'fine' },
  ]);

  channel.state.models = [];
  await backend.json('/api/token/sync', { body: {} });
  await row(page, 'Fine').getByText('Withdrawn').waitFor();
  // A withdrawn model stays in the list, so the user sees what became of it, but it can no longer
  // be chosen.
  expect(await row(page, 'Fine').getByRole('radio').isDisabled()).toBe(true);
  expect(problems).toEqual([]);
});
