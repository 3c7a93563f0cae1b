import { queryAll, queryGet, queryRun } from '../db.ts';

/** This device's copy of a business that a team shares, as it is stored. */
export interface ReplicaRecord {
  twin_id: string;
  company_id: string;
  customer_id: string | null;
  name: string;
  /** The same for all releases of the business. */
  shell_id: string;
  active_release_id: string | null;
  /** The active release. */
  shell_json: string | null;
  /** What the facts come to. */
  projection_json: string;
  /** The number of the last fact in it. */
  cursor: number;
  access_state: string;
  audience_json: string | null;
  created_at: string;
  updated_at: string;
}

export const listReplicaIds = (): string[] =>
  queryAll<{ twin_id: string }>('SELECT twin_id FROM twin_replicas ORDER BY created_at, rowid').map(
    ({ twin_id }) => twin_id,
  );

export const readReplica = (twinId: string): ReplicaRecord | null =>
  queryGet<ReplicaRecord>('SELECT * FROM twin_replicas WHERE twin_id = ?', [twinId]);

type Stored = Omit<ReplicaRecord, 'created_at' | 'updated_at' | 'projection_json'> & {
  /** As the bytes of its text: it may be many megabytes. */
  projection: Buffer;
};

/** Stores a whole copy anew; what was there keeps its place among the others. */
export function storeReplica(replica: Stored): void {
  const now = new Date().toISOString();
  queryRun(
    `INSERT INTO twin_replicas (twin_id, company_id, customer_id, name, shell_id, active_release_id, shell_json,
        audience_json, projection_json, cursor, access_state, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, CAST(? AS TEXT), ?, ?, ?, ?)
      ON CONFLICT (twin_id) DO UPDATE SET company_id = excluded.company_id, customer_id = excluded.customer_id,
        name = excluded.name, active_release_id = excluded.active_release_id, shell_json = excluded.shell_json,
        audience_json = excluded.audience_json, projection_json = excluded.projection_json,
        cursor = excluded.cursor, access_state = excluded.access_state, updated_at = excluded.updated_at`,
    [
      replica.twin_id,
      replica.company_id,
      replica.customer_id,
      replica.name,
      replica.shell_id,
      replica.active_release_id,
      replica.shell_json,
      replica.audience_json,
      replica.projection,
      replica.cursor,
      replica.access_state,
      now,
      now,
    ],
  );
}

type Changes = Partial<Omit<ReplicaRecord, 'twin_id' | 'shell_id' | 'projection_json' | 'cursor'>>;

/** What is absent stays. */
export function changeReplica(twinId: string, changes: Changes): void {
  const columns = [
    'company_id',
    'customer_id',
    'name',
    'active_release_id',
    'shell_json',
    'access_state',
    'audience_json',
  ] as const;
  const given = columns.filter(column => changes[column] !== undefined);
  queryRun(
    `UPDATE twin_replicas SET ${given.map(column => `${column} = ?, `).join('')} updated_at = ? WHERE twin_id = ?`,
    [...given.map(column => changes[column]), new Date().toISOString(), twinId],
  );
}

export function storeProjection(twinId: string, projection: Buffer, cursor: number): void {
  queryRun(
    'UPDATE twin_replicas SET projection_json = CAST(? AS TEXT), cursor = ?, updated_at = ? WHERE twin_id = ?',
    [projection, cursor, new Date().toISOString(), twinId],
  );
}
