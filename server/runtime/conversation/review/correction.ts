import type { ToolSchema } from '../../llm/types.ts';
import { UnreadEvidenceError } from './budget.ts';
import { FINISH_TOOL, READ_TOOL, REVIEW_TOOL_SCHEMAS } from './tools.ts';

/**
 * What a converging review still needs before it can finish: to read certain events, to look for evidence, or
 * to read what it has just found. Nothing means that it only has to submit.
 */
export type Correction =
  { type: 'read'; eventIds: string[] } | { type: 'locate' } | { type: 'locate-read' } | null;

const NEEDS_OTHER_EVIDENCE =
  /^(HISTORY_REVIEW_REQUIRED|UNKNOWN_|USER_AUTHORITY_REQUIRED|FAILED_TOOL_IS_NOT_COMPLETION_EVIDENCE)/;

export function correctionFor(refusal: Error): Correction {
  if (refusal instanceof UnreadEvidenceError) return { type: 'read', eventIds: refusal.eventIds };
  return NEEDS_OTHER_EVIDENCE.test(refusal.message) ? { type: 'locate' } : null;
}

/** The tools of a converging review. */
export function correctionTools(correction: Correction): ToolSchema[] {
  switch (correction?.type) {
    case 'locate':
      return REVIEW_TOOL_SCHEMAS;
    case 'read':
    case 'locate-read':
      return [READ_TOOL, FINISH_TOOL];
    case undefined:
      return [FINISH_TOOL];
  }
}

export function afterSearch(correction: Correction): Correction {
  return correction?.type === 'locate' ? { type: 'locate-read' } : correction;
}

export function afterRead(correction: Correction, readEventIds: ReadonlySet<string>): Correction {
  if (correction?.type !== 'read') return null;
  const eventIds = correction.eventIds.filter(id => !readEventIds.has(id));
  return eventIds.length > 0 ? { type: 'read', eventIds } : null;
}

export function afterFailedRead(correction: Correction, error: Error): Correction {
  const isUnknown = error.message.startsWith('EVENT_NOT_FOUND_OR_FORBIDDEN');
  return correction && isUnknown ? { type: 'locate' } : correction;
}
