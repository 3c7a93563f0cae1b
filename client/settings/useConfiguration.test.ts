// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { takeNews, toConfiguration } from './configuration.ts';
import { newDraft } from './models/draft.ts';
import { useConfiguration } from './useConfiguration.ts';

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
  await vi.waitFor(() => expect(sentKeys).toHaveLength(1));
  gate = answered;
  const second = saveKey('right');
  answerSave();
  await Promise.all([first, second]);
  expect(sentKeys).toEqual(['mistyped', 'right']);
});

test('what others have changed or deleted does not come back with the next save', () => {
  const model = (id: string, name: string) => ({ id, name, model: 'm', apiKey: '***' });
  const before = { llms: [model('a', 'A'), model('b', 'B'), model('c', 'C')], activeLlmId: 'a' };
  const config = toConfiguration(structuredClone(before));
  config.llms[2]!.name = 'Mine';
  config.llms.push(model('new', 'New'));
  takeNews(
    config,
    { llms: [model('a', 'Theirs'), model('c', 'C'), model('d', 'D')], activeLlmId: 'd' },
    before,
  );
  expect(config.llms.map(({ name }) => name)).toEqual(['Theirs', 'Mine', 'New', 'D']);
  expect(config.activeLlmId).toBe('d');
});
