// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { setClientLocale } from './i18n.ts';
import { colorFromName, formatDateLabel, highlightMatch } from './text.ts';

test.each([
  ['a<b', '<', ['a', '[<]', 'b']],
  ['Cab AB', 'ab', ['C', '[ab]', ' ', '[AB]']],
  ['1+1 (one)', ' 1 (', ['1+', '[1 (]', 'one)']],
  ['Die U\u0308bersicht', 'über', ['Die ', '[Über]', 'sicht']],
  ['text', '  ', ['text']],
  [null, 'x', []],
])('in %j the search for %j marks %j', (text, query, pieces) => {
  const found = highlightMatch(text, query).map(piece => (piece.isMatch ? `[${piece.text}]` : piece.text));
  expect(found).toEqual(pieces);
});

test.each([
  ['The blue kettle is tidy', 'kettle, i blue', ['The ', '[blue]', ' ', '[kettle]', ' is tidy']],
  ['系统升级后重启', '如何升级系统', ['[系统]', '[升级]', '后重启']],
])('in %j the words of %j are marked one by one', (text, query, pieces) => {
  const found = highlightMatch(text, query, { byWords: true });
  expect(found.map(piece => (piece.isMatch ? `[${piece.text}]` : piece.text))).toEqual(pieces);
});

test.each([
  ['abc', undefined, 'hsl(234, 55%, 52%)'],
  [undefined, undefined, 'hsl(0, 55%, 52%)'],
  ['abc', '#12abEF', '#12abEF'],
  ['abc', '#12ab', 'hsl(234, 55%, 52%)'],
])('the colour of the name %s with the colour %s is %s', (name, chosen, colour) => {
  expect(colorFromName(name, chosen)).toBe(colour);
});

test('a date is written as the language does', () => {
  const date = new Date(2026, 2, 7, 9, 5);
  setClientLocale('en-US');
  expect(formatDateLabel(date)).toBe('3/7 09:05');
  setClientLocale('zh-CN');
  expect(formatDateLabel(date)).toBe('3月7日 09:05');
});
