/*
 * Checks with tables of cases how select states, select options and single field values are read
 * and judged. The state cases build a select field with `field` and pass it to `stateWarnings` or
 * `nextMainState`, which find states by value and count steps along the options that aren't
 * branches. The option cases give the same input to `findOptionFault` and `normalizeOptions`,
 * since one stops at the first fault where the other drops the item and goes on.
 */
import { expect, test } from 'vitest';
import type { FieldType, SelectOption } from '../../records/tables.ts';
import { readFieldValue } from './fieldValues.ts';
import { findOptionFault, normalizeOptions } from './selectOptions.ts';
import { nextMainState, stateWarnings } from './tableStates.ts';

/**
 * The id has to be the key under which the rows hold their state, and the name appears in the
 * expected warnings.
 */
const field = (options: SelectOption[]) => ({ id: 'f', name: 'State', type: 'select' as const, options });

test.each<[string, string[], string[]]>([
  ['a skipped state', ['a', 'c'], ['「State」从「a」直接到「c」，跳过「b」']],
  ['the next state, over a branch', ['b', 'c'], []],
  ['the way back', ['c', 'a'], []],
  ['a way out of a branch', ['x', 'e'], []],
  [
    'an end that is left over other states',
    ['d', 'f'],
    ['「State」从终态「d」改为「f」', '「State」从「d」直接到「f」，跳过「e」'],
  ],
  ['a value that is no state', ['gone', 'f'], []],
])('a change of state warns of %s', (_, [from, to], warnings) => {
  // The main path is a, b, c, d, e, f. From d (3) to f (5), `slice(4, 5)` leaves e as skipped; x
  // isn't on the path, so leaving it skips nothing.
  const states = field([
    { value: 'a' },
    { value: 'b' },
    { value: 'x', branch: true },
    { value: 'c' },
    { value: 'd', terminal: true },
    { value: 'e' },
    { value: 'f' },
  ]);
  expect(stateWarnings([states], { f: from }, { f: to })).toEqual(warnings);
});

test('a row moves on along the main path only', () => {
  // The path is a, b: nothing follows b, and neither x nor null is found on it.
  const states = field([{ value: 'a' }, { value: 'x', branch: true }, { value: 'b', terminal: true }]);
  expect(['a', 'x', 'b', null].map(state => nextMainState(states, state)?.value)).toEqual([
    'b',
    undefined,
    undefined,
    undefined,
  ]);
});

test.each<[unknown, string | null, unknown]>([
  [
    ['a', { value: ' b ', meaning: ' ', branch: 1, other: 2 }],
    null,
    [{ value: 'a' }, { value: 'b', branch: true }],
  ],
  [['a', ' a '], 'duplicate select option: a', [{ value: 'a' }]],
  [['a', { meaning: 'none' }], 'select option requires non-empty value', [{ value: 'a' }]],
  [['a', 5], expect.stringContaining('must be a string or an object'), [{ value: 'a' }]],
  [[], 'select field requires non-empty options', []],
  ['a', 'select field requires non-empty options', null],
])('the options %j are refused with %j and read as far as they hold', (given, fault, options) => {
  // `toEqual` also lets a case expect only a part of the message, through `stringContaining`.
  expect([findOptionFault(given), normalizeOptions(given)]).toEqual([fault, options]);
});

test.each<[FieldType, unknown, unknown]>([
  ['number', '12', 12],
  ['number', ' 1e3 ', 1000],
  ['number', '0x10', 'field "F" expects a number'],
  ['number', '1e999', 'field "F" expects a number'],
  ['number', true, 'field "F" expects a number'],
  ['number', '', null],
  ['select', 5, '5'],
  ['select', 'gone', 'field "F" value not in options: gone'],
  ['date', '2024-02-29', '2024-02-29'],
  ['date', '2023-02-29', 'field "F" expects a date (YYYY-MM-DD)'],
  ['date', '1900-02-29', 'field "F" expects a date (YYYY-MM-DD)'],
  ['date', '2024-04-31', 'field "F" expects a date (YYYY-MM-DD)'],
  ['date', '2024-4-01', 'field "F" expects a date (YYYY-MM-DD)'],
  ['file', 'uploads/a..b.png', 'field "F": path traversal not allowed'],
  ['text', 5, '5'],
])('a %s field reads %j as %j', (type, given, expected) => {
  // A fault and a value share one expected column; '5' is the only option, so 'gone' is refused.
  const reading = readFieldValue({ name: 'F', type, options: [{ value: '5' }] }, given);
  expect('fault' in reading ? reading.fault : reading.value).toBe(expected);
});
