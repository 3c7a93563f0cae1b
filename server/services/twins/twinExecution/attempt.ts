import { messageOf } from '../../../shared/messageOf.ts';
import type { SentFact } from '../../../shared/records/twinReplica.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { TwinProtocolError } from '../../../shared/twinProtocol/index.ts';
import { virtualNodeContext } from '../teamMap/index.ts';
import { forbidsFact, syncAnew } from '../twinReplica/index.ts';
import { beginWork, withNewestInputs } from './beginning.ts';
import { capabilityOf } from './capabilities.ts';
import type { Collaborators } from './collaborators.ts';

import { type Outcome, runWork } from './runner.ts';
import { CANCELLED, settle } from './settle.ts';
import { stop, takeRequest } from './takeRequest.ts';
import { writeBack } from './writeBack.ts';

export interface Attempt {
  twinId: string;
  requestId: string;
  /** Nobody has asked this device by hand. */
  isAutomatic: boolean;
  /** Its reason is a code when it isn't the user who ends the work. */
  signal: AbortSignal;
  /** Called once the request is this device's. */
  onClaimed: (request: TwinRequest) => void;
  /** Whether the backend ends: the work is then not cancelled, but goes on after the next start. */
  isEnding: () => boolean;
}

export interface AttemptResult {
  requestId: string;
  success: boolean;
  /** Whether the work was begun and its end told. */
  runnerStarted: boolean;
  status?: string;
  code?: string | null;
  error?: string | null;
  syncStatus?: SentFact['syncStatus'];
  /** The member may no longer change anything, not even take the work or tell its end. */
  isForbidden?: true;
  output?: string;
  resultFactIds?: string[];
}

/** Does what was asked for, if this device gets to: takes the request, works, writes the result and tells the end. */
export async function attempt(task: Attempt, { tables, jobs }: Collaborators): Promise<AttemptResult> {
  const { twinId, requestId, signal } = task;
  try {
    await syncAnew(twinId);
    const { request, binding, failure } = await takeRequest(task);
    if (!binding) return await settle(twinId, request, { failure });
    const row = tables.getRow(teamId(twinId, 'row', request.entityKey));
    if (!row) return await settle(twinId, request, { failure: 'ROW_NOT_FOUND' });
    task.onClaimed(withNewestInputs(request, row));
    const begin = (worker: string) => beginWork(twinId, request, worker, tables);
    const work = { binding, request, begin, nodeId: nodeOf(twinId, request), signal };
    const outcome = await runWork(work, jobs).catch(
      (error): Outcome => ({
        success: false,
        status: signal.aborted ? 'cancelled' : 'error',
        error: messageOf(error),
      }),
    );
    if (task.isEnding()) return stop('EXECUTION_INTERRUPTED');

    const output = outcome.output ?? '';
    if (signal.aborted || outcome.status === 'cancelled') {
      const isStopped = typeof signal.reason === 'string';
      const end = isStopped ? { failure: signal.reason } : { failure: CANCELLED, isCancelled: true };
      return { ...(await settle(twinId, request, end)), output };
    }
    const done = outcome.success
      ? await writeBack(outcome.begun!, output, tables)
      : { failure: outcome.error?.trim() || RUN_FAULTS.workFailed };
    return { ...(await settle(twinId, request, done)), output };
  } catch (error) {
    const isNamed = error instanceof Refusal || error instanceof TwinProtocolError;
    const code = (isNamed && error.code) || 'EXECUTION_FAILED';
    const details = error instanceof Refusal ? error.details : {};
    const message = messageOf(error);
    return {
      requestId,
      runnerStarted: false,
      success: false,
      code,
      ...(message && { error: message }),
      ...(forbidsFact(error) && { isForbidden: true as const }),
      ...details,
    };
  }
}

function nodeOf(twinId: string, { capabilityKey }: TwinRequest): string | null {
  const { nodeKey } = capabilityOf(twinId, capabilityKey ?? '');
  return virtualNodeContext(teamId(twinId, 'node', nodeKey))?.node.id ?? null;
}
