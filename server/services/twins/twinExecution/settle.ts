import type { SentFact } from '../../../shared/records/twinReplica.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { identity } from '../identity.ts';
import { enqueue, type FactInput, requireTwin } from '../twinReplica/index.ts';
import type { AttemptResult } from './attempt.ts';
import { isBy, isOver } from './claims.ts';
import { stop } from './takeRequest.ts';

export const CANCELLED = RUN_FAULTS.workCancelled;
/** As much as a fact holds. */
const MAX_REASON = 512;

export interface End {
  /** Why it has come to nothing. */
  failure?: string;
  isCancelled?: boolean;
  /** What the work has changed for the team. */
  resultFactIds?: string[];
}

/** Tells the team how the work on a request has ended. */
export async function settle(twinId: string, request: TwinRequest, end: End): Promise<AttemptResult> {
  const { requestId, entityKey } = request;
  const { failure, resultFactIds = [] } = end;
  const claim = requireTwin(twinId).records.find('claims', entityKey);
  // The company would refuse it, and that would hold back everything behind it. Somebody else may do the work.
  // Nobody answers for what another member has begun on this computer, either.
  if (claim && (isOver(claim) || !isBy(claim.actor, identity()))) stop('EXECUTION_CLAIM_LOST');
  const sent: SentFact = await enqueue(twinId, {
    entityKey,
    actorKind: 'agent',
    ...factOf(requestId, end),
  } as FactInput);
  const status = end.isCancelled ? 'cancelled' : failure ? 'failed' : 'completed';
  const told = sent.error ? { code: sent.error, error: sent.error } : failure ? { error: failure } : {};
  const success = !failure && sent.syncStatus !== 'conflict';
  return {
    requestId,
    runnerStarted: true,
    success,
    status,
    syncStatus: sent.syncStatus,
    resultFactIds,
    ...told,
    ...(sent.isForbidden && { isForbidden: true as const }),
  };
}

function factOf(requestId: string, { failure, isCancelled, resultFactIds = [] }: End): object {
  if (isCancelled) return { type: 'execution.cancelled', payload: { requestId, reason: CANCELLED } };
  if (!failure) return { type: 'execution.completed', payload: { requestId, resultFactIds } };
  const error = failure.slice(0, MAX_REASON);
  return { type: 'execution.failed', payload: { requestId, error, resultFactIds } };
}
