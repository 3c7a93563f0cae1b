/*
 * Checks the text form of conventions both ways: parsing text into groups, and writing groups out
 * so that parsing restores them.
 */
import { expect, test } from 'vitest';
import { conventionsToText, textToConventions } from './conventions.ts';

// A line of mere spaces separates groups, so c starts a second one in the first case. Without such
// a gap an unlabelled line continues the entry above, as "more" does under a; after a gap it opens
// a group under 内容.
test.each([
  ['a: 1\nb: 2\n \nc: 3', [{ a: '1', b: '2' }, { c: '3' }]],
  ["When a guest doesn't come, call them twice", [{ 内容: "When a guest doesn't come, call them twice" }]],
  ['no label,\nsee https://x at 10:30\nx：y', [{ 内容: 'no label,\nsee https://x at 10:30', x: 'y' }]],
  ['new\n内容: old\nb: 2', [{ 内容: 'new\nold', b: '2' }]],
  ['a: 1\nmore \nb:\nand more', [{ a: '1\nmore', b: 'and more' }]],
  ['a: 1\n\nkept\nb: 2', [{ a: '1' }, { 内容: 'kept', b: '2' }]],
  ['  a: 1\n  b: 2', [{ a: '1', b: '2' }]],
  ['a: 1\nb: pasted\u2028line', [{ a: '1', b: 'pasted\u2028line' }]],
  [' \n', []],
])('%j becomes groups of labels', (text, groups) => {
  expect(textToConventions(text)).toEqual(groups);
});

// Written out, further lines are indented by two spaces, so "Then:" stays part of steps even after
// a blank line, and the code keeps its own indentation.
test('contents of several lines come back as they were', () => {
  const groups: Record<string, string>[] = [
    { steps: 'First:\n  read https://x\n\nThen: write', b: '2' },
    { c: '3', code: '  one\n    two' },
  ];
  expect(textToConventions(conventionsToText(groups))).toEqual(groups);
});

test('a text without labels gets one', () => {
  expect(conventionsToText('abc')).toBe('内容: abc');
  expect([conventionsToText(' '), conventionsToText(undefined)]).toEqual(['', '']);
});
