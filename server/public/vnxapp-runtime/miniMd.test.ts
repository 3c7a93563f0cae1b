/*
 * Checks `miniMd` with pairs of a source and its exact markup, each pair a test of its own.
 */
import { expect, test } from 'vitest';
import { miniMd } from './miniMd.ts';

// Some pairs fix limits: four signs make no heading, only web addresses become links, and a star
// opens emphasis only after a non-word character. `\W` takes Chinese characters for such, hence
// `你*好*`.
test.each([
  [null, ''],
  ['# One\n#### Four', '<h1>One</h1><p>#### Four</p>'],
  ['- a\n* b\n1. c\n2、 d\n\nend', '<ul><li>a</li><li>b</li></ul><ol><li>c</li><li>d</li></ol><p>end</p>'],
  ['1. a\nwhy\n2. b', '<ol><li>a</li></ol><p>why</p><ol start="2"><li>b</li></ol>'],
  ['> said', '<blockquote>said</blockquote>'],
  ['a*b* *c* 你*好*', '<p>a*b* <em>c</em> 你<em>好</em></p>'],
  ['**a\nb** `c`', '<p><strong>a</p><p>b</strong> <code>c</code></p>'],
  ['<img src=x onerror="a">', '<p>&lt;img src=x onerror=&quot;a&quot;&gt;</p>'],
  [
    'Code:\n```js\n**a** <b>\r\n\n- c\n```\nend',
    '<p>Code:</p><pre><code>**a** &lt;b&gt;\n\n- c</code></pre><p>end</p>',
  ],
  [
    '[a](https://example.org/?b="c) [mail](mailto:a@example.org) [x](javascript:alert(1))',
    '<p><a href="https://example.org/?b=&quot;c" target="_blank" rel="noopener noreferrer">a</a> [mail](mailto:a@example.org) [x](javascript:alert(1))</p>',
  ],
])('%j', (text, html) => {
  expect(miniMd(text)).toBe(html);
});
