// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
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
  gate = first;
  const second = saveKey('right');
  answerSave();
  await second;
  expect(sentKeys).toEqual(['mistyped', 'right']);
});
