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
  /** When it was begun: it stays the same draft while it is changed, in whichever window. */
  id: number;
}

/** A draft as this window knows it. */
export interface OpenDraft extends Draft {
  /** The `ts` with which it was read here, if another window has begun it, or this page before its reload. */
  readAt?: number;
}

const NONE: OpenDraft = { t: '', ts: 0, id: 0 };

/** What the user has written and not sent, one text a conversation. */
export function useDrafts() {
  const drafts = ref<Record<string, OpenDraft>>(readDrafts());

  const draftOf = (sessionId: string) => drafts.value[sessionId] ?? NONE;
  const getSessionInputText = (sessionId: string) => draftOf(sessionId).t;
  const draftTime = (sessionId: string) => draftOf(sessionId).ts;

  function setSessionInputText(sessionId: string, text: string, draft = draftOf(sessionId)): void {
    const now = Date.now();
    if (text.trim()) {
      drafts.value[sessionId] = { ...draft, t: text, ts: now, id: draft.id || now };
      const { readAt: _, ...stored } = draftOf(sessionId);
      writeEntry(TEXTS_KEY, sessionId, stored);
      return;
    }
    // Another window may have gone on with it.
    if (readDrafts()[sessionId]?.ts === draft.ts) writeEntry(TEXTS_KEY, sessionId);
    drafts.value[sessionId] = { ...NONE, t: text };
  }

  /** Takes a draft that leaves out of the composer, but for what belongs to the next message. */
  function takeDraft(sessionId: string, next: string): OpenDraft {
    const draft = draftOf(sessionId);
    setSessionInputText(sessionId, '');
    if (next) setSessionInputText(sessionId, next);
    return draft;
  }

  /** Puts what couldn't be sent before what was written since. */
  function returnDraft(sessionId: string, draft: OpenDraft, text: string): void {
    const writtenSince = getSessionInputText(sessionId);
    setSessionInputText(sessionId, [text, writtenSince].filter(Boolean).join('\n'), draft);
  }

  /** Another window has sent it, and keeps what is stored. */
  function dropDraft(sessionId: string): void {
    delete drafts.value[sessionId];
  }

  return {
    getSessionInputText,
    setSessionInputText,
    draftTime,
    draftOf,
    takeDraft,
    returnDraft,
    dropDraft,
  };
}

/** Older forms kept the bare text, or didn't tell when it was begun. */
function readDrafts(): Record<string, OpenDraft> {
  const stored = Object.entries(readStored<Partial<Draft> | string>(TEXTS_KEY));
  return Object.fromEntries(
    stored.map(([sessionId, draft]) => {
      const { t = '', ts = 0, id = ts } = typeof draft === 'string' ? { t: draft } : draft;
      return [sessionId, { t, ts, id, readAt: ts }];
    }),
  );
}

export const readDraftText = (sessionId: string): string => readDrafts()[sessionId]?.t ?? '';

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
