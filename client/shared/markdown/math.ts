import type { TokenizerAndRendererExtension } from 'marked';

interface Formula {
  name: string;
  level: 'block' | 'inline';
  /** Where a paragraph or a run of text ends, because a formula may begin. */
  start: string;
  pattern: RegExp;
  isDisplay: boolean;
}

const DOLLARS = /^\$\$([\s\S]+?)\$\$/;
const BRACKET = /^\\\[([\s\S]+?)\\\]/;

/** "$5 and $10" is no formula: neither dollar touches a blank inside or a digit outside. */
const SINGLE_DOLLAR = /^\$(?![\s\d])((?:\\[\s\S]|[^$\n\\])+?)(?<![\s\\])\$(?!\d)/;

const FORMULAS: Formula[] = [
  { name: 'mathBlockDollars', level: 'block', start: '$$', pattern: DOLLARS, isDisplay: true },
  { name: 'mathBlockBracket', level: 'block', start: '\\[', pattern: BRACKET, isDisplay: true },
  { name: 'mathInlineDollars', level: 'inline', start: '$$', pattern: DOLLARS, isDisplay: true },
  { name: 'mathInlineBracket', level: 'inline', start: '\\[', pattern: BRACKET, isDisplay: true },
  {
    name: 'mathInlineParen',
    level: 'inline',
    start: '\\(',
    pattern: /^\\\(([\s\S]+?)\\\)/,
    isDisplay: false,
  },
  { name: 'mathInlineDollar', level: 'inline', start: '$', pattern: SINGLE_DOLLAR, isDisplay: false },
];

/** Marks formulas in Markdown; their source becomes the text of an element that `typeset` draws. */
export const mathExtensions: TokenizerAndRendererExtension[] = FORMULAS.map(
  ({ name, level, start, pattern, isDisplay }) => ({
    name,
    level,
    start: source => {
      const at = source.indexOf(start);
      return at < 0 ? undefined : at;
    },
    tokenizer(source) {
      const match = pattern.exec(source);
      if (!match) return;
      const [raw, inner = ''] = match;
      return { type: name, raw, text: name === 'mathInlineDollar' ? inner : inner.trim() };
    },
    renderer: ({ text }) =>
      `<span class="math" data-math="${isDisplay ? 'display' : 'inline'}">${escapeHtml(text)}</span>`,
  }),
);

/** A display formula that has begun and may still be written to its end. */
export function isOpenFormula(source: string): boolean {
  return /^\s*(?:\$\$(?![\s\S]+?\$\$)|\\\[(?![\s\S]+?\\\]))/.test(source);
}

function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
