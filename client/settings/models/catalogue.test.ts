/*
 * Runs the catalogue functions over one small catalogue of invented vendors. A vendor value from
 * listVendors is what endpointOf and listModels take apart again, while findInCatalogue goes the
 * other way, from a saved entry back to a catalogue model. The tests share the fixture and don't
 * change it.
 */
import { expect, test } from 'vitest';
import type { CatalogModel } from '../../../server/shared/records/models.ts';
import { endpointOf, findInCatalogue, inLatin, listModels, listVendors } from './catalogue.ts';

const model = (name: string, provider: string, more: Partial<CatalogModel> = {}): CatalogModel => ({
  model: name,
  provider,
  contextLength: null,
  maxTokens: null,
  vision: false,
  reasoning: false,
  tools: false,
  reasoningStyle: 'unsupported',
  reasoningEfforts: [],
  supportsNone: false,
  ...more,
});

/**
 * Two names differ only in case, one is an embedding model and one has no provider prefix; each
 * feeds a different branch below.
 */
const catalogue = {
  models: [
    model('north/chat-large', 'north'),
    model('north/Chat-Large', 'north'),
    model('north/chat-embedding', 'north'),
    model('harbor-writer', 'harbor'),
    model('pine/pine-14b', 'pine'),
    model('Elm/elm-1', 'Elm'),
  ],
  presets: [
    {
      vendor: 'North: models',
      provider: 'openai',
      baseUrl: 'https://north.test/v1',
      registryProvider: 'north',
    },
    { vendor: 'Harbor', provider: 'anthropic', baseUrl: 'https://harbor.test', registryProvider: 'harbor' },
  ],
};

test('names vendors in Latin letters for those who can’t read others', () => {
  // Each run of Han characters is looked up by itself, so the brackets, the space and "GLM" stay
  // as they are.
  expect(['豆包 (火山引擎)', '智谱 GLM', 'Kimi'].map(inLatin)).toEqual([
    'Doubao (Volcengine)',
    'Zhipu GLM',
    'Kimi',
  ]);
});

test('offers the presets first and every other provider of the catalogue after them', () => {
  const { featured, others } = listVendors(catalogue);
  expect(featured.map(({ label }) => label)).toEqual(['North: models', 'Harbor']);
  // The presets cover north and harbor through registryProvider. The default sort goes by
  // character code, which puts "Elm" before "pine".
  expect(others.map(({ value }) => value)).toEqual(['registry:Elm', 'registry:pine']);
});

test('offers a vendor each chat model once, reached as the vendor is reached', () => {
  // Only the first colon ends the kind, so the vendor name keeps its own. The second spelling and
  // the embedding model drop out, and the prefix goes because the preset's address is used.
  expect(listModels(catalogue, 'curated:North: models')).toMatchObject([
    { name: 'chat-large', model: 'chat-large', provider: 'openai', baseUrl: 'https://north.test/v1' },
  ]);
  // Without a preset the model keeps its full name and gets no address.
  expect(listModels(catalogue, 'registry:pine')).toMatchObject([
    { name: 'pine-14b', model: 'pine/pine-14b', provider: 'pine', baseUrl: '' },
  ]);
  expect(listModels(catalogue, 'custom')).toEqual([]);
});

test('a vendor without listed models still says where it answers', () => {
  const offline = { ...catalogue, models: [] };
  expect(listModels(offline, 'curated:Harbor')).toEqual([]);
  expect(endpointOf(offline, 'curated:Harbor')).toMatchObject({
    provider: 'anthropic',
    baseUrl: 'https://harbor.test',
  });
  expect(endpointOf(offline, 'custom')).toBeUndefined();
});

// A missing provider counts as "openai", and the address is compared without outer blanks and
// trailing slashes. The first row thus meets the North preset, whose registryProvider makes
// "north/chat-large". With "anthropic" at the same address no preset fits. For "harbor-writer" the
// prefixed lookup fails, so the bare name together with its provider decides.
test.each([
  ['a preset’s endpoint', { model: 'chat-large', baseUrl: ' https://north.test/v1// ' }, 'north/chat-large'],
  [
    'an endpoint of another format',
    { model: 'chat-large', provider: 'anthropic', baseUrl: 'https://north.test/v1' },
    undefined,
  ],
  ['an endpoint of its own', { model: 'chat-large', baseUrl: 'https://relay.test/v1' }, undefined],
  [
    'a full name, whatever the endpoint',
    { model: 'pine/pine-14b', baseUrl: 'https://relay.test/v1' },
    'pine/pine-14b',
  ],
  ['a provider without an endpoint', { model: 'pine-14b', provider: 'pine' }, 'pine/pine-14b'],
  [
    'a model that stands there without a prefix',
    { model: 'harbor-writer', provider: 'anthropic', baseUrl: 'https://harbor.test' },
    'harbor-writer',
  ],
  ['no model', { model: '' }, undefined],
])('recognises a model by %s', (_, entry, found) => {
  expect(findInCatalogue(catalogue, entry)?.model).toBe(found);
});
