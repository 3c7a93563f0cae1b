/*
 * Compares the canonical text of JSON values with exact strings, and checks that values outside
 * JSON are refused rather than dropped or turned into null.
 */
import { expect, test } from 'vitest';
import { canonicalStringify } from './index.ts';

test.each([
  [{ b: 1, a: [true, null, 'x'] }, '{"a":[true,null,"x"],"b":1}'],
  // Names go by their UTF-16 units, where a character above U+FFFF comes before U+E000.
  [
    { '\u{1F600}': 1, '\uE000': 2, b: 3, B: 4, a: 5, 10: 6, 9: 7 },
    '{"10":6,"9":7,"B":4,"a":5,"b":3,"\u{1F600}":1,"\uE000":2}',
  ],
  [[1.0, -0, 1e21, 1e20, 0.000001, 1e-7, 1.5e-7], '[1,0,1e+21,100000000000000000000,0.000001,1e-7,1.5e-7]'],
  ['\t"é\u001f\u2028', '"\\t\\"é\\u001f\u2028"'],
  [JSON.parse('{"__proto__":1,"constructor":2}'), '{"__proto__":1,"constructor":2}'],
])('writes %j in its one form', (value, text) => {
  expect(canonicalStringify(value)).toBe(text);
  // The text must survive being read and written again, even where the value has changed on the
  // way, as -0 has to 0.
  expect(canonicalStringify(JSON.parse(text))).toBe(text);
});

test.each([Number.NaN, Infinity, { a: undefined }, [undefined], new Array(1), new Date(0), new Map(), 1n])(
  'refuses %s, which JSON has no word for',
  value => {
    // Wrapped in a list, so the refusal has to come from an inner value too.
    expect(() => canonicalStringify([value])).toThrow('INVALID_JSON_VALUE');
  },
);
