/*
 * Checks that an already aborted signal rejects with its reason, even for a plain value.
 */
import { expect, test } from 'vitest';
import { unlessAborted } from './unlessAborted.ts';

test('what was given up has no result, also where one is there already', async () => {
  await expect(unlessAborted('Answer', AbortSignal.abort('Discarded'))).rejects.toBe('Discarded');
});
