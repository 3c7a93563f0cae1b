// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { NodePlace } from '../../shared/names/businessNodes.ts';
import { linkTargets } from './links.ts';

/**
 * Each argument is one pipeline, with its position as id, and all lie in one business. The cast is
 * needed as a place has only a few of its fields here.
 */
function placesOf(...pipelines: string[][]): NodePlace[] {
  return pipelines.flatMap((ids, at) => {
    const pipeline = { id: `${at}`, nodes: ids.map(id => ({ id })) };
    return pipeline.nodes.map(node => ({ node, pipeline, business: { id: 'b' } }) as unknown as NodePlace);
  });
}

// For "b" the neighbours "a" and "c" drop out with "b" itself, which leaves "d x y".
test.each([
  ['a', 'c d x y'],
  ['b', 'd x y'],
  ['d', 'a b x y'],
  ['x', 'a b c d'],
])('the node %s can be linked to %s', (id, targets) => {
  const places = placesOf(['a', 'b', 'c', 'd'], ['x', 'y']);
  const place = places.find(({ node }) => node.id === id)!;
  expect(linkTargets(place, places).map(({ node }) => node.id)).toEqual(targets.split(' '));
});
