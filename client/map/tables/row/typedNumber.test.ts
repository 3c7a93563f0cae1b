/*
 * Checks the reading of typed numbers through `plainNumber` alone, with signs, currencies and
 * digits of several scripts.
 */
import { expect, test } from 'vitest';
import { plainNumber } from './typedNumber.ts';

test('a number is read as it was meant, or not at all', () => {
  // `null` stands for a text that has to come back unchanged. One point before three digits is a
  // decimal point, so `1.250` is 1.25, while the repeated one in `1.250.000` must part thousands.
  const cases: [typed: string, meant: number | null][] = [
    ['12', 12],
    ['12,50', 12.5],
    ['12.50', 12.5],
    ['1.250', 1.25],
    ['0,125', 0.125],
    ['1234,567', 1234.567],
    [',5', 0.5],
    ['1e-3', 0.001],
    ['1.250,00 €', 1250],
    ['$1,250.00', 1250],
    ['-€ 3', -3],
    ['CHF 1’250.50', 1250.5],
    ['￥1，250.5', 1250.5],
    ['1250元', 1250],
    ['1,250,000', 1_250_000],
    ['1.250.000', 1_250_000],
    ['12,34,567.8', 1_234_567.8],
    ['1\u00a0250\u202f000,5', 1_250_000.5],
    ['−3', -3],
    ['－１２．５', -12.5],
    ['12。5', 12.5],
    ['١٢', 12],
    ['\u200e42 ', 42],
    ...['1,250', '1,250 €', '5e', '5²', '12 50', '1,25,0', '1.2.3', '12万', '12%', '5 MIO', '3-', '+-3'].map(
      (unclear): [string, null] => [unclear, null],
    ),
  ];
  for (const [typed, meant] of cases) {
    const plain = plainNumber(typed);
    // Compared as numbers, since the text may keep a bare point at its end: `1.250.000` becomes
    // `1250000.`.
    if (meant === null) expect(plain).toBe(typed);
    else expect(Number(plain), typed).toBe(meant);
  }
  expect(plainNumber(' ')).toBe('');
});
