import { messageOf } from '../../../shared/messageOf.ts';
import type { SeenRow } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { identity } from '../identity.ts';
import {
  discardConflict,
  expectAnswer,
  outbox,
  refusalOf,
  requireTwin,
  standings,
  syncAnew,
} from '../twinReplica/index.ts';
import type { AttemptResult } from './attempt.ts';
import type { BatchOptions, BatchState } from './batches.ts';
import { varsOf } from './beginning.ts';
import { findBinding } from './capabilities.ts';
import { isAbandoned, isBy, isHeldBy, isOnDuty, isOver } from './claims.ts';
import type { Collaborators } from './collaborators.ts';
import type { Requested, RequestOptions } from './requests.ts';
import { CANCELLED } from './settle.ts';
import { isEndOf } from './takeRequest.ts';

/** One of the rows at which the user has asked for the same work. */
export interface BatchedRow {
  twinId: string;
  id: string;
  key: string;
  requestId: string;
  options: BatchOptions;
  /** What was known of it when the batch was started: what people type from then on is theirs. */
  seen: SeenRow;
  /** Whether the request is made. */
  isAsked: boolean;
  /** How often it couldn't be begun, for no reason that anybody knows. */
  faults: number;
  /** Why nothing has come of it, once that is clear. */
  why?: string;
}

export interface RowEnd {
  success: boolean;
  /** `requested`: it is left to whoever is on duty. */
  status?: string;
  /** In words, or the code of a rule. */
  error: string | null;
  /** Nobody is on duty yet. */
  isUnattended?: true;
}

export interface Working {
  tables: Collaborators['tables'];
  request: (row: BatchedRow, options: RequestOptions) => Promise<Requested>;
  runRequest: (row: BatchedRow) => Promise<AttemptResult>;
  isEnding: () => boolean;
  tell: (batch: BatchState) => void;
}

/** The member may only read. */
export const FORBIDDEN = 'CHANGE_FORBIDDEN';

const failed = (error: string): RowEnd => ({ success: false, status: 'failed', error });

/** Has the work at a row done, here if somebody here can do it; answers nothing as long as it has to wait. */
export async function workAtRow(row: BatchedRow, working: Working): Promise<RowEnd | null> {
  try {
    const { twinId, options } = row;
    // Without anybody here who can do it, it is for whoever is on duty.
    const isForOthers = !findBinding(twinId, String(options.capabilityKey));
    if (!row.isAsked) {
      const { syncStatus, error, isForbidden } = await working.request(row, optionsOf(row, working));
      row.isAsked = true;
      if (syncStatus === 'conflict') return failed(isForbidden ? FORBIDDEN : (error ?? ''));
      if (isForOthers) {
        return endOf(row) ?? { success: true, status: 'requested', error: null, ...attendance(row) };
      }
      if (syncStatus !== 'synced') expectAnswer(row.requestId);
      // Much else may have had to go out first.
      if (syncStatus !== 'synced' && !error) await syncAnew(twinId).catch(() => {});
    }
    return endOf(row) ?? (mayBegin(row) ? endOfAttempt(row, await working.runRequest(row)) : null);
  } catch (error) {
    return failed((error instanceof Refusal && error.code) || messageOf(error));
  }
}

function attendance({ twinId, options }: BatchedRow): Pick<RowEnd, 'isUnattended'> {
  const duty = requireTwin(twinId).records.find('responsibilities', String(options.capabilityKey));
  return isOnDuty(duty ?? null, duty) ? {} : { isUnattended: true };
}

function optionsOf({ id, options }: BatchedRow, { tables }: Working): RequestOptions {
  const { capabilityKey, actionKey, idempotent = false, input, outputMapping, inputMapping } = options;
  return {
    ...{ capabilityKey, actionKey, idempotent },
    input: {
      ...(input as Record<string, unknown>),
      outputMapping: outputMapping ?? {},
      ...(inputMapping && Object.keys(inputMapping).length > 0 && { inputMapping }),
      // Members with an earlier version know these alone.
      vars: varsOf(tables.getRow(id)?.values ?? {}, inputMapping ?? {}),
    },
  };
}

