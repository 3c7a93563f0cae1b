import { searchable } from './searchable.ts';
import { wordSegments } from './wordSegments.ts';

/** Scripts that are written without blanks between the words. */
const UNPARTED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
const EDGES =
  /^[¿¡"'“”‘’「『（(]+|(?<![?!.,;:"'“”‘’」』）)？！。，；：、…])[?!.,;:"'“”‘’」』）)？！。，；：、…]+$/g;

/** Words that questions are made of, and that stand in every text. */
const SAYING_NOTHING = new Set(
  `a an and are as at be by can did do does for from how i in is it me must my of on or our should that the there this
  to was we were what when where which who why will with you your
  的 了 是 在 和 与 或 吗 呢 我 你 请 请问 如何 怎么 怎样 怎么办 什么 为什么 哪里 哪些 哪个 多少 是否 可以`.split(
    /\s+/,
  ),
);

/** The words of a text that say what is searched for, each once and in small letters. */
export function searchWords(question: string): string[] {
  const words = searchable(question)
    .split(/\s+/)
    .flatMap(part => (UNPARTED.test(part) ? parted(part) : [part.replace(EDGES, '') || part]));
  const unique = [...new Set(words.filter(Boolean))];
  const telling = unique.filter(word => !SAYING_NOTHING.has(word));
  return telling.length > 0 ? telling : unique;
}

const parted = (text: string): string[] =>
  wordSegments(text)
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);

/** So many words are meant, each of them; more are a question. */
const FEW = 4;

/** A place in which words of a text stand, by their numbers. */
interface Place {
  words: readonly number[];
}

/**
 * The places that fit a text best: those with all of its words. In a question, words that stand nowhere don't count; and
 * where no place has all the others, more than half of what they weigh is enough: a word that stands in many places says
 * little.
 */
export function bestPlaces<Found extends Place>(text: string, places: Found[]): Found[] {
  const counts = new Map<number, number>();
  for (const { words } of places) for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1);
  const parts = text.trim().split(/\s+/).length;
  const isQuestion = parts > FEW || parts === 1;
  const wanted = isQuestion ? counts.size : searchWords(text).length;
  const complete = places.filter(({ words }) => words.length > 0 && words.length === wanted);
  if (complete.length > 0 || !isQuestion) return complete;
  const weigh = (words: Iterable<number>) =>
    [...words].reduce((sum, word) => sum + Math.log(1 + places.length / counts.get(word)!), 0);
  const half = weigh(counts.keys()) / 2;
  return places
    .map(place => ({ place, weight: weigh(place.words) }))
    .filter(({ weight }) => weight > half + 1e-9)
    .sort((a, b) => b.weight - a.weight)
    .map(({ place }) => place);
}
