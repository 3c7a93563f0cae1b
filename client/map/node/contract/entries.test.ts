/*
 * Checks how the inputs of a contract are matched with the status of its tables, and how the
 * distribution of a table's rows is put into words.
 */
import { expect, test } from 'vitest';
import type { NodeContract, NodeStatus } from '../../../../server/shared/records/map.ts';
import { distribution, inputEntries } from './entries.ts';

type Consumed = NodeContract['consumes'][number];

const known = (tableId: string, state: string | null, count: number): NodeStatus['consumes'][number] => ({
  tableId,
  tableName: `Table ${tableId}`,
  state,
  count,
  nodeId: 'n',
});

// Each case gives a title, the inputs, the known status and the expected state, declared state and
// count. The second lists the status in reverse, so that matching by place instead of by state
// would fail. In the last, the status knows only another table, which must not lend its count.
test.each<[string, Consumed[], NodeStatus['consumes'], [string | null, string, number][]]>([
  ['takes the finished rows', [{ tableId: 'a' }], [known('a', 'sold', 2)], [['sold', '', 2]]],
  [
    'is named at two states',
    [
      { tableId: 'a', state: 'new' },
      { tableId: 'a', state: 'sold' },
    ],
    [known('a', 'sold', 2), known('a', 'new', 1)],
    [
      ['new', 'new', 1],
      ['sold', 'sold', 2],
    ],
  ],
  ['is gone', [{ tableId: 'b' }], [known('a', 'sold', 2)], [[null, '', 0]]],
])('a table that a node takes rows from %s', (_what, consumes, status, expected) => {
  const entries = inputEntries({ consumes, produces: [], dismissed: [] }, { consumes: status, tables: [] });
  expect(entries.map(({ state, declaredState, count }) => [state, declaredState, count])).toEqual(expected);
});

test('tells how far the rows of a table are, but for those without a state', () => {
  // The empty state and sent, with 0 rows, drop out; of the four left, the first three are shown
  // and lost is cut off.
  const dist = { '': 4, new: 1, sent: 0, paid: 2, sold: 3, lost: 5 };
  const tables = [{ tableId: 'a', name: 'A', rowCount: 15, dist, active: 0 }];
  expect(distribution('a', { consumes: [], tables })).toBe('new1 · paid2 · sold3');
  expect(distribution('b', { consumes: [], tables })).toBe('');
});
