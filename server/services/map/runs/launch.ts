import { listMounts, listMountsOf } from '../../../models/map/mounts.ts';
import { type Failure, failed } from '../../../shared/failed.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';

type Check = { success: true } | Failure;

/** The node that a job runs for when its start names none: there must be just one that it can be. */
export function onlyNodeOf(jobId: string): string | null {
  const mounts = listMountsOf('workflow', jobId);
  return mounts.length === 1 ? mounts[0]!.node_id : null;
}

/** Whether a job may be started for a node. */
export function validateMapLaunch(jobId: string, nodeId: string | null): Check {
  const isMounted = !nodeId || listMounts(nodeId, 'app', 'workflow').some(({ item_id: id }) => id === jobId);
  return isMounted ? { success: true } : failed('workflow or app must be mounted on this node');
}

/** Whether an agent may take over what is done for a node. */
export function validateReturnWorker(
  nodeId: string | null,
  returnToAgentId: string | null,
): { success: true; agentId: string | null } | Failure {
  if (!returnToAgentId) return { success: true, agentId: null };
  if (!nodeId) return failed('nodeId is required when returnToAgentId is set');
  const agentId = returnToAgentId.slice(returnToAgentId.indexOf(':') + 1);
  if (!parseAgentMd(agentId)) return failed('return Worker no longer exists', 'GONE');
  const isOnDuty = listMounts(nodeId, 'agent').some(({ item_id: id }) => id === agentId);
  return isOnDuty
    ? { success: true, agentId }
    : failed('return Worker must be a resident agent of this node', 'NOT_ON_DUTY');
}
