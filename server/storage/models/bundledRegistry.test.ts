import { expect, test } from 'vitest';
import presets from '../../data/model-presets.json' with { type: 'json' };
import { loadBundledRegistry } from './bundledRegistry.ts';

test('the gateway brings models for every vendor that the settings offer', () => {
  const providers = Object.values(loadBundledRegistry() ?? {}).map(model => model.litellm_provider);
  expect(providers).toEqual(expect.arrayContaining(presets.map(preset => preset.registryProvider)));
});
