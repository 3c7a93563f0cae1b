import type { CapabilityBinding } from '../../../shared/records/twinReplica.ts';
import type { TwinRequest } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { identity } from '../identity.ts';
import { outbox, requireTwin, submitNow } from '../twinReplica/index.ts';
import type { Attempt } from './attempt.ts';
import { bindingOf } from './capabilities.ts';
import { isClaimable, isHeldBy, isOnDuty } from './claims.ts';

/** A job may take ninety minutes. */
const LEASE_MS = 95 * 60_000;
/** What may be done only once is never taken over by others, so its end may be long in coming. */
const SINGLE_LEASE_MS = 7 * 24 * 60 * 60_000;

interface Taken {
  request: TwinRequest;
  binding?: CapabilityBinding;
  /** This device had begun what may be done only once, and can't say how far it has come. */
  wasBroken?: boolean;
}

/** Ends an attempt before anything was done, with a code that says why. */
export function stop(code: string, details?: Record<string, unknown>): never {
  throw new Refusal(409, '', { code, details });
}

/** Makes a request this device's own, which the company allows to one device at a time. */
export async function takeRequest({ twinId, requestId, isAutomatic }: Attempt): Promise<Taken> {
  const member = identity();
  const { records } = requireTwin(twinId);
  const request = records.find('requests', requestId) ?? stop('EXECUTION_REQUEST_NOT_FOUND');
  const { entityKey, status, capabilityKey, idempotent } = request;
  const claim = records.find('claims', entityKey);
  const isHeld = isHeldBy(member, request, claim);
  const waiting = outbox(twinId);
  const isEnded = waiting.some(({ fact }) => isEndOf(requestId, fact));
  if (isEnded || !(isHeld || isClaimable(request, claim))) stop('EXECUTION_NOT_CLAIMABLE', { status });
  if (isHeld && !idempotent) return { request, wasBroken: true };
  const duty = records.find('responsibilities', capabilityKey ?? '');
  if (isAutomatic && !isHeld && !isOnDuty(member, duty)) stop('NOT_ASSIGNED_TO_THIS_DEVICE');

  const binding = bindingOf(twinId, capabilityKey);
  // The end of the work couldn't leave.
  if (waiting.some(item => item.status === 'conflict')) stop('OUTBOX_RESOLUTION_REQUIRED');
  if (waiting.some(({ fact }) => fact.entityKey === entityKey)) stop('ROW_SYNC_REQUIRED');
  const row = records.find('entities', entityKey);
  if (!row || row.deleted) return stop('ROW_NOT_FOUND');
  if (!isHeld) {
    const leaseUntil = new Date(Date.now() + (idempotent ? LEASE_MS : SINGLE_LEASE_MS)).toISOString();
    await submitNow(twinId, {
      ...{ type: 'execution.claimed', entityKey, baseVersion: row.version, actorKind: 'agent' },
      payload: { requestId, leaseUntil },
    });
  }
  const after = requireTwin(twinId).records;
  const holder = after.find('claims', entityKey);
  if (holder && holder.requestId !== requestId) stop('EXECUTION_CLAIM_LOST');
  return { request: after.find('requests', requestId) ?? request, binding };
}

const isEndOf = (requestId: string, { type, payload }: { type: string; payload: object }): boolean =>
  /^execution\.(completed|failed|cancelled)$/.test(type) &&
  (payload as { requestId?: string }).requestId === requestId;
