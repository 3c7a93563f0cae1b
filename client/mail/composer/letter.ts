import type { Node } from '@tiptap/pm/model';
import StarterKit from '@tiptap/starter-kit';
import {
  createDocument,
  getHTMLFromFragment,
  getSchema,
  getText,
  getTextSerializersFromSchema,
} from '@tiptap/vue-3';
import type { ComposedDraft } from './draft.ts';
import { firstContent } from './firstContent.ts';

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

export const letterText = (html: string): string => plainText(createDocument(html, schema));

/** What those read whose programs show no HTML. The editor leaves empty lines for every level of a list or quote. */
export function plainText(page: Node): string {
  const textSerializers = {
    ...getTextSerializersFromSchema(page.type.schema),
    blockquote: ({ node }: { node: Node }) =>
      plainText(node)
        .split('\n')
        .map(line => `> ${line}`)
        .join('\n'),
  };
  return getText(page, { textSerializers })
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
