import StarterKit from '@tiptap/starter-kit';
import { createDocument, getHTMLFromFragment, getSchema, getText } from '@tiptap/vue-3';
import { type ComposedDraft, firstContent } from './draft.ts';

/** What a letter can hold. */
export const LETTER = StarterKit.configure({
  heading: { levels: [1, 2] },
  link: { openOnClick: false },
  code: false,
  codeBlock: false,
  horizontalRule: false,
  trailingNode: false,
});
const schema = getSchema([LETTER]);

/** The HTML of a letter as the editor writes it. */
export const letterHtml = (letter: Pick<ComposedDraft, 'html' | 'text'>): string =>
  getHTMLFromFragment(createDocument(firstContent(letter), schema).content, schema);

export const letterText = (html: string): string => getText(createDocument(html, schema));
