import { ref } from 'vue';
import { readStored, writeStored } from './storage.ts';

const KEY = 'vantrel.drafts';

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
    writeStored(KEY, Object.fromEntries(written));
  }

  const draftTime = (sessionId: string) => drafts.value[sessionId]?.ts ?? 0;

  return { getSessionInputText, setSessionInputText, draftTime };
}

/** An older form kept the bare text. */
function readDrafts(): Record<string, Draft> {
  const stored = Object.entries(readStored<Draft | string>(KEY));
  return Object.fromEntries(
    stored.map(([id, draft]) => [id, typeof draft === 'string' ? { t: draft, ts: 0 } : draft]),
  );
}
