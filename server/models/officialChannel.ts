import type { OfficialChannelSnapshot } from '../shared/records/officialChannel.ts';
import { queryAll, queryGet, queryRun, runTransaction } from './db.ts';

/** A replacement key whose arrival the company server is to hear of. */
export interface KeyAck {
  key_id: string;
  key_hint: string;
}

const MAX_ACKS = 500;

/** What the company server last said; null before it has said anything. */
export function readChannelState(): OfficialChannelSnapshot | null {
  const row = queryGet<{ snapshot_json: string }>(
    'SELECT snapshot_json FROM token_channel_state WHERE id = 1',
  );
  return row && JSON.parse(row.snapshot_json);
}

export function storeChannelState(snapshot: OfficialChannelSnapshot): void {
  queryRun('INSERT OR REPLACE INTO token_channel_state (id, snapshot_json) VALUES (1, ?)', [
    JSON.stringify(snapshot),
  ]);
}

/** Each key is acknowledged once, unless it is installed anew. */
export function expectAck({ key_id, key_hint }: KeyAck, { anew = false } = {}): void {
  queryRun(
    `INSERT INTO token_key_acks (key_id, key_hint) VALUES (?, ?)
      ON CONFLICT (key_id) DO UPDATE SET key_hint = excluded.key_hint,
        status = CASE WHEN ? THEN 'pending' ELSE status END`,
    [key_id, key_hint, anew ? 1 : 0],
  );
}

export function listPendingAcks(): KeyAck[] {
  return queryAll<KeyAck>(
    `SELECT key_id, key_hint FROM token_key_acks WHERE status = 'pending'
      ORDER BY created_at LIMIT ${MAX_ACKS}`,
  );
}

export function closeAck(keyId: string): void {
  queryRun(`UPDATE token_key_acks SET status = 'acknowledged' WHERE key_id = ?`, [keyId]);
}

export function dropChannelState(): void {
  runTransaction(() => {
    queryRun('DELETE FROM token_channel_state');
    queryRun('DELETE FROM token_key_acks');
  });
}
