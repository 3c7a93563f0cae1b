import type { OutboxStatus } from '../../shared/records/twinReplica.ts';
import type { TwinFact } from '../../shared/records/twins.ts';
import { queryAll, queryGet, queryRun } from '../db.ts';
import { MEMBER } from './factMembers.ts';

/** A fact of this device that the company's server has not yet handed out. */
export interface OutboxItem {
  factId: string;
  fact: TwinFact;
  status: OutboxStatus;
  /** Why the server has refused it. */
  error: string | null;
  /** The fields of a row in which a colleague was faster; null when all of the change is refused. */
  lateFields: string[] | null;
  /** The member may not do this, but may still see the business. */
  isForbidden: boolean;
  createdAt: string;
  updatedAt: string;
}

interface OutboxRecord {
  fact_id: string;
  fact_json: string;
  status: OutboxStatus;
  error_code: string | null;
  late_fields: string | null;
  is_forbidden: number;
  created_at: string;
  updated_at: string;
}

const asItem = (record: OutboxRecord): OutboxItem => ({
  factId: record.fact_id,
  fact: JSON.parse(record.fact_json),
  status: record.status,
  error: record.error_code,
  lateFields: record.late_fields && JSON.parse(record.late_fields),
  isForbidden: Boolean(record.is_forbidden),
  createdAt: record.created_at,
  updatedAt: record.updated_at,
});

/** Only of the member who works here now: what others have left waits for them, and is nobody else's to see or send. */
const IS_OWN = `${MEMBER} = (SELECT member_id FROM twin_local_identity)`;

/** In the order in which they were made: the clock may have been set back meanwhile. */
export const listOutbox = (twinId: string): OutboxItem[] =>
  queryAll<OutboxRecord>(`SELECT * FROM twin_outbox WHERE twin_id = ? AND ${IS_OWN} ORDER BY rowid`, [
    twinId,
  ]).map(asItem);

/** Whoever has written it. */
export function getOutboxItem(twinId: string, factId: string): OutboxItem | null {
  const record = queryGet<OutboxRecord>('SELECT * FROM twin_outbox WHERE twin_id = ? AND fact_id = ?', [
    twinId,
    factId,
  ]);
  return record && asItem(record);
}

/** The one that goes out next. */
export function nextToSend(twinId: string): OutboxItem | null {
  const record = queryGet<OutboxRecord>(
    `SELECT * FROM twin_outbox WHERE twin_id = ? AND status = 'pending' AND ${IS_OWN} ORDER BY rowid LIMIT 1`,
    [twinId],
  );
  return record && asItem(record);
}

export function countOutbox(twinId: string): Partial<Record<OutboxStatus, number>> {
  const counts = queryAll<{ status: OutboxStatus; count: number }>(
    `SELECT status, COUNT(*) AS count FROM twin_outbox WHERE twin_id = ? AND ${IS_OWN} GROUP BY status`,
    [twinId],
  );
  return Object.fromEntries(counts.map(({ status, count }) => [status, count]));
}

export function addToOutbox(fact: TwinFact, text: string): void {
  const now = new Date().toISOString();
  queryRun(
    'INSERT INTO twin_outbox (twin_id, fact_id, fact_json, created_at, updated_at) VALUES (?, ?, ?, ?, ?)',
    [fact.twinId, fact.factId, text, now, now],
  );
}

export type RefusedPart = Partial<Pick<OutboxItem, 'lateFields' | 'isForbidden'>>;

export function setOutboxStatus(
  twinId: string,
  factId: string,
  status: OutboxStatus,
  error: string | null = null,
  { lateFields = null, isForbidden = false }: RefusedPart = {},
): void {
  queryRun(
    `UPDATE twin_outbox SET status = ?, error_code = ?, late_fields = ?, is_forbidden = ?, updated_at = ?
      WHERE twin_id = ? AND fact_id = ?`,
    [
      status,
      error,
      lateFields && JSON.stringify(lateFields),
      Number(isForbidden),
      new Date().toISOString(),
      twinId,
      factId,
    ],
  );
}

/** Whether something was accepted before a time, and still hasn't come back. */
export const isMissing = (twinId: string, before: string): boolean =>
  queryGet(`SELECT 1 FROM twin_outbox WHERE twin_id = ? AND status = 'accepted' AND updated_at < ? LIMIT 1`, [
    twinId,
    before,
  ]) !== null;

/** Has everything sent that the company doesn't have, or has no more. */
export function sendAgain(twinId: string): void {
  queryRun(`UPDATE twin_outbox SET status = 'pending' WHERE twin_id = ? AND status = 'accepted'`, [twinId]);
}

/** What others have written here and the company doesn't have. */
export const countLeftBehind = (twinId: string): number =>
  queryGet<{ count: number }>(
    `SELECT COUNT(*) AS count FROM twin_outbox WHERE twin_id = ? AND status <> 'accepted' AND NOT ${IS_OWN}`,
    [twinId],
  )!.count;

/** Has a change go out in another form than it was made. */
export function changeOutboxFact({ twinId, factId }: TwinFact, text: string): void {
  queryRun('UPDATE twin_outbox SET fact_json = ? WHERE twin_id = ? AND fact_id = ?', [text, twinId, factId]);
}

/** Answers whether it was there. */
export const removeFromOutbox = (twinId: string, factId: string): boolean =>
  queryRun('DELETE FROM twin_outbox WHERE twin_id = ? AND fact_id = ?', [twinId, factId]).changes > 0;
