import { queryGet, runTransaction } from '../../../models/db.ts';
import { listPlainChat } from '../../../models/messageLog.ts';
import type { HistoryItem, MessageRow } from '../../../shared/records/chat.ts';
import type { NewSessionEvent } from '../../session/types.ts';
import type { ConversationScope } from '../types.ts';
import { insertEvent, parseJson } from './events.ts';
import type { SegmentRange } from './records.ts';
import { insertSegment } from './segments.ts';
import { readState, updateState } from './state.ts';

const ARCHIVE_SUMMARY =
  '[升级归档] 本段保存新版上下文协议接入前的历史，不是模型摘要。完整事件仍可使用 search_conversation 搜索，并通过 read_conversation 按 eventId、seq 或 segmentId 精确读取。';

export interface BackfillOptions {
  /** Rebuilds the events of earlier turns from what the chat keeps of them. */
  projectLegacy?: (history: HistoryItem[]) => NewSessionEvent[];
  /** The message that is being sent now is not a part of the past. */
  excludeMessageId?: string;
}

/** Brings chats from before this store into it, once. Must run before the current message is appended. */
export function prepareScope(scope: ConversationScope, options: BackfillOptions = {}): void {
  ensureLegacyBackfill(scope, options);
  ensureLegacyArchive(scope, options);
}

function ensureLegacyBackfill({ agentId }: ConversationScope, options: BackfillOptions): void {
  if (readState(agentId).legacy_backfilled) return;
  runTransaction(() => {
    for (const row of listPast(agentId, options)) {
      for (const [index, event] of legacyEvents(row, options.projectLegacy).entries()) {
        insertEvent(agentId, {
          ...event,
          eventId: `legacy:${agentId}:${row.id}:${index}`,
          timestamp: row.timestamp,
          fidelity: 'legacy_projection',
        });
      }
    }
    updateState(agentId, { legacy_backfilled: 1 });
  });
}

const listPast = (agentId: string, { excludeMessageId }: BackfillOptions) =>
  listPlainChat(agentId).filter(({ id }) => id !== excludeMessageId);

const isFromUser = ({ from_agent }: MessageRow) => from_agent === 'dashboard';
/** Whoever writes from a chat platform speaks to the agent as the user does. */
const isSaidToAgent = (row: MessageRow) =>
  isFromUser(row) || row.type === 'connector_message' || row.type === 'node_closeout';

function legacyEvents(row: MessageRow, project: BackfillOptions['projectLegacy']): NewSessionEvent[] {
  const item: HistoryItem = {
    role: isSaidToAgent(row) ? 'user' : 'assistant',
    content: row.content ?? '',
    steps: parseJson(row.steps_json, null),
    segments: parseJson(row.segments_json, null),
    thinking: row.thinking,
  };
  try {
    if (project) return project([item]);
  } catch (error) {
    console.warn(
      `[contextStore] The work behind ${row.id} can't be read, only its text is kept:`,
      (error as Error).message,
    );
  }
  return [{ type: `${item.role}/message`, content: item.content ?? '' }];
}

/**
 * Puts everything before the latest message of the user behind a segment, so that an old chat doesn't fill the
 * window. A scope with a reset leaves this to a later one without.
 */
function ensureLegacyArchive({ agentId, resetAt }: ConversationScope, options: BackfillOptions): void {
  if (resetAt || readState(agentId).legacy_archive_initialized) return;
  runTransaction(() => {
    const earliest = queryGet<{ seq: number }>(
      'SELECT MIN(start_seq) AS seq FROM runtime_context_segments WHERE agent_id = ?',
      [agentId],
    )?.seq;
    const range = earliest ? rangeBefore(agentId, earliest) : rangeBeforeLatestTurn(agentId);
    if (range) {
      const status = earliest ? 'archived' : 'completed';
      const { segmentId } = insertSegment(agentId, range, { status, summary: ARCHIVE_SUMMARY });
      // What an agent has done before the user first talks to it, be it for people on chat platforms, leaves no work
      // to go on with: it needs no review.
      const past = listPast(agentId, options);
      const phase = past.length === 0 || past.some(isFromUser) ? 'COMPACTED' : 'RUNNING';
      if (!earliest) updateState(agentId, { active_segment_id: segmentId, phase });
    }
    updateState(agentId, { legacy_archive_initialized: 1 });
  });
}

function rangeBeforeLatestTurn(agentId: string): SegmentRange | null {
  const latestUser = queryGet<{ seq: number }>(
    `SELECT seq FROM runtime_context_events WHERE agent_id = ? AND seq > 0 AND event_type = 'user/message'
      ORDER BY seq DESC LIMIT 1`,
    [agentId],
  );
  // A chat that is one overlong turn goes to the archive whole.
  return (
    (latestUser && rangeBefore(agentId, latestUser.seq)) ?? rangeBefore(agentId, Number.MAX_SAFE_INTEGER)
  );
}

/** From the agent's first event to the one before `seq`. */
function rangeBefore(agentId: string, seq: number): SegmentRange | null {
  const ofAgent =
    'SELECT seq, event_id AS id FROM runtime_context_events WHERE agent_id = ? AND seq BETWEEN 1 AND ? - 1';
  const first = queryGet<{ seq: number; id: string }>(`${ofAgent} ORDER BY seq LIMIT 1`, [agentId, seq]);
  const last = queryGet<{ seq: number; id: string }>(`${ofAgent} ORDER BY seq DESC LIMIT 1`, [agentId, seq]);
  return (
    first && last && { startSeq: first.seq, startEventId: first.id, endSeq: last.seq, endEventId: last.id }
  );
}
