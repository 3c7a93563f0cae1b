import { useEventListener } from '@vueuse/core';
import { parseStored, writeEntry } from '../../shared/platform/storage.ts';
import { hasOwnFiles, type OpenDraft } from './drafts.ts';
import type { ChatSession } from './records.ts';

const KEY = 'vantrel.sentDrafts';

/** The draft that was sent last in a conversation. */
interface SentDraft extends Pick<OpenDraft, 'since' | 'ts'> {
  /** Their paths. */
  files: string[];
  /** When it was sent, in milliseconds. */
  at: number;
}

export function tellSent({ id }: ChatSession, { since, ts }: OpenDraft, files: { path: string }[]): void {
  const sent: SentDraft = { since, ts, files: files.map(({ path }) => path), at: Date.now() };
  writeEntry(KEY, id, sent);
}

/** What is sent in one window goes from the others, in which it would be sent again, unless it was changed there. */
export function dropSentElsewhere(
  sessions: () => ChatSession[],
  drafts: { draftOf: (sessionId: string) => OpenDraft; dropDraft: (sessionId: string) => void },
): void {
  useEventListener(window, 'storage', ({ key, oldValue, newValue }: StorageEvent) => {
    if (key !== KEY) return;
    const before = parseStored<SentDraft>(oldValue);
    const now = parseStored<SentDraft>(newValue);
    for (const session of sessions()) {
      const sent = now[session.id];
      if (!sent || sent.at === before[session.id]?.at) continue;
      if (!isSent(drafts.draftOf(session.id), sent) || isAddedTo(session, sent)) continue;
      drafts.dropDraft(session.id);
      session.files = [];
    }
  });
}

/** Either this window has read a state of what was sent, or the other one has gone on from the last state here. */
function isSent({ ts, isUntouched }: OpenDraft, sent: SentDraft): boolean {
  if (ts === 0) return true;
  return isUntouched ? sent.since <= ts && ts <= sent.ts : ts === sent.since;
}

function isAddedTo(session: ChatSession, sent: SentDraft): boolean {
  if (session.uploads.length > 0) return true;
  return hasOwnFiles(session) && session.files.some(({ path }) => !sent.files.includes(path));
}
