import { ref } from 'vue';
import type { Attachment } from '../../../server/shared/records/chat.ts';
import { readStored, writeStored } from '../../shared/storage.ts';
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
    drafts.value[sessionId] = { t: text, ts: text.trim() ? Date.now() : 0 };
    const written = Object.entries(drafts.value).filter(([, { t }]) => t.trim());
    writeStored(TEXTS_KEY, Object.fromEntries(written));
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
  const { [session.id]: _before, ...others } = readStored<Attachment[]>(FILES_KEY);
  writeStored(FILES_KEY, files.length > 0 ? { ...others, [session.id]: files } : others);
}
