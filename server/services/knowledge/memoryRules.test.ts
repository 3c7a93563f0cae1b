/*
 * Checks the rules of memory directly on its modules, without a backend: where scopes lie, how
 * memories saved without vectors get them later, and what is embedded of a long text. The tests
 * share one models folder and run in order, as the last needs the models that the second writes.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { writeEmbeddingModels } from '../../../testing/embeddingModels.ts';
import type { StoredAgent } from '../../storage/personas/index.ts';

const models = mkdtempSync(join(tmpdir(), 'models-'));
// Static imports would run before this line, so the modules are loaded dynamically below, once the
// variable is set.
vi.stubEnv('VANTREL_MODELS_DIR', models);
const { headAndTail, healMemories, nestScope, recall, save, saveTurnMemory } = await import('./memory.ts');
const { closeVectorStore } = await import('./store/index.ts');
const { endEmbeddings } = await import('../../runtime/embeddings/index.ts');
const { writeAgentMd } = await import('../../storage/personas/index.ts');

afterAll(async () => {
  await Promise.all([closeVectorStore(), endEmbeddings()]);
  rmSync(models, { recursive: true });
});

test.each([
  ['/chat', '/agent/a/chat'],
  ['chat', '/agent/a/chat'],
  ['/chat/', '/agent/a/chat'],
  ['', '/agent/a'],
  ['/', '/agent/a/'],
])('keeps the scope "%s" below its agent', (scope, nested) => {
  expect(nestScope('a', scope)).toBe(nested);
});

test('finds what was remembered before the models were there', async () => {
  writeAgentMd({ id: 'a', name: 'A', role: 'r', goal: 'g', backstory: '', experience: '' } as StoredAgent);
  await saveTurnMemory('a', 'Where is the harbour?', 'x'.repeat(3000));
  await save('a', { content: 'The cat sleeps.', scope: 'work' });
  // No persona is stored under this id, so nothing is saved.
  expect(await save('nobody', { content: 'lost' })).toBe(null);
  // The cat lies in the scope "work", outside the default "/chat".
  expect(await recall('a', 'Which harbour?')).toHaveLength(1);

  writeEmbeddingModels(models);
  // Both were saved without a vector; the second run finds none left to do.
  expect(await healMemories()).toBe(2);
  expect(await healMemories()).toBe(0);
  const [hit, ...others] = await recall('a', 'harbour');
  expect(others).toEqual([]);
  expect(hit?.content).toHaveLength(2000);
  // An empty scope covers all of the agent's memories, so only the limit keeps this to one.
  expect(await recall('a', 'cat', { scope: '', limit: 1 })).toHaveLength(1);
});

test('embeds the head and the tail of a long text', async () => {
  const text = '头'.repeat(600) + '尾'.repeat(600);
  // Of 1200 characters 510 are kept, two thirds from the head (340) and the rest from the tail
  // (170).
  expect(await headAndTail(text)).toBe(`${'头'.repeat(340)}\n${'尾'.repeat(170)}`);
  expect(await headAndTail('short')).toBe('short');
});
