/*
 * Checks that `readValues` lets a number beyond the safe integer range through if the row already
 * holds it, as number or text, and refuses a different one.
 */
import { expect, test } from 'vitest';
import type { TableField } from '../../../shared/records/tables.ts';
import { readValues } from './values.ts';

test('a long number of earlier versions stays in a row that is handed back whole', () => {
  const table = { fields: [{ id: 'order', name: 'Order', type: 'number' } as TableField] };
  // Above 2^53 doubles lie 2 apart, so these are neighbours yet distinct.
  const [stored, other] = ['12345678901234568', '12345678901234570'].map(Number);
  for (const given of [stored, String(stored)]) {
    expect(readValues(table, { order: given }, { order: stored! })).toEqual({ order: stored });
  }
  expect(() => readValues(table, { order: other }, { order: stored! })).toThrow('use a text field');
});
