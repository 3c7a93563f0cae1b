import { linesInCode } from './codeFence.ts';

/** What programs read at the start of a file: a line such as `tags: [a]` follows on the first dashes, or they are a line. */
export const FRONT_MATTER = /^---[ \t]*\r?\n(?=[^\s:#-][^\s:]*:\s)[\s\S]*?\n---[ \t]*(?:\r?\n|$)/;
/** The folder names of documents that were made here: they say nothing. */
const OWN_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;
const LONGEST = 40;
/** Of a line, a title needs no more than the beginning. */
const LINE_START = 300;

/**
 * What a document is called: by its heading, else by the name that people gave to its folder, else by its first words.
 * Empty when there are none.
 */
export function docTitle(content: string, id: string): string {
  const lines = content
    .replace(FRONT_MATTER, '')
    .split(/\r?\n/)
    .map(line => line.slice(0, LINE_START));
  const isCode = linesInCode(lines);
  // A comment in a script is no heading.
  const text = lines.filter((_, at) => !isCode[at]);
  return headingIn(text) ?? (OWN_ID.test(id) ? firstWordsOf(text) || firstWordsOf(lines) : id);
}

/** A title in Markdown as people read it. */
export const plainTitle = (title: string): string =>
  title
    .replace(/<\/?[a-z][^<>]*>/gi, '')
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/(?<!\\)(\*{1,3}|~~|`{1,3})(?=\S)(.*?[^\s\\])\1/g, '$2')
    .replace(/(?<![\\\p{L}\p{N}])(_{1,3})(?=\S)(.*?[^\s\\])\1(?![\p{L}\p{N}])/gu, '$2')
    .replace(/\\(?=[!-/:-@[-`{-~])/g, '');

/** The first of the highest level, which is the title of the whole, else the first of all. */
function headingIn(lines: string[]): string | undefined {
  let first: string | undefined;
  for (const [at, line] of lines.entries()) {
    const [, marks, words] = /^(#{1,6})[^\S\n]+(\S.*)$/.exec(line) ?? [];
    const isTitle = marks === '#' || (/\S/.test(line) && /^=+\s*$/.test(lines[at + 1] ?? ''));
    if (isTitle) return (words ?? line).trim();
    first ??= words?.trim();
  }
  return first;
}

function firstWordsOf(lines: string[]): string {
  const line = lines.map(withoutMarks).find(text => /[\p{L}\p{N}]/u.test(text)) ?? '';
  if (line.length <= LONGEST) return line;
  return `${line.slice(0, LONGEST).replace(/\s+\S*$/, '')}…`;
}

const withoutMarks = (line: string): string =>
  line
    .replace(/^\s*(?:`{3,}|~{3,}).*/, '')
    .replace(/<[^<>]*>/g, '')
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/^[\s>]*(?:(?:[-+*]|\d+[.)])\s+)?(?:\[[ x]\]\s+)?/i, '')
    .replace(/\*\*|__|~~|[`|]/g, '')
    .trim();
