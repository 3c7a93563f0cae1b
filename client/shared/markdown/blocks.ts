import { Lexer, Marked, type Token, type TokensList } from 'marked';
import { isOpenFormula, mathExtensions } from './math.ts';
import { beginsHtmlBlock, closeTags, isOpen, showUnknownTags } from './tags.ts';

/** The one renderer of the page: GitHub's Markdown with single line breaks kept, and formulas. */
const marked = new Marked({
  gfm: true,
  breaks: true,
  extensions: mathExtensions,
  tokenizer: {
    // False leaves it to the library, and nothing makes it a paragraph.
    html: source => (beginsHtmlBlock(source.trimStart()) ? false : undefined),
  },
  renderer: { html: ({ text }) => showUnknownTags(text) },
});

/** A Markdown text in pieces that can be drawn one by one. */
export interface RenderedText {
  /** The HTML of each block. */
  blocks: string[];
  /** The beginning of the text that more text can't change, with its blocks and the link targets defined there. */
  settled: { text: string; blocks: number; links: TokensList['links'] };
}

const NOTHING: RenderedText = { blocks: [], settled: { text: '', blocks: 0, links: {} } };
/** The next words may still change the last two: a list goes on after a blank line. */
const OPEN_BLOCKS = 2;
/** How much text is read again because a formula or a tag before it may still be closed. */
const MAX_OPEN_LENGTH = 20_000;

export function renderText(text: string): RenderedText {
  return renderGrowingText(text, NOTHING);
}

/** Renders a text that has grown since `before`; only its end is read again. */
export function renderGrowingText(text: string, before: RenderedText): RenderedText {
  const source = text.replaceAll(/\r\n?/g, '\n');
  const { blocks, settled } = source.startsWith(before.settled.text) ? before : NOTHING;
  const lexer = new Lexer(marked.defaults);
  lexer.tokens.links = { ...settled.links };
  const tokens = lexer.lex(source.slice(settled.text.length));

  const rest = joinHtml(tokens);
  const closed = rest.slice(0, countClosed(rest));
  return {
    blocks: [...blocks.slice(0, settled.blocks), ...rest.map(render)],
    settled: {
      text: settled.text + closed.map(sourceOf).join(''),
      blocks: settled.blocks + closed.length,
      links: tokens.links,
    },
  };
}

function countClosed(blocks: Token[][]): number {
  const written = blocks.flatMap((block, at) => (block[0]?.type === 'space' ? [] : [at]));
  const open = written.at(-OPEN_BLOCKS) ?? 0;
  const unfinished = blocks.findIndex(block => isOpenFormula(sourceOf(block)) || isOpenHtml(block));
  if (unfinished < 0) return open;
  // What has been open for so long will hardly be closed, and reading it again costs more with every word.
  const waiting = blocks.slice(unfinished).reduce((length, block) => length + sourceOf(block).length, 0);
  return waiting < MAX_OPEN_LENGTH ? Math.min(unfinished, open) : open;
}

function render(block: Token[]): string {
  const html = marked.parser(block);
  return sourceOf(block).includes('<') ? closeTags(html) : html;
}

const sourceOf = (block: Token[]) => block.map(token => token.raw).join('');

const isOpenHtml = (block: Token[]) => block.some(({ type }) => type === 'html') && isOpen(sourceOf(block));

/** What stands between an HTML tag and its end belongs to one block, such as the text inside `<details>`. */
function joinHtml(tokens: Token[]): Token[][] {
  const blocks: Token[][] = [];
  for (let at = 0; at < tokens.length; at++) {
    const end = tokens[at]!.type === 'html' ? findHtmlEnd(tokens, at) : at;
    blocks.push(tokens.slice(at, end + 1));
    at = end;
  }
  return blocks;
}

/** Where the tags end that a block of HTML leaves open; there itself, when they never do. */
function findHtmlEnd(tokens: Token[], start: number): number {
  let html = tokens[start]!.raw;
  if (!isOpen(html)) return start;
  for (let at = start + 1; at < tokens.length; at++) {
    const { type, raw } = tokens[at]!;
    if (type !== 'html') continue;
    html += raw;
    if (!isOpen(html)) return at;
  }
  return start;
}
