/*
 * Holds two functions to tables of cases: one cuts a question into the words worth searching for,
 * the other picks the places that fit those words best.
 */
import { expect, test } from 'vitest';
import { bestPlaces, searchWords } from './searchWords.ts';

test.each([
  ['How do I upgrade C++ ("the hard way")?', ['upgrade', 'c++', 'hard', 'way']],
  ['如何升级系统？', ['升级', '系统']],
  ['什么是？', ['什么', '是']],
  ['node.js 如何升级node.js', ['node.js', '升级']],
])('the words of %s', (question, words) => {
  expect(searchWords(question)).toEqual(words);
});

test.each([
  ['all of a few words', 'blue kettle', [[0], [0, 1], [1]], [1]],
  ['nothing where one of them is missing', 'blue kettle', [[0], [0]], []],
  ['all words of a question that stand anywhere', '升级系统设置', [[1], [1, 2], []], [1]],
  ['most of them; common ones count little', 'how to fix a blue kettle', [[0], [0, 1, 2], [0, 3], [0]], [1]],
])('finds %s', (_, text, words, found) => {
  // Each inner list holds the numbers of the words found at one place; `at` keeps that place's
  // position, by which the results are compared.
  const places = words.map((words, at) => ({ words, at }));
  expect(bestPlaces(text, places).map(({ at }) => at)).toEqual(found);
});
