/*
 * Runs `splitMentions` on one long text and checks both parts of its answer.
 */
import { expect, test } from 'vitest';
import { mentionFile, splitMentions } from './chatMessage.ts';

test('finds the files that a message names, also behind beginnings that never end', () => {
  // The path holds a `[`, which doesn't end a mention; `]` does.
  const text = `${'[已上传文件: '.repeat(400_000)}\n See ${mentionFile('/uploads/a [1.txt')}`;
  const found = splitMentions(text);
  expect(found.paths).toEqual(['/uploads/a [1.txt']);
  expect(found.text.endsWith('\n See')).toBe(true);
});
