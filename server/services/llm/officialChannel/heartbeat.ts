import { runTransaction } from '../../../models/db.ts';
import {
  closeAck,
  expectAck,
  type KeyAck,
  listPendingAcks,
  storeChannelState,
} from '../../../models/officialChannel.ts';
import {
  acknowledgeReport,
  findReport,
  hasDueReports,
  noteArrival,
  prepareReports,
  rejectReport,
  releaseInflight,
  takeReports,
  type UsageReport,
} from '../../../models/officialUsage.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { type OfficialKey, readChannelFile } from '../../../storage/models/index.ts';
import { replaceKeys } from './keys.ts';
import { asUnavailable, readSnapshot, records } from './snapshot.ts';
import { currentSnapshot, storeChannel } from './store.ts';

const PROTOCOL_VERSION = 2;
const MAX_REASON_CHARS = 100;
const FIRST_RETRY_MS = 60_000;
const LAST_RETRY_MS = 6 * 60 * 60_000;

/** What the company server hears of the channel in each exchange. */
export interface HeartbeatPayload {
  protocol_version: typeof PROTOCOL_VERSION;
  installed_key_hints: string[];
  usage: UsageReport[];
  key_acks: KeyAck[];
}

export type Applied =
  | {
      ok: true;
      /** How many of the reports sent the company server has decided on. */
      settled: number;
      /** A key that replaces another can be used once the company server has heard that it arrived. */
      hasNewKey: boolean;
    }
  | { ok: false; error: string };

export function createHeartbeatPayload(extraHints: string[] = []): HeartbeatPayload {
  prepareReports();
  const { keys } = readChannelFile();
  return runTransaction(() => {
    for (const { keyId, keyHint } of keys) if (keyId) expectAck({ key_id: keyId, key_hint: keyHint });
    return {
      protocol_version: PROTOCOL_VERSION,
      installed_key_hints: [...new Set([...keys.map(({ keyHint }) => keyHint), ...extraHints])],
      usage: takeReports(),
      key_acks: listPendingAcks(),
    };
  });
}

/** Takes over what the company server answered, also when it says in the same breath that something failed. */
export function applyHeartbeat(reply: unknown): Applied {
  if (!isRecord(reply) || reply.protocol_version !== PROTOCOL_VERSION) {
    return takeRefusal(isRecord(reply) ? reply : {});
  }
  const stored = readChannelFile().keys;
  const hasFailed = reply.token_unavailable === true || reply.success === false;
  const { keys, received } = hasFailed ? { keys: stored, received: [] } : replaceKeys(stored, reply);
  const hasNewKey = received.some(({ apiKey }) => !stored.some(key => key.apiKey === apiKey));
  return runTransaction(() => {
    storeChannel(keys, readSnapshot({ ...reply, confirmed: true }));
    if (hasFailed) return takeRefusal(reply);
    noteArrival();
    const settled = settleReports(isRecord(reply.report) ? reply.report.results : null);
    releaseInflight();
    settleAcks(reply.key_acks, received);
    return { ok: true, settled, hasNewKey };
  });
}

function takeRefusal({ error, sync_error }: Record<string, unknown>): Applied {
  const reason = String(error || 'token_unavailable');
  releaseInflight();
  markUnavailable(String(sync_error || reason));
  return { ok: false, error: reason };
}

/** Notes that an exchange has failed. What was known of the channel stays. */
export function markUnavailable(reason: string): void {
  storeChannelState(asUnavailable(currentSnapshot(), reason));
}

export function hasPendingBatch(): boolean {
  prepareReports();
  return hasDueReports();
}

/** Answers how many of the reports just sent are named. What is acknowledged stays so. */
function settleReports(results: unknown): number {
  let settled = 0;
  for (const { report_id, status, reason } of records(results)) {
    const report = findReport(String(report_id));
    if (!report || report.status === 'acknowledged') continue;
    if (report.status === 'inflight') settled++;
    if (isAccepted(status)) acknowledgeReport(String(report_id));
    else {
      const text = String(reason || 'rejected').slice(0, MAX_REASON_CHARS);
      rejectReport(String(report_id), text, new Date(Date.now() + retryDelay(report.attempts)).toISOString());
    }
  }
  return settled;
}

export function retryDelay(attempts: number): number {
  return Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** Math.min(attempts, 10));
}

function settleAcks(acks: unknown, received: OfficialKey[]): void {
  for (const { key_id, status } of records(acks)) if (isAccepted(status)) closeAck(String(key_id));
  for (const { keyId, keyHint } of received) {
    if (keyId) expectAck({ key_id: keyId, key_hint: keyHint }, { anew: true });
  }
}

const isAccepted = (status: unknown) => status === 'accepted' || status === 'duplicate';
