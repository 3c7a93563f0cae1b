import type { KnowledgePolicy, NodeContract } from '../../server/shared/records/map.ts';
import { api, isRefusedWith } from '../shared/api/index.ts';
import type { SavedPolicy } from '../shared/api/map.ts';
import { mergePolicies } from './knowledge/mergePolicies.ts';

// What is saved whole is changed as it stands now, whoever has changed it since the user has seen it.

export const changeContract = (nodeId: string, change: (contract: NodeContract) => NodeContract) =>
  untilSeen(async () => {
    const { contract } = await api.getMapNodeContract(nodeId);
    return api.putMapNodeContract(nodeId, change(contract), contract);
  });

/** The user has made `mine` of `base`. */
export const changeKnowledge = (nodeId: string, base: KnowledgePolicy[], mine: SavedPolicy[]) =>
  untilSeen(async () => {
    const { policies: theirs } = await api.getMapNodeKnowledge(nodeId);
    return api.putMapNodeKnowledge(nodeId, mergePolicies({ base, mine, theirs }), theirs);
  });

async function untilSeen<Answer>(save: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await save();
    } catch (error) {
      if (!isRefusedWith(error, 'NODE_CHANGED')) throw error;
    }
  }
}
