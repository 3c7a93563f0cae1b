import { expect, test } from 'vitest';
import presets from '../server/data/model-presets.json' with { type: 'json' };
import { validateRegistry } from '../server/services/llm/modelCatalog.ts';
import { modelRegistry } from './modelRegistry.ts';

test('has models for every vendor that the settings offer', () => {
  const models = Object.values(validateRegistry(modelRegistry));
  for (const { vendor, registryProvider } of presets) {
    expect(
      models.filter(model => model.litellm_provider === registryProvider).length,
      vendor,
    ).toBeGreaterThan(0);
  }
  expect(models.flatMap(Object.keys)).not.toContain('undefined');
});
