/*
 * Brings the answer of finished work into its row and returns the End with which the request can
 * be settled. The values are worked out first, then the newest facts are fetched, and only then is
 * the row checked and updated. Failures in these steps are returned as text, not thrown.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { syncAnew } from '../twinReplica/index.ts';
import type { Begun } from './beginning.ts';
import type { Collaborators } from './collaborators.ts';
import { isOutdated } from './outdated.ts';
import { outputValues } from './outputValues.ts';
import type { End } from './settle.ts';

/** Writes into the row what the work has answered, if the request says where it belongs. */
export async function writeBack(
  begun: Begun,
  output: unknown,
  { getRow, getTable, updateRow }: Collaborators['tables'],
): Promise<End> {
  const { twinId, request, row } = begun;
  const { outputMapping } = request.input;
  // Without a mapping there is nothing to write, and the empty End counts as completed work.
  if (!isRecord(outputMapping) || Object.keys(outputMapping).length === 0) return {};
  const resultFactIds: string[] = [];
  try {
    const values = outputValues(output, outputMapping as Record<string, string>);
    // Whoever has changed the row meanwhile should be heard first.
    await syncAnew(twinId).catch(() => {});
    const table = getTable(row.table_id);
    // Looked up after the sync, which may have brought news of the row.
    if (!getRow(row.id) || !table) return { failure: 'ROW_NOT_FOUND' };
    if (isOutdated(begun, table)) return { failure: RUN_FAULTS.rowChanged };
    const sent = await updateRow(row.id, values, `agent:team:${request.requestId}`);
    // Kept before the conflict is looked at, so a failed End can still name the fact that was
    // made.
    if (sent.factId) resultFactIds.push(sent.factId);
    return {
      resultFactIds,
      ...(sent.syncStatus === 'conflict' && { failure: sent.error || '执行写回冲突' }),
    };
  } catch (error) {
    return { resultFactIds, failure: messageOf(error) };
  }
}
