import { readStored, writeEntry } from './platform/storage.ts';

const KEY = 'vantrel.contextResetAt';

/** From when on a conversation counts for its agent; earlier messages are only shown. */
export function getContextResetAt(sessionId: string): string | undefined {
  const at = readStored<string>(KEY)[sessionId];
  const now = new Date().toISOString();
  if (!at || at <= now) return at;
  // The clock was set back since.
  writeEntry(KEY, sessionId, now);
  return now;
}

/** An earlier time than the one that is known changes nothing. */
export function resetContext(sessionId: string, at = new Date().toISOString()): void {
  const known = getContextResetAt(sessionId) ?? '';
  if (at > known) writeEntry(KEY, sessionId, at);
}
