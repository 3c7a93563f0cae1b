import { expect, test } from 'vitest';
import { startBackend } from '../testing/backend.ts';

test('starts, announces itself and stops in order', async () => {
  await using backend = await startBackend();
  expect(await backend.json('/health')).toMatchObject({ ok: true });
  expect(await backend.stop()).toBe(0);
});
