import type { SessionEvent } from '../../session/types.ts';

/** An event of a plain chat as it is kept for good. */
export type StoredEvent = SessionEvent & { eventId: string; role: string; fidelity: string };

/**
 * `RUNNING`: ordinary work. `COMPACTED`: a new summary stands, and a review is owed before the agent goes on.
 * `REVIEWING`: the review runs, or broke off. `READY`: its result is accepted.
 */
export type Phase = 'RUNNING' | 'COMPACTED' | 'REVIEWING' | 'READY';

/** A closed part of the conversation, from one event to another. */
export interface SegmentRange {
  startSeq: number;
  endSeq: number;
  startEventId: string;
  endEventId: string;
}

export interface ContextSegment extends SegmentRange {
  segmentId: string;
  agentId: string;
  /** Missing until the summary has been made. */
  summary: string | null;
  /** `active` waits for its summary, `completed` is the newest one, `archived` lies behind another. */
  status: 'active' | 'completed' | 'archived';
  createdAt: string;
}

/** Something that is true of the conversation, and the event that shows it. */
export interface Citation {
  text: string;
  eventId: string;
}

export const TASK_STATUSES = ['active', 'completed', 'superseded', 'archived'] as const;

export interface TaskRecord {
  taskId: string;
  text: string;
  originEventId: string;
  status: (typeof TASK_STATUSES)[number];
}

/** Where the agent stands after a compaction, as its review found it in the history. */
export interface Recovery {
  goal: Citation;
  constraints: Citation[];
  verifiedDone: Citation[];
  unfinished: Citation[];
  nextStep: string;
  uncertainties: string[];
  tasks: TaskRecord[];
  /** What the user has newly said that outlives tasks, such as preferences. */
  durable: Citation[];
  /** What the user has said earlier and taken back since. */
  ended?: Citation[];
  reviewedSegmentId: string;
  reviewedAt: string;
}

export interface Checkpoint {
  phase: Phase;
  /** The segment whose summary the agent works from. */
  activeSegment: ContextSegment | null;
  /** The segment whose summary is still to be made. */
  pendingSegment: ContextSegment | null;
  recovery: Recovery | null;
}

export interface ContextSnapshot extends Checkpoint {
  tasks: TaskRecord[];
  /** What outlives tasks, oldest first. */
  durable: Citation[];
}

/** The others are cold: only a search finds them. */
export function isWorkingTask({ status }: TaskRecord): boolean {
  return status === 'active' || status === 'completed';
}
