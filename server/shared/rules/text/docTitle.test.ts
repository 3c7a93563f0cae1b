/*
 * Checks which part of a document becomes its title, and how Markdown in a title is turned into
 * plain text. The cases for `docTitle` go down its order of choice: headings outside of code, then
 * a folder name that people gave, then the first words.
 */
import { expect, test } from 'vitest';
import { docTitle, plainTitle } from './docTitle.ts';

/**
 * Has the form of a generated id, so `docTitle` passes over it; another id would be the title
 * wherever no heading is found.
 */
const OWN = '0b0f6c1e-5a51-4b9e-8f3a-2c1f0f7f9b11';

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
  ['a text between two lines', '---\n\nWarm words: all\n\n---\n\nlast', OWN, 'Warm words: all'],
  ['the name that people gave to its folder', 'Some words', 'meeting-notes', 'meeting-notes'],
  ['nothing', '\n', OWN, ''],
])('a document is called by %s', (_, content, id, title) => {
  // The long case is cut after 40 signs, at "before th", and then loses the half word.
  expect(docTitle(content, id)).toBe(title);
});

test.each([
  ['The **new** plan', 'The new plan'],
  ['**重点**：[`npm`](https://x.org) and _more_', '重点：npm and more'],
  ['2 * 3 * 4 of some_file_name, 1 \\* 2 < 3', '2 * 3 * 4 of some_file_name, 1 * 2 < 3'],
])('of the title %s, people read %s', (title, plain) => {
  expect(plainTitle(title)).toBe(plain);
});
