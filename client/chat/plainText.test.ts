// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { plainStart } from './plainText.ts';

// The third text ends inside an address, which must vanish all the same; the last has similar
// characters that aren't Markdown and stay.
test.each([
  ['| Name | Mail |\n| -- | :--: |\n| Bob | [write](mailto:bob@a.test) |', 'Name · Mail\nBob · write'],
  ['## Plan\n\n---\n> **Ask** [Bob](mailto:bob@a.test) `now`', 'Plan\n\nAsk Bob now'],
  ['See ![the plan](/a/plan.png) and [this](https://a.te', 'See the plan and this'],
  ['a | b -- c [1] (2)', 'a | b -- c [1] (2)'],
])('shows the words of %j', (text, words) => expect(plainStart(text)).toBe(words));

// The address goes before the final cut, so the 12 characters count only visible words.
test('is no longer than asked for, though a long address comes first', () => {
  expect(plainStart(`[Shop](https://a.test/${'x'.repeat(300)}) has chairs`, 12)).toBe('Shop has cha');
});
