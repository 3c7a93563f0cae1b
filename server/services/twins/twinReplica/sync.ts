import { isMissing } from '../../../models/twins/outbox.ts';
import { Lines } from '../../../shared/lines.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { PublicReplica } from '../../../shared/records/twinReplica.ts';
import { TwinProtocolError } from '../../../shared/twinProtocol/index.ts';
import { closesTwin } from './company.ts';
import { flush } from './flush.ts';
import { initializeTwin, refreshDefinition } from './freshStart.ts';
import { checkSoon, hasOtherHistory, isCheckDue } from './history.ts';
import { pullPages } from './pull.ts';
import { tellRefusals } from './refusals.ts';
import { revokeTwin } from './revoke.ts';
import { publicReplica, tellMap } from './status.ts';
import { getTwin, listTwins, requireTwin } from './twins.ts';

/** Exchanges follow each other in seconds: in a longer silence, such as sleep, anything may have happened. */
const SILENCE_MS = 60_000;
const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 10 * 60_000;
/** What the company has accepted is handed out long before; else it has a history that is new. */
const RETURN_LIMIT_MS = 60_000;

/** Whatever takes over facts of a twin waits here: each page must follow the one before it. */
const pulls = new Lines();
const running = new Map<string, Promise<PublicReplica>>();
/** Fresh starts that didn't help: each of them fetches the whole state of a business. */
const failedStarts = new Map<string, { pauseMs: number; until: number }>();

export const pull = (twinId: string): Promise<void> => pulls.run(twinId, () => pullPages(twinId));

export const startAfresh = (twinId: string): Promise<void> => pulls.run(twinId, () => initializeTwin(twinId));

/** Sends what is new here and takes over what is new elsewhere. Whoever asks meanwhile joins. */
export async function syncTwin(twinId: string): Promise<PublicReplica> {
  const joined = running.get(twinId);
  if (joined) return joined;
  const twin = requireTwin(twinId);
  if (twin.accessState === 'revoked') return publicReplica(twin);
  const run = exchange(twinId).finally(() => running.delete(twinId));
  running.set(twinId, run);
  return run;
}

/** One that begins after it was asked for, and so knows all that the company knows by then. */
export async function syncAnew(twinId: string): Promise<PublicReplica> {
  await running.get(twinId)?.catch(ignore);
  return syncTwin(twinId);
}

async function exchange(twinId: string): Promise<PublicReplica> {
  const takeOver = () => pullOrStartAfresh(twinId);
  const silenceMs = Date.now() - Date.parse(requireTwin(twinId).lastSyncAt ?? '');
  if (silenceMs > SILENCE_MS) checkSoon(twinId);
  try {
    // What is sent builds on what the company had told.
    if (isCheckDue(twinId) && (await hasOtherHistory(twinId))) await takeOver();
    await flush(twinId, takeOver);
    await takeOver();
    const { records, activeReleaseId } = requireTwin(twinId);
    if (records.activeShellReleaseId !== activeReleaseId) await refreshDefinition(twinId);
    const twin = requireTwin(twinId);
    Object.assign(twin, { lastSyncAt: new Date().toISOString(), lastError: null });
    return publicReplica(twin);
  } catch (error) {
    checkSoon(twinId);
    if (closesTwin(error)) revokeTwin(twinId);
    const twin = getTwin(twinId);
    if (twin) twin.lastError = messageOf(error);
    throw error;
  } finally {
    tellRefusals(twinId);
    tellMap();
  }
}

/** What the company says now may not fit what it said before, such as after a restored backup. */
async function pullOrStartAfresh(twinId: string): Promise<void> {
  try {
    if (isCheckDue(twinId) && (await hasOtherHistory(twinId))) {
      throw new TwinProtocolError('FACT_SEQUENCE_MISMATCH');
    }
    await pull(twinId);
    const longAgo = new Date(Date.now() - RETURN_LIMIT_MS).toISOString();
    if (isMissing(twinId, longAgo)) throw new TwinProtocolError('FACT_SEQUENCE_MISMATCH');
  } catch (error) {
    const failed = failedStarts.get(twinId);
    if (!(error instanceof TwinProtocolError) || (failed && Date.now() < failed.until)) throw error;
    const pauseMs = Math.min((failed?.pauseMs ?? FIRST_PAUSE_MS / 2) * 2, LONGEST_PAUSE_MS);
    failedStarts.set(twinId, { pauseMs, until: Date.now() + pauseMs });
    await startAfresh(twinId);
    await pull(twinId);
  }
  failedStarts.delete(twinId);
}

/** One after another; what went wrong with one shows in its state. */
export async function syncAll(): Promise<PublicReplica[]> {
  const synced: PublicReplica[] = [];
  for (const { id, accessState } of listTwins()) {
    if (accessState === 'active') await syncTwin(id).then(twin => synced.push(twin), ignore);
  }
  return synced;
}

export function ignore(): void {}
