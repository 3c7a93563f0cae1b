import type { KnowledgeSnapshot } from '../shared/records/nodeKnowledge.ts';
import { queryGet } from './db.ts';
import { getExecution } from './jobExecutions.ts';
import { readRecord } from './jsonColumns.ts';

/** What a run at a node knows: that of a job, or of a trigger that has woken the agent on duty there. */
export function getSnapshot(
  runId: string | null | undefined,
  nodeId: string | null | undefined,
): KnowledgeSnapshot | null {
  if (!runId || !nodeId) return null;
  const run = getExecution(runId);
  const context = run ? run.context : readFire(runId);
  return context?.nodeId === nodeId ? validSnapshot(context.knowledge, nodeId) : null;
}

function readFire(id: string): { nodeId?: string; knowledge: unknown } | null {
  const fire = queryGet<{ nodeId: string; json: string | null }>(
    'SELECT node_id AS nodeId, knowledge_json AS json FROM hook_fires WHERE id = ?',
    [id],
  );
  return fire && { nodeId: fire.nodeId, knowledge: readRecord(fire.json) };
}

/** A damaged snapshot, or one of another release, counts for nothing. */
export function validSnapshot(stored: unknown, nodeId?: string): KnowledgeSnapshot | null {
  const snapshot = stored as Partial<KnowledgeSnapshot> | null | undefined;
  const isValid =
    snapshot?.schemaVersion === 1 &&
    (nodeId === undefined || snapshot.nodeId === nodeId) &&
    ['disabled', 'ready', 'error'].includes(snapshot.status ?? '') &&
    typeof snapshot.promptBlock === 'string' &&
    [snapshot.policies, snapshot.required, snapshot.onDemand].every(Array.isArray);
  return isValid ? (snapshot as KnowledgeSnapshot) : null;
}
