// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { PATIENCE } from '../../testing/patience.ts';
import { takeNews, toConfiguration } from './configuration.ts';
import { newDraft } from './models/draft.ts';
import { useConfiguration } from './useConfiguration.ts';

// The second key is typed while the first POST hangs. `save` forgets a key only if it still equals
// the one it sent: 'right' differs from 'mistyped', so it stays in the draft for the second save.
test('a key typed while another save is under way is sent too', async () => {
  let answerSave = () => {};
  const answered = new Promise<void>(resolve => {
    answerSave = resolve;
  });
  /** Holds back the next read. */
  let gate: Promise<unknown> | undefined;
  const sentKeys: string[] = [];
  vi.stubGlobal('matchMedia', () => new EventTarget());
  vi.stubGlobal('fetch', async (_: string, { method, body }: RequestInit) => {
    if (method === 'POST') {
      sentKeys.push(JSON.parse(String(body)).llms[0].apiKey);
      await answered;
    } else {
      // The gate is taken and cleared before the wait, so it holds back a single read and later
      // ones pass freely.
      const wait = gate;
      gate = undefined;
      await wait;
    }
    return Response.json({});
  });
  setActivePinia(createPinia());
  const { load, changeModels } = useConfiguration();
  await load();

  const model = newDraft('A');
  const saveKey = (apiKey: string) =>
    changeModels(config => {
      config.llms = [{ ...model, apiKey }];
    });
  const first = saveKey('mistyped');
  // Only once the first POST has recorded its key is a save really under way; changing the key
  // earlier would test something else.
  await vi.waitFor(() => expect(sentKeys).toHaveLength(1), PATIENCE);
  gate = answered;
  const second = saveKey('right');
  answerSave();
  await Promise.all([first, second]);
  expect(sentKeys).toEqual(['mistyped', 'right']);
});

// Changes go a, b, a. Once the first save is through, `stored` holds 'b', so the 'a' on the screen
// counts as a change again and has to be sent, although it equals what was loaded at the start.
test('who chooses another model, and the former one again before that is saved, keeps the former one', async () => {
  const saves: PromiseWithResolvers<void>[] = [];
  let backend = { llms: ['a', 'b'].map(id => ({ ...newDraft(id), id })), activeLlmId: 'a' };
  vi.stubGlobal('matchMedia', () => new EventTarget());
  vi.stubGlobal('fetch', async (_: string, { method, body }: RequestInit) => {
    if (method !== 'POST') return Response.json(backend);
    // The backend takes the change over before it answers, so a read during the save would already
    // see it.
    backend = { ...backend, ...JSON.parse(String(body)) };
    const save = Promise.withResolvers<void>();
    saves.push(save);
    await save.promise;
    return Response.json({});
  });
  setActivePinia(createPinia());
  const configuration = useConfiguration();
  await configuration.load();

  const choose = (id: string) =>
    configuration.changeModels(config => {
      config.activeLlmId = id;
    });
  const first = choose('b');
  await vi.waitFor(() => expect(saves).toHaveLength(1), PATIENCE);
  const second = choose('a');
  saves[0]!.resolve();
  // The second POST can't come before the first is answered, because `apply` chains each save to
  // the last one.
  await vi.waitFor(() => expect(saves).toHaveLength(2), PATIENCE);
  saves[1]!.resolve();
  await Promise.all([first, second]);
  expect([configuration.config?.activeLlmId, backend.activeLlmId]).toEqual(['a', 'a']);
});

// A merge of three states: `before` is the common ground, `config` holds the user's edits and
// `now` those of others. What differs between `config` and `before` is the user's own and
// survives; the rest follows `now`.
test('what others have changed, moved or deleted does not come back with the next save', () => {
  const model = (id: string, name: string) => ({ id, name, model: 'm', temperature: 1, apiKey: '' });
  const source = (id: string, fields = {}) => ({ id, provider: 'tavily', apiKey: '***', ...fields }) as const;
  const before = toConfiguration({
    llms: [model('a', 'A'), model('b', 'B'), model('c', 'C')],
    activeLlmId: 'a',
    webSearch: { enabled: false, maxResults: 5, sources: [source('s'), source('t')] },
  });
  const config = structuredClone(before);
  config.llms[2]!.name = 'Mine';
  config.llms.push(model('new', 'New'));
  config.webSearch.maxResults = 9;
  config.webSearch.sources[0]!.apiKey = '';
  const now = toConfiguration({
    llms: [model('a', 'Theirs'), { ...model('c', 'C'), temperature: 0 }, model('d', 'D')],
    activeLlmId: 'd',
    webSearch: { enabled: true, maxResults: 5, sources: [source('t'), source('s', { name: 'S' })] },
  });
  takeNews(config, now, before);
  // 'b' is gone as others deleted it, 'c' keeps the user's name, the unsaved 'New' stays, and 'D'
  // joins at the end.
  expect(config.llms.map(({ name }) => name)).toEqual(['Theirs', 'Mine', 'New', 'D']);
  // Merging goes field by field: the same model has its name from the user and its temperature
  // from the others.
  expect(config.llms[1]!.temperature).toBe(0);
  expect(config.activeLlmId).toBe('d');
  // The sources take the others' order, yet the emptied key of 's' isn't filled with '***' again.
  expect(config.webSearch).toMatchObject({
    enabled: true,
    maxResults: 9,
    sources: [source('t'), source('s', { name: 'S', apiKey: '' })],
  });
});
