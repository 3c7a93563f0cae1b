/*
 * Checks that an agent gets the same colour with or without a prefix before its id, and that a
 * business may have nothing but a plain hex colour.
 */
import { expect, test } from 'vitest';
import { agentSwatch, businessColour } from './colours.ts';

test.each([
  ['agent-001', '#4E917A'],
  ['crewai:agent-001', '#4E917A'],
  ['', '#5B6AD7'],
])('the agent "%s" has one colour', (id, colour) => {
  expect(agentSwatch(id)).toBe(colour);
});

test.each([
  ['#5B6AD7', '#5B6AD7'],
  ['#abc', '#abc'],
  ['url(https://example.com/a)', undefined],
  ['#5B6AD7;background:url(/a)', undefined],
  [null, undefined],
])('a business may have the colour %s', (colour, used) => {
  expect(businessColour(colour)).toBe(used);
});
