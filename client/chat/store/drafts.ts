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

/** What the user has written and not sent, one text a conversation. */
export function useDrafts() {
  const drafts = ref(readDrafts());

  const getSessionInputText = (sessionId: string) => drafts.value[sessionId]?.t ?? '';

  function setSessionInputText(sessionId: string, text: string): void {
    const isWritten = text.trim() !== '';
    const draft = { t: text, ts: isWritten ? Date.now() : 0 };
    drafts.value[sessionId] = draft;
    writeEntry(TEXTS_KEY, sessionId, isWritten ? draft : undefined);
  }

  const draftTime = (sessionId: string) => drafts.value[sessionId]?.ts ?? 0;

  return { getSessionInputText, setSessionInputText, draftTime };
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

export function setFiles(session: Pick<ChatSession, 'id' | 'files'>, files: Attachment[]): void {
  session.files = files;
  writeEntry(FILES_KEY, session.id, files.length > 0 ? files : undefined);
}
