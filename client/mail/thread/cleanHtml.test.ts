// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { growthOf, STEADY } from '../../../testing/growth.ts';
import { cleanMailHtml } from './cleanHtml.ts';

/**
 * The key is the bare content id, so 'cid:logo@x' and 'CID:%3Clogo@x%3E' both have to be brought
 * down to it.
 */
const images = new Map([['logo@x', 'blob:own']]);
const clean = (html: string, isRemoteAllowed = false) => cleanMailHtml(html, { isRemoteAllowed, images });
/**
 * Parses the cleaned HTML again, so that tests can ask for elements and attributes instead of
 * comparing text.
 */
const elements = (html: string, isRemoteAllowed?: boolean) => {
  const body = document.createElement('div');
  body.innerHTML = clean(html, isRemoteAllowed).html;
  return body;
};

test('nothing in a mail runs, asks for anything or replaces the page', () => {
  const { html } = clean(
    `<style>a{}</style><script>x</script><form action="/x"><input><button>go</button></form><iframe src="x"></iframe>
     <svg><script>x</script></svg><p onclick="x" id="app">text</p><a href="javascript:x">a</a><a href="/api">b</a>
     <a href="mailto:a@b.c">c</a><base href="https://x.example"><meta http-equiv="refresh" content="0;url=x">
     <link rel="stylesheet" href="https://x.example/a.css"><table bgcolor="#eee" cellpadding="4"><tr><td>cell</table>`,
  );
  // No href at all may be left, as the links above are a script, a path and a mail address, and
  // only http and https keep theirs.
  expect(html).not.toMatch(/script|style|form|input|button|iframe|onclick|id=|base|meta|<link|href/);
  expect(html).toMatch(/<table bgcolor="#eee" cellpadding="4">/);
  expect(html).toMatch(/<p>text<\/p>/);
  const link = elements('<a href="https://x.example/a?b">a</a>').querySelector('a')!;
  expect([link.href, link.target, link.rel]).toEqual([
    'https://x.example/a?b',
    '_blank',
    'noopener noreferrer nofollow',
  ]);
});

// Each row holds the HTML, then the src or else the alt text that is left, with undefined for a
// removed image, then isBlocked. Only pictures from the network count as blocked; an unknown
// content id, a path or an SVG is removed without that.
test.each([
  ['<img src="https://x.example/a.png">', '[remote image]', true],
  ['<img src=" HTTP://x.example/a.png" srcset="https://x.example/b.png 2x" alt="Us">', 'Us', true],
  ['<img src="cid:logo@x">', 'blob:own', false],
  ['<img src="CID:%3Clogo@x%3E">', 'blob:own', false],
  ['<img src="cid:other">', undefined, false],
  ['<img src="/api/secret">', undefined, false],
  ['<img src="data:image/svg+xml;base64,AAAA">', undefined, false],
  ['<img src="data:image/png;base64,AAAA">', 'data:image/png;base64,AAAA', false],
])('without permission %s shows %s', (html, shown, isBlocked) => {
  const image = elements(html).querySelector('img');
  expect(image?.getAttribute('src') ?? image?.alt).toBe(shown);
  expect(image?.srcset || '').toBe('');
  expect(clean(html).isBlocked).toBe(isBlocked);
});

test('with permission pictures load, and styles still load nothing', () => {
  const html =
    '<img src="https://x.example/a.png"><p style="background: url(https://x.example/b); color: red">a</p>';
  const body = elements(html, true);
  expect(body.querySelector('img')!.src).toBe('https://x.example/a.png');
  // Only the declaration with the address goes, even though pictures are allowed; the colour
  // stays.
  expect(body.querySelector('p')!.getAttribute('style')).toBe('color: red');
  expect([clean(html, true).isBlocked, clean(html).isBlocked]).toEqual([false, true]);
  // Permission covers other hosts only: a picture address on the page's own origin is removed
  // altogether.
  expect(elements(`<img src="${location.origin}/api/events">`, true).childElementCount).toBe(0);
});

test('nothing that is taken out of a style leaves an address behind', () => {
  const style = (text: string) =>
    elements(`<p style="${text}">a</p>`).querySelector('p')!.getAttribute('style');
  // Taking out the inner 'url(x)' joins 'ur' and 'l(' to a new 'url(', which a single pass would
  // leave behind.
  expect(style('ururl(x)l(https://x.example)')).not.toMatch(/url\s*\(/);
  // The bracket is never closed, so the address runs to the end of the style.
  expect(style('color: red; background: url( https://x.example')).toBe('color: red;');
  expect(style('width: expression(1)')).toBe('width: expression(1)');
  expect(clean('<p style="width: expression(1)">a</p>').isBlocked).toBe(true);
});

test('a style of any length takes no time', () => {
  // Beginnings that are never completed, repeated: a pattern that backtracks would start over at
  // every position, and its time would grow much faster than the text.
  for (const text of ['url(', 'a', 'a:', 'url ', '@import', ' ']) {
    expect(growthOf(size => clean(`<p style="${text.repeat(size)}">a</p>`), 10_000)).toBeLessThan(STEADY);
  }
});
