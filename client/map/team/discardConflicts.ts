import { api } from '../../shared/api/index.ts';
import { isRefusedWith } from '../../shared/api/request.ts';

/** Gives up what the team has refused of some rows, with what was then written on it and is refused as well. */
export async function discardConflicts(twinId: string, entityKeys: string[]): Promise<void> {
  const read = async () =>
    (await api.getTeamTwinOutbox(twinId)).items.filter(
      ({ fact, status }) => status === 'conflict' && entityKeys.includes(fact.entityKey),
    );
  for (let refused = await read(); refused.length > 0; refused = await read()) {
    for (const { factId } of refused) {
      await api.discardTeamTwinConflict(twinId, factId).catch(error => {
        if (!isRefusedWith(error, 'CONFLICT_GONE')) throw error;
      });
    }
  }
}
