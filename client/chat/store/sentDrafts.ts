import { useEventListener } from '@vueuse/core';
import { parseStored, writeEntry } from '../../shared/platform/storage.ts';
import { hasOwnFiles, type OpenDraft } from './drafts.ts';
import { type ChatSession, takeBack } from './records.ts';

const KEY = 'vantrel.sentDrafts';

/** The draft that was sent last in a conversation. */
interface SentDraft extends Pick<OpenDraft, 'id' | 'readAt'> {
  /** Their paths. */
  files: string[];
  /** When it was sent, in milliseconds. */
  at: number;
}

export function tellSent(session: ChatSession, { id, readAt }: OpenDraft, files: { path: string }[]): void {
  const sent: SentDraft = { id, readAt, files: files.map(({ path }) => path), at: Date.now() };
  writeEntry(KEY, session.id, sent);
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
      const draft = drafts.draftOf(session.id);
      if (isUnchanged(session, draft, sent)) {
        drafts.dropDraft(session.id);
        session.files = [];
      } else if (hasSameText(draft, sent)) {
        // It waits for its files: whether it is to leave once more, with them, is for the user to say.
        takeBack(session);
      }
    }
  });
}

function isUnchanged(session: ChatSession, draft: OpenDraft, sent: SentDraft): boolean {
  if (session.uploads.length > 0) return false;
  const areFilesSent = session.files.every(({ path }) => sent.files.includes(path));
  // Without words, nothing else tells what it is.
  if (!draft.t.trim()) return areFilesSent;
  return hasSameText(draft, sent) && (areFilesSent || !hasOwnFiles(session));
}

/** Either it was merely read here, or the other window has read it as it still is. */
const hasSameText = ({ ts, id, readAt }: OpenDraft, sent: SentDraft): boolean =>
  id === sent.id && (ts === readAt || ts === sent.readAt);
