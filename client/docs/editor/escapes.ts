import { linesInCode } from '../../../server/shared/rules/text/codeFence.ts';

/** A sign that Markdown could take for its own. */
const ESCAPED = /\\(?=[!-/:-@[-`{-~])(.)/g;
const ESCAPED_ADDRESS = /\b(https?)\\:(\/\/[!-;=?-~]*[\w/#=&-])/g;
/** Markdown would take what stands right behind it into the address. */
const JOINED_ADDRESS = new RegExp(`${ESCAPED_ADDRESS.source}(?=[^\\0-\\x7f])`, 'g');
/** Of a list, each has to be read a few times. */
const MOST_LINES = 200;

/**
 * Leaves out the escapes without which a text still reads the same. Editors write one before every sign that may mean
 * something somewhere; neither a search nor an agent then finds what people have typed. `reading` answers how the editor
 * writes what it reads in a text.
 */
export function withoutEscapes(escaped: string, reading: (text: string) => string): string {
  if (!escaped.match(ESCAPED)) return escaped;
  const shorter = shorten(escaped, reading);
  return reading(shorter) === reading(escaped) ? shorter : escaped;
}

function shorten(escaped: string, reading: (text: string) => string): string {
  const text = enclose(escaped, JOINED_ADDRESS);
  const lines = text.split('\n');
  if (lines.length === 1) return enclose(plainLine(text, reading), ESCAPED_ADDRESS);
  const plain = text.replace(ESCAPED, '$1');
  if (reading(plain) === escaped) return plain;
  const isCode = linesInCode(lines);
  let left = MOST_LINES;
  const byLine = lines.map((line, at) =>
    isCode[at] || !line.match(ESCAPED) || left-- <= 0 ? line : plainLine(line, reading),
  );
  const shorter = byLine.join('\n');
  return enclose(reading(shorter) === escaped ? shorter : text, ESCAPED_ADDRESS);
}

const enclose = (text: string, address: RegExp): string =>
  text.replace(address, (_, start, rest) => `<${start}:${rest.replaceAll('\\', '')}>`);

/** Escaped bars part the cells of a table. */
function plainLine(line: string, reading: (text: string) => string): string {
  const indent = /^\s*/.exec(line)![0];
  const words = line.slice(indent.length);
  const read = reading(words);
  const without = (left: Set<number>) =>
    words.replace(ESCAPED, (whole, sign, at) => (left.has(at) ? sign : whole));
  const left = new Set<number>();

  function tryWithout(some: number[]): void {
    const next = new Set([...left, ...some]);
    if (reading(without(next)) === read) for (const at of some) left.add(at);
    else if (some.length > 1) {
      const half = some.length >> 1;
      tryWithout(some.slice(0, half));
      tryWithout(some.slice(half));
    }
  }
  tryWithout([...words.matchAll(ESCAPED)].filter(({ 1: sign }) => sign !== '|').map(({ index }) => index));
  return indent + without(left);
}
