/*
 * Checks when a bare "go on" takes over the repeat count of the turn before it. The scope is null
 * throughout, so an empty history isn't looked up in the database.
 */
import { expect, test } from 'vitest';
import type { HistoryItem } from '../../../shared/records/chat.ts';
import { continuationLoopGuard } from './continuation.ts';

const exhausted = (repeatCount: unknown, pending = false) =>
  ({
    role: 'assistant',
    segments: [
      {
        type: 'notification',
        kind: 'budget_exhausted',
        pending,
        continuation: { lastCallHash: 'h', repeatCount },
      },
    ],
  }) as HistoryItem;

// The last column is the expected count, or null for no guard: 9 is capped at 5, and the string
// '3' is refused because it isn't an integer.
test.each([
  ['继续', [exhausted(3)], 3],
  [' 继续。！ ', [exhausted(9)], 5],
  ['继续', [exhausted(3), { role: 'user', content: '继续' } as HistoryItem], 3],
  ['Continue.', [exhausted(3)], 3],
  ['继续吧', [exhausted(3)], null],
  ['继续', [exhausted(3, true)], null],
  ['继续', [exhausted('3')], null],
  ['继续', [exhausted(3), { role: 'user', content: 'Wait' } as HistoryItem], null],
  ['继续', [], null],
])('after %j with %j goes on from %j repeats', (content, history, repeatCount) => {
  const guard = repeatCount === null ? null : { lastCallHash: 'h', repeatCount };
  expect(continuationLoopGuard(history, content, null)).toEqual(guard);
});
