import { randomUUID } from 'node:crypto';
import { queryAll, queryGet, queryRun, runTransaction } from '../../../models/db.ts';
import type { ConversationScope } from '../types.ts';
import type { ContextSegment, SegmentRange } from './records.ts';
import { visibleEvents } from './scope.ts';
import { readState, updateState } from './state.ts';

interface SegmentRow {
  segment_id: string;
  agent_id: string;
  start_seq: number;
  end_seq: number;
  start_event_id: string;
  end_event_id: string;
  summary: string | null;
  status: ContextSegment['status'];
  created_at: string;
}

/**
 * A scope sees a segment when it sees the segment's first event. A cross join keeps the order of the tables:
 * SQLite would otherwise walk through all events of the agent.
 */
const FROM_SEGMENTS =
  'FROM runtime_context_segments s CROSS JOIN runtime_context_events e ON e.event_id = s.start_event_id';

export function getSegment(scope: ConversationScope, segmentId: string | null): ContextSegment | null {
  if (!segmentId) return null;
  const { condition, values } = visibleEvents(scope);
  const row = queryGet<SegmentRow>(`SELECT s.* ${FROM_SEGMENTS} WHERE s.segment_id = ? AND ${condition}`, [
    segmentId,
    ...values,
  ]);
  return row && toSegment(row);
}

/** The newest summarised segments, oldest first. */
export function listSummarised(scope: ConversationScope, limit: number): Omit<ContextSegment, 'summary'>[] {
  const { condition, values } = visibleEvents(scope);
  return queryAll<SegmentRow>(
    `SELECT s.segment_id, s.agent_id, s.start_seq, s.end_seq, s.start_event_id, s.end_event_id, s.status,
        s.created_at ${FROM_SEGMENTS}
      WHERE s.agent_id = e.agent_id AND ${condition} AND s.summary IS NOT NULL ORDER BY s.end_seq DESC LIMIT ?`,
    [...values, limit],
  )
    .map(toSegment)
    .reverse();
}

/** The texts of the newest summaries, the newest first. */
export function listSummaries(scope: ConversationScope, limit: number): string[] {
  const { condition, values } = visibleEvents(scope);
  return queryAll<{ summary: string }>(
    `SELECT s.summary ${FROM_SEGMENTS}
      WHERE s.agent_id = e.agent_id AND ${condition} AND s.summary IS NOT NULL ORDER BY s.end_seq DESC LIMIT ?`,
    [...values, limit],
  ).map(({ summary }) => summary);
}

/** The last event that a summary covers; 0 before the first summary. */
export function summarisedUpTo(scope: ConversationScope): number {
  return listSummarised(scope, 1)[0]?.endSeq ?? 0;
}

/** Marks a part of the conversation for a summary, so that a failed one is tried again with the same part. */
export function createPendingSegment(scope: ConversationScope, range: SegmentRange): ContextSegment {
  const { agentId } = scope;
  return runTransaction(() => {
    readState(agentId);
    const known = queryGet<SegmentRow>(
      'SELECT * FROM runtime_context_segments WHERE agent_id = ? AND start_seq = ? AND end_seq = ?',
      [agentId, range.startSeq, range.endSeq],
    );
    if (known && known.status !== 'active') throw new Error('SEGMENT_RANGE_ALREADY_COMMITTED');
    const segment = known ? toSegment(known) : insertSegment(agentId, range, { status: 'active' });
    updateState(agentId, { pending_segment_id: segment.segmentId });
    return segment;
  });
}

/** Leaves a part open as if nobody had wanted a summary of it. */
export function dropPendingSegment({ agentId }: ConversationScope): void {
  runTransaction(() => {
    const { pending_segment_id } = readState(agentId);
    queryRun(`DELETE FROM runtime_context_segments WHERE segment_id = ? AND status = 'active'`, [
      pending_segment_id,
    ]);
    updateState(agentId, { pending_segment_id: null });
  });
}

/** Puts a summary in the place of its events. From here on the agent owes a review. */
export function commitSegment(
  { agentId }: ConversationScope,
  segmentId: string,
  summary: string,
): ContextSegment {
  return runTransaction(() => {
    const row = queryGet<SegmentRow>(
      `UPDATE runtime_context_segments SET summary = ?, status = 'completed'
        WHERE segment_id = ? AND agent_id = ? AND status = 'active' RETURNING *`,
      [summary, segmentId, agentId],
    );
    if (!row) throw new Error('PENDING_SEGMENT_NOT_FOUND');
    queryRun(
      `UPDATE runtime_context_segments SET status = 'archived' WHERE segment_id = ? AND status = 'completed'`,
      [readState(agentId).active_segment_id],
    );
    updateState(agentId, { active_segment_id: segmentId, pending_segment_id: null, phase: 'COMPACTED' });
    return toSegment(row);
  });
}

/** Needs an open transaction. */
export function insertSegment(
  agentId: string,
  range: SegmentRange,
  { status, summary = null }: Pick<ContextSegment, 'status'> & { summary?: string | null },
): ContextSegment {
  const row = queryGet<SegmentRow>(
    `INSERT INTO runtime_context_segments (segment_id, agent_id, start_seq, end_seq, start_event_id, end_event_id,
      summary, status, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`,
    [
      randomUUID(),
      agentId,
      range.startSeq,
      range.endSeq,
      range.startEventId,
      range.endEventId,
      summary,
      status,
      new Date().toISOString(),
    ],
  );
  return toSegment(row!);
}

function toSegment(row: SegmentRow): ContextSegment {
  return {
    segmentId: row.segment_id,
    agentId: row.agent_id,
    startSeq: row.start_seq,
    endSeq: row.end_seq,
    startEventId: row.start_event_id,
    endEventId: row.end_event_id,
    summary: row.summary,
    status: row.status,
    createdAt: row.created_at,
  };
}
