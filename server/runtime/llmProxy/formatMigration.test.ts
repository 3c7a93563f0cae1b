/*
 * Checks the migration of the model list, first on single entries and then on the whole file. The
 * table names only the members that change, so an empty change means that the entry keeps all it
 * has. The second test writes the models file itself and reads the result back through storage.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { loadModels, MODELS_FILE } from '../../storage/models/index.ts';
import { migrateEntry, migrateLlmFormats } from './formatMigration.ts';

const GOOGLE = 'https://generativelanguage.googleapis.com';
const onNativeRoad = { model: 'gemini-x', provider: 'gemini', baseUrl: `${GOOGLE}/v1beta` };

// The host is matched in any case but must end after googleapis.com, so the longer host in the
// third row counts as an ordinary address.
test.each([
  [
    { model: 'gemini-x', provider: 'openai', baseUrl: `${GOOGLE.toUpperCase()}/v1beta/openai/` },
    onNativeRoad,
  ],
  [{ model: 'openai/gemini-x', baseUrl: `${GOOGLE}/v1beta/openai` }, onNativeRoad],
  [{ model: 'x', provider: 'gemini', baseUrl: `${GOOGLE}.example.com/v1` }, { provider: 'openai' }],
  [{ model: 'deepseek/x', provider: 'custom', baseUrl: 'https://host/v1' }, {}],
  [{ model: 'x', provider: 'deepseek', baseUrl: 'https://host/v1' }, { provider: 'openai' }],
  [{ model: 'x', provider: 'anthropic', baseUrl: 'https://host/v1' }, {}],
  [{ model: 'x', provider: 'deepseek' }, {}],
  [{ model: 'x' }, { provider: 'openai' }],
  [{ model: ' ', provider: 'deepseek', baseUrl: 'https://host/v1' }, {}],
])('keeps %j on its road', (members, change) => {
  const entry = { id: 'a', name: 'a', ...members };
  expect(migrateEntry(entry)).toEqual({ ...entry, ...change });
});

test('runs once, and leaves a damaged list alone', () => {
  // The text breaks off inside a string and can't be parsed; saving over it would lose the key.
  writeFileSync(MODELS_FILE, '{"llms": [{"id": "a", "apiKey": "k');
  expect(migrateLlmFormats()).toBe(false);
  expect(readFileSync(MODELS_FILE, 'utf8')).toContain('"apiKey": "k');

  // A missing formatVersion counts as 0, which is below 2.
  writeFileSync(MODELS_FILE, JSON.stringify({ llms: [{ id: 'a', model: 'x' }], activeLlmId: 'a' }));
  expect(migrateLlmFormats()).toBe(true);
  const migrated = { id: 'a', model: 'x', provider: 'openai' };
  expect(loadModels()).toEqual({ formatVersion: 2, llms: [migrated], activeLlmId: 'a', llm: migrated });
  expect(migrateLlmFormats()).toBe(false);
});
