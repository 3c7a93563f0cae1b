// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest';
import { loadLaterTexts, setClientLocale } from '../../shared/i18n.ts';
import { findTarget } from '../steps.ts';
import { buildGraph, type GraphStep } from './buildGraph.ts';

beforeAll(async () => {
  // The expected arrows contain the English labels "Pass" and "Reject", so texts and locale must
  // be set first.
  await loadLaterTexts();
  setClientLocale('en-US');
});

/**
 * buildGraph reads only the id and the targets and copies the rest, so a cast is enough here.
 */
const step = (id: string, ...targets: GraphStep['targets']) => ({ id, targets }) as GraphStep;

// Each arrow is written as source, label, target and side. An order arrow is expected only where
// no verdict leads to the next step: in the last case a leads to c and to itself, so "a order b"
// is added.
test.each<[string, GraphStep[], string[]]>([
  ['nothing', [], []],
  ['one step', [step('a')], []],
  [
    'a review between two steps',
    [step('a'), step('b', ['pass', 'c'], ['fail', 'a']), step('c')],
    ['a order b', 'b Pass c', 'b Reject a (right)'],
  ],
  [
    'both verdicts for the same step',
    [step('a', ['pass', 'b'], ['fail', 'b']), step('b')],
    ['a Pass b', 'a Reject b (right)'],
  ],
  [
    'a verdict that leads further on',
    [step('a', ['pass', 'c'], ['later', 'a']), step('b'), step('c')],
    ['a order b', 'a Pass c (left)', 'a later a (right)', 'b order c'],
  ],
])('draws the arrows of %s', (_, steps, arrows) => {
  const { nodes, edges } = buildGraph(steps);
  expect(nodes.map(({ position }) => position.y)).toEqual(steps.map((_, at) => at * 160));
  // Straight arrows carry no data, so undefined has to be told apart from false, which means the
  // right side.
  const side = (isLeft?: boolean) => (isLeft === undefined ? '' : isLeft ? ' (left)' : ' (right)');
  expect(
    edges.map(edge => `${edge.source} ${edge.label ?? 'order'} ${edge.target}${side(edge.data?.isLeft)}`),
  ).toEqual(arrows);
});

// A target may be an id, a node_id or a position counted from 1, with or without "step-".
test.each([
  ['b', 'b'],
  ['node-a', 'a'],
  ['step-2', 'b'],
  ['2', 'b'],
  ['0', undefined],
  ['step-0', undefined],
  // The id of a deleted step may begin with a digit.
  ['2f1c', undefined],
  ['', undefined],
])('the target %j is the step %j', (target, id) => {
  const steps = [{ id: 'a', node_id: 'node-a' }, { id: 'b' }];
  expect(findTarget(steps, target)?.id).toBe(id);
});
