import { TEXT_TOKEN_BUDGET } from './records.ts';

/** Tokens of a text; null as long as nothing can count them. */
export type CountTokens = (text: string) => number | null;

/** Characters of a chunk whose tokens can't be counted: the budget at the usual share of Chinese text. */
const FALLBACK_WINDOW = 215;
const SMALLEST_WINDOW = 8;
const SMALLEST_OVERLAP = 4;
const MIN_CHUNK_CHARS = 20;
const SEPARATOR = '\n\n';

/** Cuts a text into pieces that the text model can read as a whole, between paragraphs where it can. */
export function chunkText(text: string, countTokens: CountTokens = () => null): string[] {
  const separatorTokens = countTokens(SEPARATOR);
  const canCount = separatorTokens !== null;
  const budget = canCount ? TEXT_TOKEN_BUDGET : FALLBACK_WINDOW;
  const separatorSize = separatorTokens ?? SEPARATOR.length;
  const measure = (part: string) => (canCount ? (countTokens(part) ?? part.length) : part.length);

  const chunks: string[] = [];
  let current: string[] = [];
  let size = 0;
  const close = () => {
    if (current.length > 0) chunks.push(current.join(SEPARATOR));
    current = [];
    size = 0;
  };
  for (const paragraph of paragraphsOf(text)) {
    const paragraphSize = measure(paragraph);
    if (paragraphSize > budget) {
      close();
      chunks.push(...cutParagraph(paragraph, paragraphSize, budget, measure));
      continue;
    }
    if (current.length > 0 && size + separatorSize + paragraphSize > budget) close();
    size += paragraphSize + (current.length > 0 ? separatorSize : 0);
    current.push(paragraph);
  }
  close();
  return chunks.filter(chunk => chunk.length >= MIN_CHUNK_CHARS);
}

function paragraphsOf(text: string): string[] {
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean);
}

/** Pieces of a long paragraph, each of which repeats a fifth of the one before it. */
function cutParagraph(
  paragraph: string,
  paragraphSize: number,
  budget: number,
  measure: (part: string) => number,
): string[] {
  const estimate = windowWithin(paragraph.length, paragraphSize, budget);
  const pieces: string[] = [];
  for (let start = 0; start < paragraph.length; ) {
    let window = estimate;
    let piece = paragraph.slice(start, start + window);
    for (let size = measure(piece); size > budget && window > SMALLEST_WINDOW; size = measure(piece)) {
      window = windowWithin(window, size, budget);
      piece = paragraph.slice(start, start + window);
    }
    pieces.push(piece.trim());
    start += Math.max(1, window - Math.max(SMALLEST_OVERLAP, Math.floor(window / 5)));
  }
  return pieces;
}

/** How many of so many characters are within the budget, if they are all alike. */
function windowWithin(characters: number, size: number, budget: number): number {
  return Math.max(SMALLEST_WINDOW, Math.floor((characters * budget) / size));
}
