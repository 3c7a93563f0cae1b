import { expect, test } from 'vitest';
import { nameOfFailure, Refusal } from './refusal.ts';

const coded = (code: string, cause?: unknown) => Object.assign(new Error(code, { cause }), { code });

test.each([
  [coded('SQLITE_FULL'), 'DISK_FULL'],
  [new Error('The turn failed', { cause: new Refusal(400, 'None', { code: 'NO_MODEL' }) }), 'NO_MODEL'],
  // A firewall that refuses the way to a model says nothing about the disk.
  [new Error('No connection', { cause: coded('EACCES') }), undefined],
])('names for the page why it failed: %s', (error, code) => {
  expect(nameOfFailure(error).code).toBe(code);
});
