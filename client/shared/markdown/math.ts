import type { TokenizerAndRendererExtension, Tokens } from 'marked';

/** Signs around a formula. What is longer than this between them is no formula, but text with such signs in it. */
const MAX_LENGTH = 5000;

interface Formula {
  raw: string;
  text: string;
  isDisplay: boolean;
}

/** "$5 and $10" is no formula: neither dollar touches a blank inside or a digit outside. */
const SINGLE_DOLLAR = /^\$(?![\s\d])((?:\\[\s\S]|[^$\n\\])+?)(?<![\s\\])\$(?!\d)/;

/** The formula that a text begins with; one without a letter or a digit is only signs. */
function readFormula(source: string): Formula | null {
  const formula = readSigns(source);
  return formula && /[\p{L}\p{N}]/u.test(formula.text) ? formula : null;
}

function readSigns(source: string): Formula | null {
  if (source.startsWith('$$')) return readBetween(source, '$$', '$$', true);
  if (source.startsWith('\\[')) return readBetween(source, '\\[', '\\]', true);
  if (source.startsWith('\\(')) return readBetween(source, '\\(', '\\)', false);
  const [raw, text] = SINGLE_DOLLAR.exec(source.slice(0, MAX_LENGTH)) ?? [];
  return raw && text ? { raw, text, isDisplay: false } : null;
}

function readBetween(source: string, start: string, end: string, isDisplay: boolean): Formula | null {
  const at = source.slice(0, MAX_LENGTH).indexOf(end, start.length + 1);
  if (at < 0) return null;
  return { raw: source.slice(0, at + end.length), text: source.slice(start.length, at).trim(), isDisplay };
}

/** A display formula at the beginning of a line ends the paragraph before it. */
const LINE_START = /\n {0,3}(?=\$\$|\\\[)/g;
const CODE = /(?<!`)(`+)[^`](?:[\s\S]*?[^`])??\1(?!`)/g;

function findBlockFormula(source: string): number | undefined {
  const blank = source.search(/\n[^\S\n]*\n/);
  const paragraph = blank < 0 ? source : source.slice(0, blank);
  for (const { 0: gap, index } of paragraph.matchAll(LINE_START)) {
    const at = index + gap.length;
    if (readFormula(source.slice(at)) && !isInCode(paragraph, at)) return index + 1;
  }
}

/** The library hands over a paragraph without its first character, which may be the sign that begins code. */
function isInCode(paragraph: string, at: number): boolean {
  const holds = (text: string, at: number) =>
    [...text.matchAll(CODE)].some(code => code.index < at && at < code.index + code[0].length);
  return holds(paragraph, at) || holds(`\`${paragraph}`, at + 1);
}

/** Text ends by itself before a backslash. */
function findInlineFormula(source: string): number | undefined {
  const at = source.indexOf('$');
  return at < 0 ? undefined : at;
}

const renderer = ({ text, isDisplay }: Tokens.Generic) =>
  `<span class="math" data-math="${isDisplay ? 'display' : 'inline'}">${escapeHtml(text)}</span>`;

/** Marks formulas in Markdown; their source becomes the text of an element that `typeset` draws. */
export const mathExtensions: TokenizerAndRendererExtension[] = [
  {
    name: 'mathBlock',
    level: 'block',
    start: findBlockFormula,
    tokenizer(source) {
      const [gap] = /^ {0,3}/.exec(source)!;
      const formula = /^ {0,3}(?:\$\$|\\\[)/.test(source) && readFormula(source.slice(gap.length));
      return formula ? { type: 'mathBlock', ...formula, raw: gap + formula.raw } : undefined;
    },
    renderer,
  },
  {
    name: 'mathInline',
    level: 'inline',
    start: findInlineFormula,
    tokenizer(source) {
      const formula = readFormula(source);
      return formula ? { type: 'mathInline', ...formula } : undefined;
    },
    renderer,
  },
];

/** A display formula that has begun and may still be written to its end. */
export function isOpenFormula(source: string): boolean {
  const text = source.trimStart();
  return text.length < MAX_LENGTH && /^(?:\$\$|\\\[)/.test(text) && !readFormula(text);
}

function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
