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
  const quote = ({ node }: { node: Node }) => behind('> ', '> ', node);
  const list = ({ node }: { node: Node }) => {
    const { start } = node.attrs;
    const signs = node.children.map((_item, at) => (start === undefined ? '- ' : `${start + at}. `));
    return node.children
      .map((item, at) => behind(signs[at]!, ' '.repeat(signs[at]!.length), item))
      .join('\n');
  };
  const textSerializers = {
    ...getTextSerializersFromSchema(page.type.schema),
    blockquote: quote,
    bulletList: list,
    orderedList: list,
  };
  return getText(page, { textSerializers })
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** The text of a part of the letter, with a sign before its first line and another before the others. */
function behind(first: string, others: string, part: Node): string {
  return first + plainText(part).replaceAll('\n', `\n${others}`);
}
