/*
 * Pins the ink for hex and `hsl` colours; with saturation and lightness equal, hue alone turns it.
 */
import { expect, test } from 'vitest';
import { inkOn } from './colour.ts';

test.each([
  ['#5B6AD7', '#fff'],
  ['#fff', '#000'],
  ['#ffe', '#000'],
  ['#FFEB3B', '#000'],
  ['#000000', '#fff'],
  ['hsl(80, 55%, 52%)', '#000'],
  ['hsl(230, 55%, 52%)', '#fff'],
  ['hsl(0, 55%, 52%)', '#fff'],
])('letters on %s are %s', (colour, ink) => {
  expect(inkOn(colour)).toBe(ink);
});
