/*
 * Checks the three-way merge of policies on lists written as short strings, which read turns into
 * policies for both the input and the expected result.
 */
import { expect, test } from 'vitest';
import type { SavedPolicy } from '../../shared/api/map.ts';
import { mergePolicies } from './mergePolicies.ts';

/** `a? words` may be looked up; without the question mark it is required. */
const read = (text: string): SavedPolicy[] =>
  text
    .split(',')
    .filter(Boolean)
    .map(entry => {
      // For `b? words` this gives the id b, the mark ? and the query words; an id is one character
      // long.
      const [, dataRefId, mark, query] = /^(\w)(\??) ?(.*)$/.exec(entry)!;
      return { dataRefId: dataRefId!, mode: mark ? 'on_demand' : 'required', query: query || null };
    });

test.each([
  ['an agent attaches while the user edits', 'a', 'a words', 'a,b', 'a words,b'],
  ['an agent changes what the user leaves', 'a,b', 'b,a', 'a,b? words', 'b? words,a'],
  ['both change one', 'a', 'a mine', 'a? theirs', 'a mine'],
  ['each removes one', 'a,b,c', 'b,c', 'a,b', 'b'],
  ['an agent removes what the user has edited', 'a', 'a mine', '', 'a mine'],
  ['both add the same', '', 'a mine', 'a?', 'a mine'],
])('%s', (_what, base, mine, theirs, merged) => {
  const versions = { base: read(base), mine: read(mine), theirs: read(theirs) };
  // Order counts: policies kept from mine come first, in its order, and those that only theirs has
  // added follow.
  expect(mergePolicies(versions)).toEqual(read(merged));
});
