/*
 * Checks that `sentence` reads back what it writes, and former wordings through their own
 * patterns.
 */
import { expect, test } from 'vitest';
import { sentence } from './sentence.ts';

test('finds the values again in today’s words and in former ones', () => {
  const rows = sentence('[Now] {count} rows (of {table}) wait.', 'Rows wait in {table}: {count}');
  // Replaced text isn't searched again, so `{count}` stays as it is here, and `[\s\S]` also
  // matches the line break.
  const values = { count: '2', table: 'A {count}\nB' };
  expect(rows.write(values)).toBe('[Now] 2 rows (of A {count}\nB) wait.');
  expect(rows.read(rows.write(values))).toEqual(values);
  expect(rows.read('Rows wait in A: 3')).toEqual({ count: '3', table: 'A' });
  expect(rows.read('Look: [Now] 2 rows (of A) wait.')).toBeNull();
});
