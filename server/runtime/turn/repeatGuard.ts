import { createHash } from 'node:crypto';
import { isRecord } from '../../shared/isRecord.ts';
import { parseExactly } from '../../shared/longNumbers.ts';
import type { LoopGuard } from '../../shared/records/chat.ts';
import type { ToolCall } from '../llm/types.ts';

/** Counts how often in a row the model has made the very same call. */
export type RepeatGuard = Required<LoopGuard>;

export const WARN_AT_REPEATS = 3;
export const STOP_AT_REPEATS = 6;

/** Starts anew, or where an earlier turn left off. */
export function openRepeatGuard({ lastCallHash = null, repeatCount }: Partial<LoopGuard> = {}): RepeatGuard {
  const isCount = Number.isInteger(repeatCount);
  return {
    lastCallHash,
    repeatCount: isCount ? Math.min(Math.max(repeatCount!, 0), STOP_AT_REPEATS - 1) : 0,
  };
}

export function countCall(guard: RepeatGuard, call: ToolCall): RepeatGuard {
  const lastCallHash = createHash('sha256')
    .update(`${call.name}::${canonical(call.arguments)}`)
    .digest('hex');
  return { lastCallHash, repeatCount: lastCallHash === guard.lastCallHash ? guard.repeatCount + 1 : 1 };
}

/** The same arguments read the same, however the model ordered or spaced them. */
function canonical(json: string): string {
  return JSON.stringify(parseExactly(json), (_, value) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value,
  );
}
