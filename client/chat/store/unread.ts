import { useEventListener } from '@vueuse/core';
import { watch } from 'vue';
import { readStored, writeEntry } from '../../shared/platform/storage.ts';
import { type ChatSession, wasToldBy } from './records.ts';

const KEY = 'vantrel.unread';
const READ_KEY = 'vantrel.readUntil';

/** How much of a conversation was still unread when the page was closed. */
export const recallUnread = (sessionId: string): number => readStored<number>(KEY)[sessionId] ?? 0;

/** Keeps for a reload what is unread, for as long as its conversation is there. */
export function rememberUnread(sessions: () => Pick<ChatSession, 'id' | 'unreadCount'>[]): void {
  watch(
    () => new Map(sessions().map(({ id, unreadCount }) => [id, unreadCount])),
    (now, before) => {
      for (const id of new Set([...before.keys(), ...now.keys()])) {
        if (now.get(id) !== before.get(id)) writeEntry(KEY, id, now.get(id) || undefined);
      }
    },
  );
}

/** Up to when the replies in a conversation have been read, in whichever window. */
export const recallRead = (sessionId: string): string => readStored<string>(READ_KEY)[sessionId] ?? '';

export function rememberRead({ id, toldUntil }: Pick<ChatSession, 'id' | 'toldUntil'>): void {
  if (toldUntil && !wasToldBy(recallRead(id), toldUntil)) writeEntry(READ_KEY, id, toldUntil);
}

/** What is read in one window is read in all others, which have counted it, too. */
export function readTogether(sessions: {
  all: () => ChatSession[];
  isViewed: (session: ChatSession) => boolean;
  clearUnread: (session: ChatSession) => void;
}): void {
  useEventListener(window, 'storage', ({ key }: StorageEvent) => {
    if (key !== KEY) return;
    for (const session of sessions.all()) {
      const isCounted = recallUnread(session.id) > 0;
      if (isCounted && sessions.isViewed(session)) writeEntry(KEY, session.id);
      else if (!isCounted && session.unreadCount > 0) sessions.clearUnread(session);
    }
  });
}
