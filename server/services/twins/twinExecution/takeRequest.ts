import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import type { TwinFact, TwinRequest } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { companyNow } from '../companyTime.ts';
import { identity } from '../identity.ts';
import {
  endsWork,
  outbox,
  REPEATED,
  requireTwin,
  standings,
  submitNow,
  TOO_LATE,
} from '../twinReplica/index.ts';
import type { Attempt } from './attempt.ts';
import { bindingOf } from './capabilities.ts';
import { isClaimable, isHeldBy, isLeftBehind, isOnDuty, LEASE_MS, SINGLE_LEASE_MS } from './claims.ts';

/** Colleagues may change the row while it is being taken. */
const MAX_TRIES = 3;

interface Taken {
  request: TwinRequest;
  binding?: CapabilityBinding;
  /** Why it isn't worked on: it may be done only once, and nobody can say how far it has come. */
  failure?: string;
}

/** Ends an attempt before anything was done, with a code that says why. */
export function stop(code: string, details?: Record<string, unknown>): never {
  throw new Refusal(409, '', { code, details });
}

/** Makes a request this device's own, which the company allows to one device at a time. */
export async function takeRequest({ twinId, requestId, isAutomatic }: Attempt): Promise<Taken> {
  const member = identity();
  const twin = requireTwin(twinId);
  const { records } = twin;
  const request = records.find('requests', requestId) ?? stop('EXECUTION_REQUEST_NOT_FOUND');
  const { entityKey, status, capabilityKey, idempotent } = request;
  const claim = records.find('claims', entityKey);
  const isHeld = isHeldBy(member, request, claim);
  const isLeft = isLeftBehind(member, request, twin);
  const waiting = outbox(twinId);
  const isEnded = waiting.some(({ fact }) => isEndOf(requestId, fact));
  if (isEnded || !(isHeld || isLeft || isClaimable(request, claim)))
    stop('EXECUTION_NOT_CLAIMABLE', { status });
  if (isHeld && records.find('entities', entityKey)?.deleted) return { request, failure: 'ROW_NOT_FOUND' };
  if (isHeld && !idempotent && !unsure.has(requestId))
    return { request, failure: RUN_FAULTS.workInterrupted };
  const duty = records.find('responsibilities', capabilityKey ?? '');
  if (isAutomatic && !isHeld && !isLeft && !isOnDuty(member, duty)) stop('NOT_ASSIGNED_TO_THIS_DEVICE');

  const binding = isLeft ? undefined : bindingOf(twinId, capabilityKey);
  if (waiting.some(({ fact }) => fact.entityKey === entityKey)) stop('ROW_SYNC_REQUIRED');
  // The end of the work couldn't leave.
  if ([...standings(waiting).values()].includes('refused')) stop('OUTBOX_RESOLUTION_REQUIRED');
  if (!isHeld) await claimRow(twinId, request);
  if (isLeft) return { request, failure: REPEATED };
  const after = requireTwin(twinId).records;
  const holder = after.find('claims', entityKey);
  if (holder && holder.requestId !== requestId) stop('EXECUTION_CLAIM_LOST');
  unsure.delete(requestId);
  return { request: after.find('requests', requestId) ?? request, binding };
}

/** The requests of which this backend doesn't know whether they are its own by now: their work hasn't begun. */
const unsure = new Set<string>();

async function claimRow(twinId: string, { requestId, entityKey, idempotent }: TwinRequest): Promise<void> {
  for (let tries = 1; ; tries++) {
    const row = requireTwin(twinId).records.find('entities', entityKey);
    if (!row || row.deleted) return stop('ROW_NOT_FOUND');
    const leaseUntil = new Date(companyNow() + (idempotent ? LEASE_MS : SINGLE_LEASE_MS)).toISOString();
    unsure.add(requestId);
    try {
      await submitNow(twinId, {
        ...{ type: 'execution.claimed', entityKey, baseVersion: row.version, actorKind: 'agent' },
        payload: { requestId, leaseUntil },
      });
      return;
    } catch (error) {
      const isLate = error instanceof Refusal && error.code === TOO_LATE;
      if (!isLate || tries === MAX_TRIES) throw error;
    }
  }
}

export const isEndOf = (requestId: string, fact: TwinFact): boolean =>
  endsWork(fact) && (fact.payload as { requestId?: string }).requestId === requestId;
