import { runTransaction } from '../../../models/db.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import {
  type BatchRow,
  forgetTeamBatch,
  keepTeamBatch,
  listTeamBatches,
  type TeamBatch,
} from '../../../models/twins/batches.ts';
import { getOutboxItem, removeFromOutbox } from '../../../models/twins/outbox.ts';
import { atMost } from '../../../shared/atMost.ts';
import { RUN_FAULTS } from '../../../shared/rules/messages/runFaults.ts';
import { identity } from '../identity.ts';
import { enqueue, getTwin, outbox, pull, standings, type Twin, tellFruitless } from '../twinReplica/index.ts';
import { isBy, isHeldBy } from './claims.ts';
import { CANCELLED } from './settle.ts';
import { isEndOf } from './takeRequest.ts';

type Undone = BatchRow & { why: string };

/** Tells in one notice at which rows of a batch nothing was done, and why. */
export function endBatch(batch: Pick<TeamBatch, 'id' | 'twinId'>, undone: Undone[]): void {
  const twin = getTwin(batch.twinId);
  keepTrying(() =>
    runTransaction(() => {
      const rows = undone.map(({ key, requestId }) => ({ key, requestId }));
      keepTeamBatch({ ...batch, rows, isTold: true });
      if (twin) tellFruitless(twin, undone);
    }),
  );
  keepTrying(takeBackRequests);
}

/** So long a company that doesn't answer holds up the news. */
const PATIENCE_MS = 5000;

/** Tells what an earlier backend hadn't done when it ended, and nobody else since. */
export async function tellBrokenBatches(isEnding: () => boolean): Promise<void> {
  const broken = listTeamBatches().filter(({ isTold }) => !isTold);
  const twins = new Set(broken.map(({ twinId }) => getTwin(twinId)));
  const hearing = [...twins].map(twin => (twin?.accessState === 'active' ? pull(twin.id) : null));
  await atMost(PATIENCE_MS, Promise.allSettled(hearing));
  if (isEnding()) return;
  for (const { id, twinId, rows } of broken) {
    const twin = getTwin(twinId);
    endBatch({ id, twinId }, twin ? rows.flatMap(row => findUndone(twin, row)) : []);
  }
}

/** A row that others work on, or that this device goes on with, is told when that has ended. */
function findUndone(twin: Twin, row: BatchRow): Undone[] {
  const { requestId, key, why } = row;
  const request = twin.records.find('requests', requestId);
  if (why !== undefined) return request?.status === 'completed' ? [] : [{ ...row, why }];
  const end = outbox(twin.id).find(({ fact }) => isEndOf(requestId, fact))?.fact;
  if (end?.type === 'execution.failed') return [{ ...row, why: end.payload.error }];
  if (end || request?.status === 'completed') return [];
  if (request?.status === 'failed') return [{ ...row, why: request.error ?? '' }];
  if (request?.status === 'claimed') {
    const isHeld = isHeldBy(identity(), request, twin.records.find('claims', key));
    return isHeld && !request.idempotent ? [{ ...row, why: RUN_FAULTS.workInterrupted }] : [];
  }
  return request?.status === 'cancelled' ? [] : [{ ...row, why: 'NOT_BEGUN' }];
}

/** Nobody is to do later what the user has heard wasn't done. While the company can't hear that, it is tried again. */
export function takeBackRequests(): void {
  for (const batch of listTeamBatches()) {
    if (!batch.isTold) continue;
    const twin = getTwin(batch.twinId);
    const open = twin ? batch.rows.filter(row => !isOver(twin, row)) : [];
    if (open.length === 0) forgetTeamBatch(batch.id);
    else if (open.length < batch.rows.length) keepTeamBatch({ ...batch, rows: open });
  }
}

/** Nobody is to do a row any more of which nothing comes. */
export function takeBack(row: BatchRow & { twinId: string }): void {
  const twin = getTwin(row.twinId);
  if (twin) isOver(twin, row);
}

/** Whether the team knows how a request has ended; one that nobody has taken yet is taken back. */
function isOver(twin: Twin, { requestId, key: entityKey }: BatchRow): boolean {
  const request = twin.records.find('requests', requestId);
  const asker = request?.requestedBy ?? getOutboxItem(twin.id, requestId)?.fact.actor;
  const status = request?.status ?? 'requested';
  if (!asker || !/^(requested|claimed)$/.test(status)) return true;
  const waiting = outbox(twin.id);
  // It would go out once the user has decided about what holds it back, and its end before it.
  if (standings(waiting).get(requestId) === 'waiting') return removeFromOutbox(twin.id, requestId);
  const isEnding = waiting.some(({ fact }) => isEndOf(requestId, fact));
  if (status === 'requested' && isBy(asker, identity()) && !isEnding) {
    const payload = { requestId, reason: CANCELLED };
    enqueue(twin.id, { type: 'execution.cancelled', entityKey, payload }).catch(() => {});
  }
  return false;
}
