/*
 * Checks the pure calculations behind the grid: how rows become lines with group heads, which
 * columns a horizontal stretch touches, and how the sort order cycles.
 */
import { expect, test } from 'vitest';
import type { TableRow } from '../../../../server/shared/records/tables.ts';
import { columnsBetween, nextSort } from './columns.ts';
import { makeLines } from './lines.ts';

test('rows are grouped in the order of the states, and none is left out', () => {
  // `null` and the empty string share the last group, `removed` is no option and follows the
  // options, and `waiting` has no rows and so no head.
  const states = ['done', null, 'removed', 'new', 'done', ''];
  const rows = states.map((state, at) => ({ id: `${at}`, values: { state } }) as unknown as TableRow);
  const field = { id: 'state', options: [{ value: 'new' }, { value: 'waiting' }, { value: 'done' }] };
  const texts = makeLines(rows, field).map(line =>
    line.type === 'group' ? `${line.value}: ${line.count}` : line.id,
  );
  expect(texts).toEqual(['new: 1', '3', 'done: 2', '0', '4', 'removed: 1', '2', ': 2', '1', '5']);
  // A given count replaces the number of loaded rows, here 1.
  const [all] = makeLines(rows, field, { new: 7000 });
  expect(all).toMatchObject({ value: 'new', count: 7000 });
});

test('a row has the columns that are in view, at least in part', () => {
  const widths = [200, 100, 100, 100];
  // From, to, first, end, with `end` exclusive. The second column spans 200 to 300, so touching
  // edges don't count, but 301 brings in the third.
  const cases: [number, number, number, number][] = [
    [-300, 800, 0, 4],
    [200, 300, 1, 2],
    [250, 301, 1, 3],
    [450, 900, 3, 4],
  ];
  for (const [from, to, first, end] of cases)
    expect(columnsBetween(widths, from, to)).toEqual({ first, end });
});

test('a column leads from descending to ascending to no order', () => {
  const sorts = ['', 'a:desc', 'a:asc', 'b:asc'].map(sort => nextSort(sort, 'a'));
  expect(sorts).toEqual(['a:desc', 'a:asc', '', 'a:desc']);
});
