/*
 * Checks the order in which `fuse` joins two ranked lists, including ties and an empty list.
 */
import { expect, test } from 'vitest';
import { fuse } from './fusion.ts';

// Third place in both lists gives 2/63, about 0.032, which beats a single first place with 1/61,
// about 0.016. Equal ranks keep the order in which they were found.
test.each([
  ['what both lists have first', ['x', 'y', 'both'], ['z', 'w', 'both'], ['both', 'x', 'z', 'y', 'w']],
  ['the first list before the second', ['a'], ['b'], ['a', 'b']],
  ['one list as it is', ['a', 'b'], [], ['a', 'b']],
])('ranks %s', (_, first, second, expected) => {
  const fused = fuse([first, second], item => item);
  expect(fused.map(([item]) => item)).toEqual(expected);
});
