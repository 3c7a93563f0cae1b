/*
 * Checks what finishDraft saves or refuses, and how the thinking helpers and draftOf show a stored
 * model again. Each draft starts from newDraft, so a row names only the fields it is about. The
 * last argument of finishDraft says whether the model name was typed; only then may it gain a
 * format prefix.
 */
import { expect, test } from 'vitest';
import type { CatalogModel } from '../../../server/shared/records/models.ts';
import { draftOf, finishDraft, type ModelDraft, newDraft } from './draft.ts';
import { effortLevels, thinkingMode } from './thinking.ts';

const draft = (fields: Partial<ModelDraft>): ModelDraft => ({ ...newDraft('A'), model: 'm', ...fields });
/**
 * The cast allows a partial model: the thinking code reads just these three fields.
 */
const known = (fields: Partial<CatalogModel>) =>
  ({
    reasoningStyle: 'effort',
    reasoningEfforts: ['low', 'high'],
    supportsNone: false,
    ...fields,
  }) as CatalogModel;

// The model's style decides which of the two fields survives. A toggle with a boolean keeps the
// switch and clears the effort; the other styles clear the switch, even when it was true as in the
// last row.
test.each([
  ['a level of the model', { reasoningEffort: 'low' }, known({}), 'low', ''],
  ['"none" where the model can’t', { reasoningEffort: 'none' }, known({}), '', ''],
  ['"none" where it can', { reasoningEffort: 'none' }, known({ supportsNone: true }), 'none', ''],
  [
    'a switch',
    { reasoningEffort: 'low', thinkingEnabled: false },
    known({ reasoningStyle: 'toggle' }),
    '',
    false,
  ],
  ['a model without thinking', { reasoningEffort: 'low' }, known({ reasoningStyle: 'unsupported' }), '', ''],
  ['a free value', { reasoningEffort: 'deep', thinkingEnabled: true }, undefined, 'deep', ''],
] as const)(
  'saves thinking as the model knows it: %s',
  (_, fields, model, reasoningEffort, thinkingEnabled) => {
    expect(finishDraft(draft(fields), '', model, true)).toMatchObject({
      entry: { reasoningEffort, thinkingEnabled },
    });
  },
);

test('an emptied number is saved as no value of its own', () => {
  // Zero counts as emptied for maxTokens, whereas an empty temperature falls back to 1.
  const result = finishDraft(
    draft({ maxTokens: 0, contextLength: '', temperature: '' }),
    '',
    undefined,
    true,
  );
  expect(result).toMatchObject({
    entry: { maxTokens: '', contextLength: '', temperature: 1, defaultHeaders: {} },
  });
});

// The second and fourth header texts matter separately: one is broken JSON, the other parses but
// is no map of names to values.
test.each([
  [{ name: ' ' }, '', 'fillName'],
  [{ model: ' ' }, '', 'fillModel'],
  [{}, '{"a":', 'headersInvalid'],
  [{}, '["a"]', 'headersInvalid'],
])('refuses %j with the headers %j', (fields, headers, problem) => {
  expect(finishDraft(draft(fields), headers, undefined, true)).toEqual({ problem });
});

test('a level that the catalogue lacks stays selectable', () => {
  const old = draft({ reasoningEffort: 'max' });
  // The extra level goes to the end of this list only; highestEffort still reads the catalogue's
  // own levels and gives "high".
  expect(effortLevels(old, known({}))).toEqual(['low', 'high', 'max']);
  expect(thinkingMode(old, known({}))).toBe('on');
});

// With an address, a name that holds a slash gets the prefix even if it already begins with it:
// "openai/gpt-5" becomes "openai/openai/gpt-5". An unknown provider falls back to "openai/".
test.each<[string, Partial<ModelDraft>, string]>([
  ['at an aggregator', { model: 'anthropic/claude-sonnet-4.5' }, 'openai/anthropic/claude-sonnet-4.5'],
  ['that begins as its format does', { model: 'openai/gpt-5' }, 'openai/openai/gpt-5'],
  ['in another format', { provider: 'anthropic', model: 'relay/claude' }, 'anthropic/relay/claude'],
  ['in a format nobody knows', { provider: 'relay', model: 'Qwen/Qwen3' }, 'openai/Qwen/Qwen3'],
  ['without a slash', { model: 'glm-5' }, 'glm-5'],
  ['that names its vendor, without an address', { baseUrl: ' ', model: 'groq/llama' }, 'groq/llama'],
])('stores a name %s behind its format, and shows it as typed', (_, fields, stored) => {
  const typed = draft({ baseUrl: 'https://relay.test/v1', ...fields });
  const result = finishDraft(typed, '', undefined, true);
  expect(result).toMatchObject({ entry: { model: stored } });
  // The saved entry keeps provider and address, so the same prefix is found and taken off exactly
  // once.
  const again = draftOf((result as { entry: ModelDraft }).entry);
  expect(again.model).toBe(typed.model);
});

test('leaves a stored name alone when something else is edited', () => {
  const old = draft({ baseUrl: 'https://relay.test/v1', model: 'openai/gpt-5' });
  // Taking off the prefix would leave "gpt-5", which has no slash, so the full name is shown.
  expect(draftOf(old).model).toBe('openai/gpt-5');
  // Passing true here would store "openai/openai/gpt-5", a different name, although nobody touched
  // the field.
  expect(finishDraft(draftOf(old), '', undefined, false)).toMatchObject({ entry: { model: 'openai/gpt-5' } });
});
