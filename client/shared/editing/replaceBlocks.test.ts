// @vitest-environment jsdom

import { EditorState, TextSelection } from '@tiptap/pm/state';
import StarterKit from '@tiptap/starter-kit';
import { createDocument, getSchema } from '@tiptap/vue-3';
import { expect, test } from 'vitest';
import { replaceBlocks } from './replaceBlocks.ts';

const schema = getSchema([StarterKit]);
/**
 * The JSON of a node serves as its text, so equal blocks have equal texts, as `replaceBlocks`
 * requires.
 */
const blocksOf = (html: string) =>
  createDocument(html, schema).children.map(node => ({ node, text: JSON.stringify(node) }));

// The bar marks the cursor, in the shown text and in the expected one; `next` has none, as it
// comes from others.
test.each([
  ['a word before it', '<p>one| two</p>', '<p>first one two</p>', '<p>first one| two</p>'],
  ['words on both sides', '<p>one two| three four</p>', '<p>1 two three 4 5</p>', '<p>1 two| three 4 5</p>'],
  [
    'the look of a word beside it',
    '<p>one two| three</p>',
    '<p>one two <b>three</b></p>',
    '<p>one two| <b>three</b></p>',
  ],
  ['what stands right behind it', '<p>one|</p>', '<p>one more</p>', '<p>one| more</p>'],
  ['a paragraph into a heading', '<p>one|</p>', '<h1>one</h1>', '<h1>one|</h1>'],
  [
    'the items around it',
    '<ul><li>a</li><li>b|</li><li>c</li></ul>',
    '<ul><li>new</li><li>a!</li><li>b</li></ul>',
    '<ul><li>new</li><li>a!</li><li>b|</li></ul>',
  ],
  [
    'a quote',
    '<blockquote><p>a|</p></blockquote><p>b</p>',
    '<blockquote><p>a</p><p>c</p></blockquote><p>b</p>',
    '<blockquote><p>a|</p><p>c</p></blockquote><p>b</p>',
  ],
  [
    'its paragraph into an item of a list',
    '<p>a</p><p>b|</p><p>c</p>',
    '<ul><li>a</li><li>b</li></ul><p>c</p>',
    '<ul><li>a</li><li>b|</li></ul><p>c</p>',
  ],
  ['all of it', '<p>a</p><p>b|</p><p>c</p>', '<p>x</p><p>y</p><p>z</p>', '<p>x</p><p>y|</p><p>z</p>'],
])('the cursor stays in its text when others change %s', (_, shown, next, expected) => {
  // Parses the text with its bar and finds the place of the bar in the document. In "one| two" the
  // text starts at 1 and the bar is at offset 3, so the cursor is at 4.
  const cursorIn = (html: string) => {
    let at = 0;
    createDocument(html, schema).descendants((node, start) => {
      if (node.text?.includes('|')) at = start + node.text.indexOf('|');
    });
    return at;
  };
  // The documents themselves have no bar. Taking it out moves only what stands behind it, so the
  // places found by `cursorIn` still hold.
  const [before, after] = [shown, expected].map(html => html.replace('|', ''));
  const doc = createDocument(before!, schema);
  const state = EditorState.create({ doc, selection: TextSelection.create(doc, cursorIn(shown)) });
  const changed = state.apply(replaceBlocks(state, blocksOf(before!), blocksOf(next)));
  expect(changed.doc.toJSON()).toEqual(createDocument(after!, schema).toJSON());
  // Equal documents aren't enough: replacing everything would give the same text but could lose
  // the cursor.
  expect(changed.selection.head).toBe(cursorIn(expected));
});
