import { randomUUID } from 'node:crypto';
import type { KnowledgeCall } from '../shared/records/jobs.ts';
import { queryAll, queryRun } from './db.ts';
import { readList } from './jsonColumns.ts';

/** Keeps that an agent has looked something up during a run, or during the run of a trigger. */
export function addKnowledgeCall(
  executionId: string,
  {
    caller = 'execution',
    dataRefId = null,
    query = null,
    status,
    error = null,
    sources = [],
  }: Partial<KnowledgeCall> & Pick<KnowledgeCall, 'status'>,
): string {
  const id = randomUUID();
  queryRun(
    `INSERT INTO map_execution_knowledge_calls (id, execution_id, caller, data_ref_id, query, status, error,
      sources_json) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    [id, executionId, caller, dataRefId, query, status, error, JSON.stringify(sources)],
  );
  return id;
}

/** In the order in which they were made. */
export function listKnowledgeCalls(executionId: string): KnowledgeCall[] {
  const rows = queryAll<Omit<KnowledgeCall, 'sources'> & { sourcesJson: string | null }>(
    `SELECT id, execution_id AS executionId, caller, data_ref_id AS dataRefId, query, status, error,
      created_at AS createdAt, sources_json AS sourcesJson
      FROM map_execution_knowledge_calls WHERE execution_id = ? ORDER BY created_at, rowid`,
    [executionId],
  );
  return rows.map(({ sourcesJson, ...call }) => ({ ...call, sources: readList(sourcesJson) }));
}
