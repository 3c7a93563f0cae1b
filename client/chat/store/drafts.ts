import { ref } from 'vue';
import type { Attachment } from '../../../server/shared/records/chat.ts';
import { readStored, writeEntry } from '../../shared/platform/storage.ts';
import type { ChatSession } from './records.ts';

const TEXTS_KEY = 'vantrel.drafts';
const FILES_KEY = 'vantrel.draftFiles';

interface Draft {
  /** The text. */
  t: string;
  /** When it was last changed, in milliseconds. */
  ts: number;
}

/** A draft as this window knows it. */
export interface OpenDraft extends Draft {
  /** The oldest state that this window has seen of it; 0 when there is none. */
  since: number;
  /** It is as another window, or this page before its reload, has left it. */
  isUntouched?: boolean;
}

const NONE: OpenDraft = { t: '', ts: 0, since: 0 };

/** What the user has written and not sent, one text a conversation. */
export function useDrafts() {
  const drafts = ref<Record<string, OpenDraft>>(
    Object.fromEntries(
      Object.entries(readDrafts()).map(([id, draft]) => [
        id,
        { ...draft, since: draft.ts, isUntouched: true },
      ]),
    ),
  );

  const draftOf = (sessionId: string) => drafts.value[sessionId] ?? NONE;
  const getSessionInputText = (sessionId: string) => draftOf(sessionId).t;
  const draftTime = (sessionId: string) => draftOf(sessionId).ts;

  function setSessionInputText(sessionId: string, text: string): void {
    const before = draftOf(sessionId);
    const isWritten = text.trim() !== '';
    const draft = { t: text, ts: isWritten ? Date.now() : 0 };
    drafts.value[sessionId] = { ...draft, since: isWritten ? before.since || draft.ts : 0 };
    if (isWritten) writeEntry(TEXTS_KEY, sessionId, draft);
    // Another window may have gone on with it.
    else if (readDrafts()[sessionId]?.ts === before.ts) writeEntry(TEXTS_KEY, sessionId);
  }

  /** Takes a draft that leaves out of the composer, but for what belongs to the next message. */
  function takeDraft(sessionId: string, next: string): OpenDraft {
    const draft = draftOf(sessionId);
    setSessionInputText(sessionId, next);
    // It may come back.
    drafts.value[sessionId] = { ...draftOf(sessionId), since: draft.since };
    return draft;
  }

  /** Another window has sent it, and keeps what is stored. */
  function dropDraft(sessionId: string): void {
    delete drafts.value[sessionId];
  }

  return { getSessionInputText, setSessionInputText, draftTime, draftOf, takeDraft, dropDraft };
}

/** An older form kept the bare text. */
function readDrafts(): Record<string, Draft> {
  const stored = Object.entries(readStored<Draft | string>(TEXTS_KEY));
  return Object.fromEntries(
    stored.map(([id, draft]) => [id, typeof draft === 'string' ? { t: draft, ts: 0 } : draft]),
  );
}

/** The files that go with what isn't sent yet. */
export const readDraftFiles = (sessionId: string) => readStored<Attachment[]>(FILES_KEY)[sessionId] ?? [];

/** Conversations whose files were chosen, or taken out, in this window. */
const withOwnFiles = new WeakSet<object>();
export const hasOwnFiles = (session: ChatSession) => withOwnFiles.has(session);

export function setFiles(session: ChatSession, files: Attachment[]): void {
  session.files = files;
  withOwnFiles.add(session);
  writeEntry(FILES_KEY, session.id, files.length > 0 ? files : undefined);
}
