/*
 * Tests the pure merge of a settings update into the stored models, without touching a file. Most
 * cases start from two own models, a and b, with b active, and one official model. They cover
 * which updates count at all, how single fields are merged, what a posted list adds and removes,
 * and how the entries of older clients and releases are taken over.
 */
import { expect, test } from 'vitest';
import type { LlmEntry, ModelsConfig } from '../../shared/records/models.ts';
import { mergeModelsUpdate } from './modelsUpdate.ts';

const entry = (id: string, more: Partial<LlmEntry> = {}): LlmEntry => ({
  id,
  name: id,
  provider: 'openai',
  model: `model-${id}`,
  apiKey: `key-${id}`,
  ...more,
});
const official = entry('official:x', { officialChannel: true, billingModel: 'x', apiKey: '' });
const stored: ModelsConfig = {
  version: 1,
  formatVersion: 2,
  llms: [entry('a', { maxTokens: 100 }), entry('b'), official],
  activeLlmId: 'b',
  llm: entry('b'),
};
/**
 * Each merge gets a copy, so that the stored list stays fit to compare with.
 */
const update = (body: object) => mergeModelsUpdate(structuredClone(stored), body);

// An empty list alone removes nothing: only together with an active id of null does it mean that
// all are to go.
test.each([{}, { llms: [] }, { activeLlmId: null }, { llm: null }, { webSearch: {} }])(
  'finds nothing about models in %j',
  body => expect(update(body)).toBeNull(),
);

// Each row gives what is posted for model a and what then differs from its stored entry. An
// undefined value here means that the field is gone, as toEqual treats both alike.
test.each([
  ['a mask keeps the key', { apiKey: '***' }, { apiKey: 'key-a' }],
  ['a missing key is kept', {}, { apiKey: 'key-a' }],
  ['a blank key removes it', { apiKey: ' ' }, { apiKey: '' }],
  ['a new key replaces it', { apiKey: 'new\n' }, { apiKey: 'new' }],
  ['an empty override is removed', { maxTokens: '' }, { maxTokens: undefined }],
  ['null leaves the override', { maxTokens: null }, { maxTokens: 100 }],
  ['unknown members are kept', { note: 'x' }, { note: 'x' }],
  ['server fields are refused', { billingModel: 'x', inputPrice: 0 }, { billingModel: undefined }],
])('%s', (_, posted, expected) => {
  const merged = update({ llms: [{ id: 'a', ...posted }], activeLlmId: 'a' })!;
  expect(merged.llms![0]).toEqual({ ...stored.llms![0], ...expected });
  // The active entry is mirrored in llm, so the change must show there too.
  expect(merged.llm).toEqual(merged.llms![0]);
});

test.each([{ llms: [{ id: 'a', model: 5 }] }, { llm: { baseUrl: {} } }])(
  'refuses %j, with which no model could be reached',
  body => expect(() => update(body)).toThrow('must be a text'),
);

test('refuses two models with one id, as each would get the key of the first', () => {
  const llms = [{ id: 'a' }, { id: 'b' }, { id: 'a', model: 'another' }];
  expect(() => update({ llms })).toThrow('Two models have the id "a"');
});

test('takes the posted list as the whole of the own entries, official ones aside', () => {
  // Only c survives of these: the official entry can't be changed by a client, and the last two
  // have no id.
  const posted = [{ ...official, name: 'mine now' }, entry('c', { apiKey: '***' }), { name: 'no id' }, null];
  const merged = update({ llms: posted, activeLlmId: 'gone' });
  // The mask stands for a stored key, and c has none, so it ends up without one. Models a and b
  // are gone because the list doesn't name them, while the stored official entry is put last.
  expect(merged?.llms).toEqual([{ ...entry('c'), apiKey: undefined }, official]);
  // No model has the id "gone", so the first of the new list becomes active.
  expect(merged?.activeLlmId).toBe('c');
});

test.each([
  ['the only models left are official', { llms: [official], activeLlmId: official.id }, [official], official],
  ['none are left', { llms: [], activeLlmId: null }, [official], official],
])('removes the own models and their keys when %s', (_, body, llms, active) => {
  const merged = update(body);
  expect(merged).toMatchObject({ llms, activeLlmId: active.id, llm: active });
  // The mirror in llm held a key as well, so the whole result is searched.
  expect(JSON.stringify(merged)).not.toContain('key-');
});

// With no official model to take over, the mirror must go too, or it would keep the key of b.
test('keeps no copy of the last model', () => {
  const lone = { ...stored, llms: [entry('b')] };
  const merged = mergeModelsUpdate(lone, { llms: [], activeLlmId: null });
  expect(merged).toEqual({ version: 1, formatVersion: 2, llms: [], activeLlmId: null });
});

// Unlike an empty list this one counts as an update, but as no entry in it is usable the stored
// models stay.
test('a list without a single model changes none', () => {
  expect(update({ llms: [{ name: 'no id' }] })).toEqual(stored);
});

test('activates a stored model, and no other', () => {
  expect(update({ activeLlmId: 'a' })).toMatchObject({ activeLlmId: 'a', llm: { id: 'a' } });
  expect(update({ activeLlmId: 'gone' })).toEqual(stored);
});

// The entry without an id goes to the active model b, where neither the mask nor the official flag
// has any effect. The one for a is ignored, as a isn't active.
test.each([
  ['without an id', { temperature: 1, apiKey: '***', officialChannel: true }, { temperature: 1 }],
  ['of another model', { id: 'a', temperature: 1 }, {}],
])('applies the single entry of older clients %s', (_, llm, change) => {
  const changed = { ...entry('b'), ...change };
  expect(update({ llm })).toEqual({ ...stored, llms: [stored.llms![0], changed, official], llm: changed });
});

test('marks a list that was begun anew, so that it is never taken for one of an older release', () => {
  const merged = mergeModelsUpdate({}, { llms: [entry('a')] });
  expect(merged).toMatchObject({ formatVersion: 2, activeLlmId: 'a' });
});

// In the first two rows the id matches, so the key is kept although the model changes. In the
// third the id is new, but the stored entry has none and the model is the same.
test.each([
  ['with an id', { id: 'old' }, { id: 'old', model: 'other' }],
  ['without one', {}, { id: 'llm-legacy', model: 'other' }],
  ['that the page has named itself', {}, { id: 'llm-1', model: 'm' }],
])('the only model of an older release, %s, keeps its key when it is listed', (_, id, posted) => {
  const llm = { ...id, model: 'm', apiKey: 'secret', defaultHeaders: { a: 'b' } };
  const merged = mergeModelsUpdate({ llm }, { llms: [posted, { id: 'new', model: 'n' }] });
  // The second model was never stored and must not inherit the key or the headers.
  expect(merged?.llms).toEqual([
    { ...llm, ...posted },
    { id: 'new', model: 'n' },
  ]);
});
