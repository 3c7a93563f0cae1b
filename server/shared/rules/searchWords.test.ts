/*
 * Checks how a question is cut into words and which places answer it.
 */
import { expect, test } from 'vitest';
import { bestPlaces, searchWords } from './searchWords.ts';

test.each([
  ['How do I upgrade C++ ("the hard way")?', ['how', 'do', 'i', 'upgrade', 'c++', 'the', 'hard', 'way']],
  ['如何升级系统？', ['如何', '升级', '系统']],
  ['node.js 如何升级node.js', ['node.js', '如何', '升级']],
])('the words of %s', (question, words) => {
  expect(searchWords(question)).toEqual(words);
});

// In the third row word 0 weighs ln 2 and each other ln 5, about 5.52 together; place 1 has 3.91,
// above half, and place 2 only 2.30.
test.each([
  ['all words', [[0], [0, 1], [1]], [1]],
  ['all words that stand anywhere', [[0], [0, 2], []], [1]],
  ['most of the words, of which common ones count little', [[0], [0, 1, 2], [0, 3], [0]], [1]],
  ['nothing where each has one of two', [[0], [1]], []],
])('a question is answered by the places with %s', (_, words, found) => {
  const places = words.map((words, at) => ({ words, at }));
  expect(bestPlaces(places).map(({ at }) => at)).toEqual(found);
});
