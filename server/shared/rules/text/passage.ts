import { searchable } from './searchable.ts';
import { searchWords } from './searchWords.ts';

/** How much of what stands before the found words is shown: a third of all. */
const BEFORE = 3;

/**
 * So many characters of a text as can be shown, from its beginning or from where it holds what was searched for: the
 * whole query, or else its longest word.
 */
export function passageOf(stored: string, query: string, length: number): string {
  const text = stored.normalize('NFC');
  const lower = text.toLowerCase();
  const wanted = [searchable(query.trim()), ...searchWords(query).sort((a, b) => b.length - a.length)];
  const found = wanted.find(words => words && lower.includes(words)) ?? '';
  const at = lower.indexOf(found);
  if (at + found.length <= length) return text.slice(0, length);
  const start = at - Math.floor(length / BEFORE);
  // No word is cut in two, where there are blanks.
  const begin = start + (/^\S{0,20}\s/.exec(text.slice(start, at))?.[0].length ?? 0);
  return `…${text.slice(begin, begin + length - 1)}`;
}
