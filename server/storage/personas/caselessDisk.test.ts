import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { resolveAgentId } from '../../services/agents/index.ts';
import { AGENTS_DIR, deletePersonaFile, isUsedAgentId, parseAgentMd } from './index.ts';

vi.mock('node:fs', async load => {
  const { caseless } = await import('../../../testing/caselessDisk.ts');
  return caseless(await load<object>());
});

test('an agent has the id that its file has, and no second one', () => {
  mkdirSync(AGENTS_DIR, { recursive: true });
  writeFileSync(join(AGENTS_DIR, 'writer.md'), '---\nname: Ann\n---\n');
  expect(parseAgentMd('writer')).toMatchObject({ name: 'Ann' });
  expect(parseAgentMd('Writer')).toBeNull();
  expect(resolveAgentId('Writer')).toBe('writer');
  expect([isUsedAgentId('WRITER'), isUsedAgentId('writers')]).toEqual([true, false]);
  deletePersonaFile('Writer');
  expect(readdirSync(AGENTS_DIR)).toEqual(['writer.md']);
});
