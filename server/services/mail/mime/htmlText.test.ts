/*
 * Checks how textOfHtml breaks lines, separates cells and drops titles, styles and scripts, and
 * that unfinished tags and impossible character references stay as written.
 */
import { expect, test } from 'vitest';
import { textOfHtml } from './htmlText.ts';

test.each([
  ['<p>Hello&nbsp;<b>Yue</b>,</p>\n<p>3 &lt; 4 &#20320;</p>', 'Hello Yue,\n\n3 < 4 你'],
  ['<title>x</title><style>a{}</style><script>1<2</script>text<br>more', 'text\nmore'],
  ['<table><tr><td>a</td><td>b</td></tr></table>', 'a  b'],
  ['never <b', 'never <b'],
  ['&#99999999; &bogus; &#x110000;', '&#99999999; &bogus; &#x110000;'],
])('%s reads as text', (html, text) => {
  expect(textOfHtml(html)).toBe(text);
});