/** How the request has ended, whoever has worked on it, or why nothing will come of it. */
function endOf(row: BatchedRow): RowEnd | null {
  const { twinId, key, requestId } = row;
  const { records } = requireTwin(twinId);
  const request = records.find('requests', requestId);
  if (!request) {
    const { code = 'EXECUTION_REQUEST_NOT_FOUND', isForbidden } = refusalOf(requestId) ?? {};
    const item = outbox(twinId).find(({ factId }) => factId === requestId);
    if (item && item.status !== 'conflict')
      return isHeldUp(row) ? failed('OUTBOX_RESOLUTION_REQUIRED') : null;
    // Nothing could be decided about it.
    if (item) discardConflict(twinId, requestId);
    return failed(isForbidden ? FORBIDDEN : code);
  }
  const { status, error = '', cancellationReason } = request;
  if (status === 'completed') return { success: true, status, error: null };
  if (status === 'failed') return failed(error);
  if (status === 'cancelled') return { success: false, status, error: cancellationReason || CANCELLED };
  if (records.find('entities', key)?.deleted) return failed('ROW_NOT_FOUND');
  const claim = records.find('claims', key);
  const isTaken = claim?.requestId === requestId && !isOver(claim);
  if (status === 'claimed' && !isTaken && !request.idempotent) return failed('EXECUTION_LEFT');
  if (claim && !isOver(claim) && isAbandoned(twinId, claim)) {
    return failed(isTaken ? 'EXECUTION_LEFT' : 'EXECUTION_REVIEW_REQUIRED');
  }
  // A colleague who works on it needs nothing of this device.
  if (isTaken && !isBy(claim.actor, identity())) return null;
  return isHeldUp(row) ? failed('OUTBOX_RESOLUTION_REQUIRED') : null;
}

/** Whether the user has to decide about a refused change first. Agents give theirs up as soon as they hear of the refusal. */
function isHeldUp({ twinId, key, requestId }: BatchedRow): boolean {
  const waiting = outbox(twinId).filter(({ factId }) => !refusalOf(factId));
  const isStopped = waiting.some(({ fact, status }) => fact.entityKey === key && status === 'conflict');
  return isStopped || standings(waiting).get(requestId) === 'waiting';
}

/** Not while others work at the row, or the company is away. */
function mayBegin({ twinId, key, requestId }: BatchedRow): boolean {
  const { records, lastError } = requireTwin(twinId);
  const request = records.find('requests', requestId);
  const claim = records.find('claims', key);
  if (!request || lastError) return false;
  return !claim || isOver(claim) || isHeldBy(identity(), request, claim);
}

/** What passes: others were faster, or a change of the row is on its way. */
const PASSING = [
  'EXECUTION_ALREADY_CLAIMED',
  'EXECUTION_NOT_CLAIMABLE',
  'ROW_SYNC_REQUIRED',
  'BASE_VERSION_CONFLICT',
];
const MAX_FAULTS = 3;

/** Why the work has come to nothing, where the team has still to hear that. */
export function reasonOf({ twinId, requestId }: Pick<BatchedRow, 'twinId' | 'requestId'>): string | null {
  const end = outbox(twinId).find(({ fact }) => isEndOf(requestId, fact))?.fact;
  if (end?.type === 'execution.failed') return end.payload.error;
  return end ? CANCELLED : null;
}

function endOfAttempt(row: BatchedRow, result: AttemptResult): RowEnd | null {
  const { runnerStarted, success, status, code, error = null, isForbidden } = result;
  if (isForbidden) return failed(FORBIDDEN);
  // Its end may have to wait for the connection, and says itself why nothing has come of it.
  if (runnerStarted) return { success, status, error: success ? null : (reasonOf(row) ?? error) };
  if (PASSING.includes(code ?? '')) return null;
  // The connection may have been lost just now.
  const isFault = code === 'EXECUTION_FAILED' || code === 'REMOTE_REQUEST_FAILED';
  if (isFault && (requireTwin(row.twinId).lastError || ++row.faults < MAX_FAULTS)) return null;
  return failed((isFault && error) || (code ?? ''));
}
