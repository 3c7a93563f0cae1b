import type { SubagentService } from '../../../runtime/tools/agents/subagentTypes.ts';
import type { TurnSubagents } from '../../../runtime/turn/types.ts';
import { isUnclaimed, recordsOf, removeLater } from './records.ts';
import { buildResultMessage } from './resultMessage.ts';

const MIN_WAIT_SECONDS = 0.01;
const MAX_WAIT_SECONDS = 3600;

/** Lets a turn wait for its sub-agents, and hands over each result that it hasn't got in another way. */
export const join: TurnSubagents['join'] = async (parentAgentId, parentTaskId, { signal, onWait }) => {
  const own = recordsOf(parentAgentId).filter(record => record.parentTaskId === parentTaskId);
  const running = own.filter(({ status }) => status === 'running');
  if (running.length === 0 && !own.some(isUnclaimed)) return { joined: false, results: [] };
  if (running.length > 0) {
    onWait(running.length);
    await settled(running, signal);
  }
  if (signal?.aborted) return { joined: true, results: [] };
  const results = own.filter(isUnclaimed).map(record => {
    record.joined = true;
    removeLater(record);
    return buildResultMessage(record);
  });
  return { joined: true, results };
};

/** Waits until the named sub-agents have ended, or the time is up, and tells their states. */
export const wait: SubagentService['wait'] = async (parentAgentId, ids, { timeoutSeconds, signal }) => {
  const own = new Map(recordsOf(parentAgentId).map(record => [record.id, record]));
  const found = ids.flatMap(id => own.get(id) ?? []);
  const seconds = Math.min(MAX_WAIT_SECONDS, Math.max(MIN_WAIT_SECONDS, timeoutSeconds));
  if (found.length > 0) await settled(found, signal, seconds * 1000);
  return ids.map(id => {
    const status = own.get(id)?.status;
    if (status) return { id, status };
    return { id, status: 'not_found', note: 'unknown, expired, or owned by another Agent' };
  });
};

/** Returns when all have ended, the signal aborts, or the time is up. */
async function settled(
  records: { promise: Promise<unknown> }[],
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<void> {
  const limit = Promise.withResolvers<void>();
  const timer = timeoutMs && setTimeout(limit.resolve, timeoutMs);
  const abort = () => limit.resolve();
  signal?.addEventListener('abort', abort, { once: true });
  if (signal?.aborted) abort();
  await Promise.race([Promise.all(records.map(({ promise }) => promise)), limit.promise]);
  clearTimeout(timer);
  signal?.removeEventListener('abort', abort);
}
