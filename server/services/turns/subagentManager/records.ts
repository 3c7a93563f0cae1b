import type { SubagentSpec, SubagentStatus } from '../../../runtime/tools/agents/subagentTypes.ts';

const COMPLETED_RETENTION_MS = 10 * 60_000;

/** A background sub-agent, from its start until nobody can ask for it any more. */
export interface SubagentRecord {
  id: string;
  spec: SubagentSpec;
  /** Aborting it cancels the sub-agent. */
  controller: AbortController;
  parentAgentId: string;
  parentTaskId: string | null;
  status: SubagentStatus;
  /** The answer, or what went wrong. */
  output: string;
  /** Settles once the sub-agent has ended and its result was delivered; never rejects. */
  promise: Promise<unknown>;
  /** The result goes to the parent by itself, instead of waiting for its join. */
  autoDeliver: boolean;
  joined: boolean;
  deliveryFailed: boolean;
}

/** By parent agent and id. */
const records = new Map<string, Map<string, SubagentRecord>>();

export function addRecord(record: SubagentRecord): void {
  const own = records.get(record.parentAgentId) ?? new Map();
  records.set(record.parentAgentId, own.set(record.id, record));
}

export const recordsOf = (parentAgentId: string): SubagentRecord[] => [
  ...(records.get(parentAgentId)?.values() ?? []),
];

/** Nobody will claim the result any more, but its state can be asked for a while. */
export function removeLater({ id, parentAgentId }: SubagentRecord): void {
  setTimeout(() => {
    const own = records.get(parentAgentId);
    own?.delete(id);
    if (own?.size === 0) records.delete(parentAgentId);
  }, COMPLETED_RETENTION_MS).unref();
}

/** Whether the result waits for the parent's join. */
export const isUnclaimed = (record: SubagentRecord): boolean =>
  (record.status === 'completed' || record.status === 'failed') &&
  !record.joined &&
  (!record.autoDeliver || record.deliveryFailed);

/** Ends what a turn, or all turns of an agent, have left running; answers how many that were. */
export function cancelParent(parentAgentId: string, parentTaskId: string | null = null): number {
  const own = recordsOf(parentAgentId).filter(
    record => parentTaskId === null || record.parentTaskId === parentTaskId,
  );
  const running = own.filter(({ status }) => status === 'running');
  for (const record of own.filter(isUnclaimed)) removeLater(record);
  for (const { controller } of running) controller.abort();
  return running.length;
}
