import { expect, test } from 'vitest';
import type { CatalogModel } from '../../../server/shared/records/models.ts';
import { finishDraft, type ModelDraft, newDraft } from './draft.ts';
import { effortLevels, thinkingMode } from './thinking.ts';

const draft = (fields: Partial<ModelDraft>): ModelDraft => ({ ...newDraft('A'), model: 'm', ...fields });
const known = (fields: Partial<CatalogModel>) =>
  ({
    reasoningStyle: 'effort',
    reasoningEfforts: ['low', 'high'],
    supportsNone: false,
    ...fields,
  }) as CatalogModel;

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
    expect(finishDraft(draft(fields), '', model)).toMatchObject({
      entry: { reasoningEffort, thinkingEnabled },
    });
  },
);

test('an emptied number is saved as no value of its own', () => {
  const result = finishDraft(draft({ maxTokens: 0, contextLength: '', temperature: '' }), '', undefined);
  expect(result).toMatchObject({
    entry: { maxTokens: '', contextLength: '', temperature: 1, defaultHeaders: {} },
  });
});

test.each([
  [{ name: ' ' }, '', 'fillName'],
  [{ model: ' ' }, '', 'fillModel'],
  [{}, '{"a":', 'headersInvalid'],
  [{}, '["a"]', 'headersInvalid'],
])('refuses %j with the headers %j', (fields, headers, problem) => {
  expect(finishDraft(draft(fields), headers, undefined)).toEqual({ problem });
});

test('a level that the catalogue lacks stays selectable', () => {
  const old = draft({ reasoningEffort: 'max' });
  expect(effortLevels(old, known({}))).toEqual(['low', 'high', 'max']);
  expect(thinkingMode(old, known({}))).toBe('on');
});
