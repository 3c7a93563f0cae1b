/*
 * Checks which entry of a contract a hand-off stands for, and what becomes of a suggestion.
 * Changing the state and removing the hand-off have to agree on that entry.
 */
import { expect, test } from 'vitest';
import type { NodeContract } from '../../../server/shared/records/map.ts';
import { type HandOff, withDismissed, withoutHandOff, withState, withSuggested } from './contractChanges.ts';

const contract = (...consumes: NodeContract['consumes']): NodeContract => ({
  consumes,
  produces: [{ tableId: 'own' }],
  dismissed: [],
});
const handOff = (tableId: string, state: string | null) => ({ tableId, state }) as HandOff;

// The last column is the index of the entry that is meant. With the state 'Done', the exact match
// at 1 wins over the open entry at 0; where only 'New' is left, nothing matches and the index is
// -1.
test.each([
  ['the one with its state', [{ tableId: 'a' }, { tableId: 'a', state: 'Done' }], 'Done', 1],
  ['one that leaves the state open', [{ tableId: 'b' }, { tableId: 'a' }], 'Done', 1],
  ['one without any state', [{ tableId: 'a', state: 'Done' }, { tableId: 'a' }], null, 1],
  ['none that was changed meanwhile', [{ tableId: 'a', state: 'New' }], 'Done', -1],
])('a hand-off stands for %s', (_what, consumes, state, at) => {
  const changed = withState(contract(...consumes), handOff('a', state), 'Ready');
  // No contract above has the state 'Ready', so where it turns up is the entry that was changed.
  expect(changed.consumes.findIndex(entry => entry.state === 'Ready')).toBe(at);
  const left = withoutHandOff(contract(...consumes), handOff('a', state));
  // With -1 the filter drops nothing, so the contract must come back unchanged.
  expect(left).toEqual(contract(...consumes.filter((_, index) => index !== at)));
});

test('a suggestion becomes a hand-off, or is not made again', () => {
  const suggestion = { tableId: 'a', state: null };
  expect(withSuggested(contract(), suggestion).consumes).toEqual([{ tableId: 'a' }]);
  expect(withDismissed(contract(), suggestion).dismissed).toEqual([{ kind: 'consumes', tableId: 'a' }]);
});
