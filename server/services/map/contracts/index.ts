import type {
  ContractSuggestion,
  NodeContract,
  NodeStatus,
  WiringEntry,
} from '../../../shared/records/map.ts';
import { getContract } from '../nodes.ts';
import { readFacts } from './facts.ts';
import { statusOf } from './status.ts';
import { suggestFor } from './suggestions.ts';

export { edgeContract, flow } from './flow.ts';
export { allStatus } from './status.ts';

/** What a node has agreed on with those around it, and what has come of that. */
export function describeContract(nodeId: string): {
  contract: NodeContract;
  suggestions: ContractSuggestion[];
  wiring: WiringEntry[];
  status: NodeStatus;
} {
  const facts = readFacts();
  return {
    contract: getContract(nodeId),
    suggestions: suggestFor(nodeId, facts),
    wiring: facts.wiringOf(nodeId),
    status: statusOf(nodeId, facts),
  };
}
