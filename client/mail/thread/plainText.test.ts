/*
 * Checks that plain mail text becomes HTML with its addresses as links and its characters escaped,
 * in a time that stays steady as the text grows.
 */
import { expect, test } from 'vitest';
import { growthOf, STEADY } from '../../../testing/growth.ts';
import { plainTextBody } from './plainText.ts';

// The target is the href as escaped in the HTML, hence '&amp;', and undefined means no link. A
// closing bracket stays if the address has an opening one.
test.each([
  ['See https://a.example/b?c=1&d=2.', 'https://a.example/b?c=1&amp;d=2'],
  ['(www.a.example), or', 'https://www.a.example'],
  ['见https://a.example/路径', 'https://a.example/'],
  ['https://a.example/b_(c) there', 'https://a.example/b_(c)'],
  ['Bob <bob@a.example>', 'mailto:bob@a.example'],
  ['no link: a@b, http:// , javascript:x', undefined],
])('in "%s" %s is a link', (text, target) => {
  const html = plainTextBody(text);
  expect(/<a href="([^"]*)"/.exec(html)?.[1]).toBe(target);
});

test('shows every character, and takes no time over a hostile text', () => {
  expect(plainTextBody('<b>"x"</b> https://a.example/"onclick=y')).toContain(
    '&lt;b&gt;&quot;x&quot;&lt;/b&gt;',
  );
  for (const part of ['a@', 'www.', 'a.b@c.', 'http://', '))', 'a']) {
    expect(growthOf(size => plainTextBody(part.repeat(size)), 30_000)).toBeLessThan(STEADY);
  }
});
