/*
 * Feeds catalogModels a small registry in which each entry stands for one rule, and compares the
 * result as rows. Two of the six entries must be missing from it: one isn't for chat, the other
 * names no provider.
 */
import { expect, test } from 'vitest';
import { catalogModels } from './catalogModels.ts';

test('offers chat models with a known provider, and the thinking that each one can do', () => {
  const models = catalogModels({
    'embed-1': { mode: 'embedding', litellm_provider: 'openai' },
    'no-provider': { mode: 'chat' },
    'mistral/x': { max_input_tokens: 32_000 },
    thinker: { mode: 'chat', litellm_provider: 'openai', supports_reasoning: true },
    deep: { litellm_provider: 'deepseek', supports_reasoning: true, supports_none_reasoning_effort: true },
    wide: {
      litellm_provider: 'openai',
      supports_reasoning: true,
      supports_minimal_reasoning_effort: true,
      supports_low_reasoning_effort: false,
      supports_max_reasoning_effort: true,
      supports_none_reasoning_effort: true,
    },
  });
  // "mistral/x" gets its provider from its prefix and passes without a mode. "deep" loses its
  // support for no reasoning, as a toggle has no levels. "wide" lacks "low", which it denies, and
  // "xhigh", which it doesn't mention.
  expect(
    models.map(({ model, provider, contextLength, reasoningStyle, reasoningEfforts, supportsNone }) => [
      model,
      provider,
      contextLength,
      reasoningStyle,
      reasoningEfforts.join(' '),
      supportsNone,
    ]),
  ).toEqual([
    ['mistral/x', 'mistral', 32_000, 'unsupported', '', false],
    ['thinker', 'openai', null, 'effort', 'low medium high', false],
    ['deep', 'deepseek', null, 'toggle', '', false],
    ['wide', 'openai', null, 'effort', 'minimal medium high max', true],
  ]);
});
