/*
 * Checks that splitFrontMatter cuts between front matter and body without losing a character, and
 * leaves lookalikes between dashes in the body.
 */
import { expect, test } from 'vitest';
import { splitFrontMatter } from './storedText.ts';

test.each([
  ['---\ntags:\n  - a\n---\n\n', 'text'],
  ['---\r\n标签: a\r\n---\r\n', 'text'],
  ['', '---\n\nsome text: new\n\n---\n\nmore'],
  ['', '---\nsome text\n---\n'],
  ['', '---\n- a: b\n---\n'],
])('hides what programs read, and nothing else: %j', (frontMatter, body) => {
  expect(splitFrontMatter(frontMatter + body)).toEqual([frontMatter, body]);
});
