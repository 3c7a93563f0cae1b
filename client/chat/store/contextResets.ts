import { readStored, writeStored } from './storage.ts';

const KEY = 'vantrel.contextResetAt';

/** From when on a conversation counts for its agent; earlier messages are only shown. */
export function getContextResetAt(sessionId: string): string | undefined {
  return readStored<string>(KEY)[sessionId];
}

export function resetContext(sessionId: string): void {
  writeStored(KEY, { ...readStored(KEY), [sessionId]: new Date().toISOString() });
}
