import { getMount } from '../../../models/map/mounts.ts';
import { getTable } from '../../../models/mapTables/tables.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { validateMapLaunch, validateReturnWorker } from '../runs/launch.ts';
import { canMountDriveTable, getMountTableConfig } from '../structure/mounts.ts';
import type { StartWorkflow } from './runRow.ts';
import { type BatchRequest, startBatch } from './startBatch.ts';

interface DriveRequest extends Omit<BatchRequest, 'jobId' | 'nodeId' | 'outputMapping'> {
  /** What is mounted there knows how it works on the table; else the request says it, and nothing is written back. */
  mountId?: string | null;
  jobId?: string | null;
}

/** Runs a job that hangs on a node for rows of a table, as the user asks for it. */
export function driveTable(
  tableId: string,
  { mountId, jobId, ...request }: DriveRequest,
  startWorkflow: StartWorkflow,
): { batchId: string; total: number } {
  const table = getTable(tableId);
  const work = mountId ? workOfMount(mountId) : { jobId, nodeId: table?.node_id };
  if (!work.jobId) throw new Refusal(400, 'jobId or mountId required');
  const { nodeId = null } = work;
  for (const check of [
    validateMapLaunch(work.jobId, nodeId),
    validateReturnWorker(nodeId, request.returnToAgentId ?? null),
  ]) {
    if (!check.success) throw new Refusal(400, check.error, { code: check.code });
  }
  return startBatch(tableId, { ...request, ...work, jobId: work.jobId }, startWorkflow);

  function workOfMount(id: string) {
    const mount = getMount(id);
    if (!mount || !canMountDriveTable(mount, table)) {
      throw new Refusal(400, 'mount cannot drive this table');
    }
    return { jobId: mount.item_id, nodeId: mount.node_id, ...getMountTableConfig(mount, tableId) };
  }
}
