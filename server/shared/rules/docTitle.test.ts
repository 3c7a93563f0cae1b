/*
 * Checks the order in which a title is sought: headings, then plain words, then code, with a
 * folder name chosen by people used instead.
 */
import { expect, test } from 'vitest';
import { docTitle } from './docTitle.ts';

const OWN = '0b0f6c1e-5a51-4b9e-8f3a-2c1f0f7f9b11';

// In the script row the backticks don't close the tilde block, so "# no" is still code and "Real"
// wins. The long text is cut after a whole word, before the ellipsis.
test.each([
  ['the first heading', 'words\n\n# Title\n\n# Other', OWN, 'Title'],
  ['not a comment in a script', '```sh\n# install\n```\n~~~\n```\n# no\n~~~\n# Real', OWN, 'Real'],
  ['an underlined heading', 'Title\n=====\n\n# Other', OWN, 'Title'],
  ['a heading of a lower level where there is no other', 'words\n\n## Part', OWN, 'Part'],
  [
    'the first words',
    '---\ntags: [a]\n---\n\n---\n\n- **Buy** [milk](http://x.org)\n- bread',
    OWN,
    'Buy milk',
  ],
  [
    'no half word',
    'Everything that has to be done before the summer begins',
    OWN,
    'Everything that has to be done before…',
  ],
  ['the first words of code where there is nothing else', '```js\nlet tea;\n```', OWN, 'let tea;'],
  ['the name that people gave to its folder', 'Some words', 'meeting-notes', 'meeting-notes'],
  ['nothing', '\n', OWN, ''],
])('a document is called by %s', (_, content, id, title) => {
  expect(docTitle(content, id)).toBe(title);
});
