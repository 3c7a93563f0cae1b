import { expect, test } from 'vitest';
import type { MapTree } from '../../../server/shared/records/map.ts';
import { connectedBusinesses, connectingCurve } from './connected.ts';

/** Each business has the nodes whose names begin with its own. */
const treeWith = (...links: [string, string][]) =>
  ({
    businesses: ['a', 'b', 'c'].map(id => ({
      id,
      pipelines: [{ nodes: [{ id: `${id}1` }, { id: `${id}2` }] }],
    })),
    links: links.map(([from_node_id, to_node_id]) => ({ from_node_id, to_node_id })),
  }) as unknown as MapTree;

test('two businesses are connected once, however many links join their nodes', () => {
  const tree = treeWith(['b1', 'a1'], ['a2', 'b2'], ['a1', 'a2'], ['c1', 'gone'], ['c2', 'a2']);
  expect(connectedBusinesses(tree)).toEqual([
    ['b', 'a'],
    ['c', 'a'],
  ]);
});

test('the line leads from the card on the left to the one on the right', () => {
  const card = (left: number, top: number) => ({ left, top, right: left + 100, height: 40 }) as DOMRect;
  const board = card(10, 20);
  const curve = 'M100 20C150 20 150 120 200 120';
  expect(connectingCurve(card(10, 20), card(210, 120), board)).toBe(curve);
  expect(connectingCurve(card(210, 120), card(10, 20), board)).toBe(curve);
  // Below each other, it leads past the cards that stand between them.
  expect(connectingCurve(card(10, 20), card(10, 340), board)).toBe('M100 20C120 20 120 340 100 340');
});
