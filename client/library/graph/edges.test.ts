/*
 * Checks which edges are shown and stored, and that the layout is repeatable. Edges count as equal
 * in both directions, which most of the expected values rest on.
 */
import { expect, test } from 'vitest';
import type { LibraryEntry } from '../../../server/shared/records/libraries.ts';
import { edgesAmong, withEdge, withoutEdge } from './edges.ts';
import { layOut } from './layOut.ts';

const entry = (id: string, batchId: string) => ({ id, batchId }) as LibraryEntry;
const edge = (source: string, target: string, type = 'manual') => ({ source, target, type });

test('entries of a run form a chain, and what else joins those of a page is drawn once', () => {
  const entries = [entry('a', '1'), entry('b', '1'), entry('c', '1'), entry('d', '2')];
  // The tag edge b-a shares its key with the chain's a-b and takes its slot, so it comes first.
  // The stored batch edge a-c is skipped, and "elsewhere" isn't on the page.
  const known = [edge('a', 'c', 'batch'), edge('b', 'a', 'tag'), edge('d', 'c'), edge('d', 'elsewhere')];
  expect(edgesAmong(entries, known)).toEqual([
    edge('b', 'a', 'tag'),
    { source: 'b', target: 'c' },
    edge('d', 'c'),
  ]);
});

test('an edge is drawn and deleted in either direction, and only drawn ones are stored', () => {
  const known = [edge('a', 'b', 'batch'), edge('b', 'c')];
  expect(withEdge(known, edge('c', 'b'))).toBeNull();
  // The batch edge a-b doesn't block drawing b-a, and it is dropped from what is stored.
  expect(withEdge(known, edge('b', 'a'))).toEqual([edge('b', 'c'), edge('b', 'a')]);
  expect(withoutEdge(known, edge('c', 'b'))).toEqual([]);
});

test('a node that was placed stays there, and the others come out the same each time', () => {
  const places = new Map([['a', { x: 500, y: 40 }]]);
  const draw = () => layOut(['a', 'b', 'c'], [edge('a', 'b')], { places, held: new Set(['a']) });
  expect(draw().get('a')).toEqual({ x: 500, y: 40 });
  expect(draw()).toEqual(draw());
});
