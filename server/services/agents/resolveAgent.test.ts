/*
 * Stores one persona and checks which id `resolveAgentId` finds for ids, prefixed ids, names and
 * unknown references.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AGENTS_DIR } from '../../storage/personas/index.ts';
import { resolveAgentId } from './index.ts';

mkdirSync(AGENTS_DIR, { recursive: true });
writeFileSync(join(AGENTS_DIR, 'agent-001.md'), '---\nname: Ann Lee\n---\n');

// `Agent-001` matches only by ignoring case; `CrewAI:Bo` is unknown and merely loses its prefix.
test.each([
  ['agent-001', 'agent-001'],
  ['CrewAI:agent-001', 'agent-001'],
  ['Ann Lee', 'agent-001'],
  ['Agent-001', 'agent-001'],
  ['CrewAI:Bo', 'Bo'],
  ['../agents/agent-001', '../agents/agent-001'],
  ['', ''],
])('takes %j for %j', (reference, id) => {
  expect(resolveAgentId(reference)).toBe(id);
});
