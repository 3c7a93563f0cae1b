import { runTransaction } from '../../../models/db.ts';
import type { ConversationScope } from '../types.ts';
import { listEvents, listLastWords, parseJson } from './events.ts';
import type {
  Checkpoint,
  Citation,
  ContextSnapshot,
  Phase,
  Recovery,
  StoredEvent,
  TaskRecord,
} from './records.ts';
import { allVisible } from './scope.ts';
import { getSegment } from './segments.ts';
import { readReviewed, readState, updateState } from './state.ts';

/** Where the conversation stands, as far as the scope can see it. */
export function getCheckpoint(scope: ConversationScope): Checkpoint {
  const state = readState(scope.agentId);
  const active = getSegment(scope, state.active_segment_id);
  const pending = getSegment(scope, state.pending_segment_id);
  const activeSegment = active?.status === 'completed' ? active : null;
  const recovery = activeSegment && parseJson<Recovery | null>(state.recovery_json, null);
  const visibleRecovery = recovery && allVisible(scope, recovery)(recovery) ? recovery : null;
  return {
    phase: visiblePhase(state.phase, activeSegment !== null, visibleRecovery !== null),
    activeSegment,
    pendingSegment: pending?.status === 'active' ? pending : null,
    recovery: visibleRecovery,
  };
}

/** The checkpoint with the tasks, which may have come together over years, and the lasting preferences. */
export function getSnapshot(scope: ConversationScope): ContextSnapshot {
  const reviewed = readReviewed(scope.agentId);
  const tasks = parseJson<TaskRecord[]>(reviewed.tasks_json, []);
  const durable = parseJson<Citation[]>(reviewed.durable_json, []);
  return {
    ...getCheckpoint(scope),
    tasks: tasks.filter(allVisible(scope, tasks)),
    durable: durable.filter(allVisible(scope, durable)),
  };
}

/** The events that no summary stands for yet. */
export function listActiveEvents(scope: ConversationScope): StoredEvent[] {
  return listEvents(scope, getCheckpoint(scope).activeSegment?.endSeq);
}

/** The same behind the last words that the newest summary covers: what the user says next may refer to them. */
export function listConversation(scope: ConversationScope): StoredEvent[] {
  const { activeSegment } = getCheckpoint(scope);
  if (!activeSegment) return listEvents(scope);
  return [...listLastWords(scope, activeSegment.endSeq), ...listEvents(scope, activeSegment.endSeq)];
}

/** Starts the review that a compaction calls for, or starts it over. */
export function beginReview(scope: ConversationScope): void {
  const { phase, activeSegment } = getCheckpoint(scope);
  if (!activeSegment) throw new Error('COMPACTED_SEGMENT_REQUIRED');
  if (phase !== 'COMPACTED' && phase !== 'REVIEWING') throw new Error(`CANNOT_REVIEW_FROM_${phase}`);
  updateState(scope.agentId, { phase: 'REVIEWING' });
}

/**
 * Keeps what the review found. Completed tasks it left out go to the archive; nothing is deleted. What outlives tasks
 * stays until the user has taken it back.
 */
export function completeReview(scope: ConversationScope, recovery: Recovery): ContextSnapshot {
  return runTransaction(() => {
    const snapshot = getSnapshot(scope);
    if (snapshot.phase !== 'REVIEWING' || !snapshot.activeSegment) throw new Error('REVIEW_NOT_ACTIVE');
    const submitted = new Set(recovery.tasks.map(task => task.taskId));
    const visible = new Set(snapshot.tasks.map(task => task.taskId));
    const kept = parseJson<TaskRecord[]>(readReviewed(scope.agentId).tasks_json, []).flatMap(
      (task): TaskRecord[] => {
        if (submitted.has(task.taskId)) return [];
        if (!visible.has(task.taskId)) return [task];
        return [task.status === 'completed' ? { ...task, status: 'archived' } : task];
      },
    );
    updateState(scope.agentId, {
      phase: 'READY',
      recovery_json: JSON.stringify(recovery),
      tasks_json: JSON.stringify([...recovery.tasks, ...kept]),
      durable_json: JSON.stringify(
        parseJson<Citation[]>(readReviewed(scope.agentId).durable_json, [])
          .filter(one => !isAmong(one, recovery.durable) && !isAmong(one, recovery.ended))
          .concat(recovery.durable),
      ),
    });
    return getSnapshot(scope);
  });
}

const isAmong = ({ eventId, text }: Citation, list: Citation[] = []) =>
  list.some(other => other.eventId === eventId && other.text === text);

/** Lets the agent go on after an accepted review. */
export function resume(scope: ConversationScope): void {
  if (getCheckpoint(scope).phase !== 'READY') throw new Error('VALID_RECOVERY_REQUIRED');
  updateState(scope.agentId, { phase: 'RUNNING' });
}

/** The review is still owed. */
export function cancelReview({ agentId }: ConversationScope): void {
  if (readState(agentId).phase === 'REVIEWING') updateState(agentId, { phase: 'COMPACTED' });
}

/**
 * A phase counts only with the summary it belongs to: a scope that can't see it has nothing to review. And a
 * review whose result the scope can't see must be done again.
 */
function visiblePhase(stored: Phase, hasSegment: boolean, hasRecovery: boolean): Phase {
  if (!hasSegment) return 'RUNNING';
  return stored === 'READY' && !hasRecovery ? 'COMPACTED' : stored;
}
