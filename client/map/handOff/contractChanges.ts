import type { ContractSuggestion, HandOffCard, NodeContract } from '../../../server/shared/records/map.ts';
import { contractEntry } from '../contract.ts';

/** One thing that a node takes from the node before it. */
export type HandOff = HandOffCard['handoffs'][number];

type Suggested = Pick<ContractSuggestion, 'tableId' | 'state'>;

/**
 * The entry that a hand-off stands for. One without a state is shown with that of the finished rows, so it is looked for
 * second.
 */
function entryOf({ consumes }: NodeContract, { tableId, state }: Pick<HandOff, 'tableId' | 'state'>) {
  const entries = consumes.filter(entry => entry.tableId === tableId);
  return entries.find(entry => (entry.state ?? null) === state) ?? entries.find(entry => !entry.state);
}

export function withState(contract: NodeContract, handOff: HandOff, state: string): NodeContract {
  const changed = entryOf(contract, handOff);
  const consumes = contract.consumes.map(entry => (entry === changed ? { ...entry, state } : entry));
  return { ...contract, consumes };
}

export function withoutHandOff(contract: NodeContract, handOff: HandOff): NodeContract {
  const removed = entryOf(contract, handOff);
  return { ...contract, consumes: contract.consumes.filter(entry => entry !== removed) };
}

export const withSuggested = (contract: NodeContract, suggestion: Suggested): NodeContract => ({
  ...contract,
  consumes: [...contract.consumes, contractEntry(suggestion.tableId, suggestion.state)],
});

export const withDismissed = (contract: NodeContract, suggestion: Suggested): NodeContract => ({
  ...contract,
  dismissed: [
    ...contract.dismissed,
    { kind: 'consumes', ...contractEntry(suggestion.tableId, suggestion.state) },
  ],
});
