import { Lexer, Marked, type Token, type TokensList } from 'marked';
import { isOpenFormula, mathExtensions } from './math.ts';

/** The one renderer of the page: GitHub's Markdown with single line breaks kept, and formulas. */
const marked = new Marked({ gfm: true, breaks: true, extensions: mathExtensions });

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
    blocks: [...blocks.slice(0, settled.blocks), ...rest.map(block => marked.parser(block))],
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
  const formula = blocks.findIndex(block => isOpenFormula(sourceOf(block)));
  return formula < 0 ? open : Math.min(formula, open);
}

const sourceOf = (block: Token[]) => block.map(token => token.raw).join('');

/** What stands between an HTML tag and its end belongs to one block, such as the text inside `<details>`. */
function joinHtml(tokens: Token[]): Token[][] {
  const blocks: Token[][] = [];
  let depth = 0;
  for (const token of tokens) {
    if (depth > 0) blocks.at(-1)?.push(token);
    else blocks.push([token]);
    if (token.type === 'html') depth = Math.max(0, depth + openTags(token.raw));
  }
  return blocks;
}

function openTags(html: string): number {
  const tags = html.match(/<\/?(?:details|div|section|center|table|blockquote|ul|ol)\b/gi) ?? [];
  return tags.reduce((depth, tag) => depth + (tag.startsWith('</') ? -1 : 1), 0);
}
