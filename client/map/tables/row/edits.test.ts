/*
 * Pins down which form edits reach the backend and which typed values are faulted before that.
 * Both tests run against one small set of field definitions: `changesOf` compares edits with a
 * stored row, `findTypingFault` judges a single text.
 */
import { expect, test } from 'vitest';
import type { TableField } from '../../../../server/shared/records/tables.ts';
import { changesOf, findTypingFault } from './edits.ts';

const field = (id: string, type: TableField['type'], options: string[] = []) =>
  ({ id, name: id, type, options: options.map(value => ({ value })) }) as TableField;
const fields = [field('cost', 'number'), field('state', 'select', ['new']), field('note', 'text')];

test('only what differs from the stored row is saved', () => {
  // `former` belongs to no field in `fields`, so an edit of it is dropped. `a removed state` isn't
  // among the options, yet the same text on both sides is no change.
  const stored = { cost: 12, state: 'a removed state', note: null, former: 'x' };
  const cases: [object, object][] = [
    [{ cost: '12.0', note: '' }, {}],
    [{ cost: '12.5', former: 'y' }, { cost: '12.5' }],
    [{ cost: '12,00 €' }, {}],
    [{ cost: '1.250,5' }, { cost: '1250.5' }],
    [{ cost: '' }, { cost: '' }],
    [{ state: 'a removed state', note: ' ' }, { note: ' ' }],
  ];
  for (const [edits, changes] of cases) expect(changesOf(fields, { ...edits }, stored)).toEqual(changes);
});

test('what can not be kept as it was typed is not saved', () => {
  // `1,250` may mean 1250 or 1.25, so it stays unread; `12,50` can only be a fraction.
  const cases: [TableField['type'], string, string | null][] = [
    ['number', '12,50', null],
    ['number', '1,250', 'unreadable'],
    ['number', '12345678901234567', 'tooLong'],
    ['date', '0027-01-20', 'unreadable'],
    ['date', '1027-01-20', null],
    ['date', '', null],
  ];
  for (const [type, typed, fault] of cases)
    expect(findTypingFault(field('a', type), typed), typed).toBe(fault);
});
