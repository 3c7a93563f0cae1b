/** Scripts that are written without blanks between the words. */
const UNPARTED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
const EDGES = /^[¿¡"'“”‘’「『（(]+|[?!.,;:"'“”‘’」』）)？！。，；：、…]+$/g;

const segmenter = new Intl.Segmenter('zh', { granularity: 'word' });

/** The words of a question, each once and in small letters. */
export function searchWords(question: string): string[] {
  const words = question
    .toLowerCase()
    .split(/\s+/)
    .flatMap(part => (UNPARTED.test(part) ? parted(part) : [part.replace(EDGES, '') || part]));
  return [...new Set(words.filter(Boolean))];
}

const parted = (text: string): string[] =>
  Array.from(segmenter.segment(text))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);

/** A place in which words of a question stand, by their numbers. */
interface Place {
  words: readonly number[];
}

/**
 * The places that answer a question: those with all of its words, but for words that stand nowhere. Where there are none,
 * those with more than half of what the words weigh; a word that stands in many places says little.
 */
export function bestPlaces<Found extends Place>(places: Found[]): Found[] {
  const counts = new Map<number, number>();
  for (const { words } of places) for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1);
  const complete = places.filter(({ words }) => words.length > 0 && words.length === counts.size);
  if (complete.length > 0) return complete;
  const weigh = (words: Iterable<number>) =>
    [...words].reduce((sum, word) => sum + Math.log(1 + places.length / counts.get(word)!), 0);
  const half = weigh(counts.keys()) / 2;
  return places
    .map(place => ({ place, weight: weigh(place.words) }))
    .filter(({ weight }) => weight > half + 1e-9)
    .sort((a, b) => b.weight - a.weight)
    .map(({ place }) => place);
}
