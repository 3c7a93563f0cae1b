import { expect, test } from 'vitest';
import { quoteLongNumbers } from './longNumbers.ts';

test('only whole numbers that would lose digits become texts', () => {
  const json = String.raw`{"order":12345678901234567,"note":"\"12345678901234567","list":[-9007199254740993,9007199254740991,6e23,0.12345678901234567]}`;
  expect(quoteLongNumbers(json)).toBe(
    json
      .replace('12345678901234567', '"12345678901234567"')
      .replace('-9007199254740993', '"-9007199254740993"'),
  );
});
