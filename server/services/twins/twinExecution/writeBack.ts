import { hasForeignChange } from '../../../models/twins/facts.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { identity } from '../identity.ts';
import { syncAnew } from '../twinReplica/index.ts';
import type { Collaborators } from './collaborators.ts';
import { outputValues } from './outputValues.ts';
import type { End } from './settle.ts';

interface Result {
  twinId: string;
  request: TwinRequest;
  rowId: string;
  /** The last fact that the work began with. */
  since: number;
  output: unknown;
}

/** Writes into the row what the work has answered, if the request says where it belongs. */
export async function writeBack(
  { twinId, request, rowId, since, output }: Result,
  { updateRow }: Collaborators['tables'],
): Promise<End> {
  const { outputMapping } = request.input;
  if (!isRecord(outputMapping) || Object.keys(outputMapping).length === 0) return {};
  const resultFactIds: string[] = [];
  try {
    const values = outputValues(output, outputMapping as Record<string, string>);
    // Whoever has changed the row meanwhile should be heard first.
    await syncAnew(twinId).catch(() => {});
    if (hasForeignChange(twinId, request.entityKey, since, identity()?.instanceId ?? '')) {
      return { failure: RUN_FAULTS.rowChanged };
    }
    const sent = await updateRow(rowId, values, `agent:team:${request.requestId}`);
    if (sent.factId) resultFactIds.push(sent.factId);
    return {
      resultFactIds,
      ...(sent.syncStatus === 'conflict' && { failure: sent.error || '执行写回冲突' }),
    };
  } catch (error) {
    return { resultFactIds, failure: messageOf(error) };
  }
}
