/*
 * Checks that an agent's own context length counts only as a positive whole number; otherwise the
 * model's 64,000 holds.
 */
import { expect, test } from 'vitest';
import type { LlmEntry } from '../../shared/records/models.ts';
import { parsePersona } from '../../storage/personas/index.ts';
import { contextLimitOf } from './modelRoute.ts';

test.each([
  ['32000', 32_000],
  ['null', 64_000],
  ['0.5', 64_000],
  ['-5', 64_000],
])('an agent with the context length %s has a window of %i tokens', (written, limit) => {
  const agent = parsePersona(`---\ncontextLength: ${written}\n---\n`);
  expect(contextLimitOf(agent, { model: 'm', contextLength: 64_000 } as LlmEntry)).toBe(limit);
});
