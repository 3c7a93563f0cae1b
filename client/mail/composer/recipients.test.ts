/*
 * Pins how typed text becomes recipients: cutting it into people, telling when the last one is
 * complete, and adding them to a list without doubles.
 */
import { expect, test } from 'vitest';
import { addRecipients, isFinished, readRecipients } from './recipients.ts';

// An unclosed quote can't match the quoted half of `PIECES`, so it counts as an ordinary character
// and the comma after `"open` still parts.
test.each([
  ['a@x.example; b@x.example，c@x.example；', ['a@x.example', 'b@x.example', 'c@x.example']],
  ['林悦 <lin@x.example>, "Li, Wei" <li@x.example>', ['林悦 lin@x.example', 'Li, Wei li@x.example']],
  ['<a@x.example>', ['a@x.example']],
  ['"open, a@x.example', ['"open', 'a@x.example']],
  [' , ；', []],
])('%s names %j', (text, people) => {
  const found = readRecipients(text).map(({ name, address }) => [name, address].filter(Boolean).join(' '));
  expect(found).toEqual(people);
});

test('a sign between addresses finishes one, but not inside a quoted name', () => {
  // `"Li,` ends with a comma but holds one quote, an odd number, so the name is still open.
  const texts = ['a@x.example，', 'a@x.example; ', '"Li,', 'a@x.example', 'a@x.example, b'];
  expect(texts.map(isFinished)).toEqual([true, true, false, false, false]);
});

test('everybody is there once, under the name that was there first', () => {
  const people = [{ name: '林悦', address: 'a@x.example' }];
  expect(addRecipients(people, 'a@x.example, b@x.example')).toEqual([...people, { address: 'b@x.example' }]);
});
