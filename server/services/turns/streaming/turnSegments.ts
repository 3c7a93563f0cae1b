import type { TurnSegment } from '../../../shared/records/chat.ts';

/** The timelines of turns that have ended, until the report of their end takes them along. */
const finished = new Map<string, TurnSegment[]>();

/** In crew runs several members speak in one task, so the speaker is part of the key. */
export const segmentKey = (taskId: string, speakerId: string): string => `${taskId}:${speakerId}`;

export function keepTurnSegments(key: string, segments: TurnSegment[]): void {
  finished.set(key, segments);
}

export function takeTurnSegments(taskId: string, speakerId: string): TurnSegment[] | null {
  const key = segmentKey(taskId, speakerId);
  const segments = finished.get(key) ?? null;
  finished.delete(key);
  return segments;
}

/** Drops the timelines of all speakers of a task. */
export function clearTurnSegments(taskId: string): void {
  for (const key of finished.keys()) {
    if (key.startsWith(`${taskId}:`)) finished.delete(key);
  }
}
