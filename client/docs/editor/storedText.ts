import { FRONT_MATTER } from '../../../server/shared/rules/text/docTitle.ts';

const IMAGE = /(!\[[^\]]*\]\()/.source;
const EMPTY_ANCHOR_LINE = /^[ \t]*<span id="[^"]*"><\/span>[ \t]*(?:\r?\n|$)/gm;
const BLANK_LINES = /^(?:[ \t]*\r?\n)*/;

/** Where the backend serves what belongs to a document. */
export const assetBase = (docId: string): string => `/api/docs/${encodeURIComponent(docId)}/assets/`;

/** The text as the editor gets it: the document's own pictures have addresses from which the page can load them. */
export function forEditor(text: string, docId: string): string {
  return text
    .replace(EMPTY_ANCHOR_LINE, '')
    .replace(new RegExp(`${IMAGE}(?:\\./)?assets/`, 'g'), (_, start) => `${start}${assetBase(docId)}`);
}

/** The text as it is stored: the document's own pictures are found wherever the document lies. */
export function forFile(text: string, docId: string): string {
  const base = assetBase(docId).replaceAll('.', '\\.');
  return text.replace(
    new RegExp(`${IMAGE}(?:https?://[^/]+)?${base}`, 'g'),
    (_, start) => `${start}./assets/`,
  );
}

/** Front matter isn't text for the editor, which would make a heading of it. */
export function splitFrontMatter(text: string): [frontMatter: string, body: string] {
  const [frontMatter] = FRONT_MATTER.exec(text) ?? [];
  if (!frontMatter) return ['', text];
  const start = frontMatter.length + BLANK_LINES.exec(text.slice(frontMatter.length))![0].length;
  return [text.slice(0, start), text.slice(start)];
}
