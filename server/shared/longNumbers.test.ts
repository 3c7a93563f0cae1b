import { expect, test } from 'vitest';
import { parseExactly, parseToPassOn } from './longNumbers.ts';

const JSON_TEXT = String.raw`{"order":12345678901234567,"note":"\"12345678901234567","list":[-9007199254740993,9007199254740991,6e23,0.5]}`;

test('only whole numbers that would lose digits become texts', () => {
  expect(parseExactly(JSON_TEXT)).toEqual({
    order: '12345678901234567',
    note: '"12345678901234567',
    list: ['-9007199254740993', 9007199254740991, 6e23, 0.5],
  });
});

test('what is only passed on is written as it was', () => {
  expect(JSON.stringify(parseToPassOn(JSON_TEXT))).toBe(JSON_TEXT.replace('6e23', '6e+23'));
});
