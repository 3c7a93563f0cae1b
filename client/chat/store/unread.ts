import { useEventListener } from '@vueuse/core';
import { watch } from 'vue';
import { readStored, writeEntry } from '../../shared/platform/storage.ts';
import type { ChatSession } from './records.ts';

const KEY = 'vantrel.unread';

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

/** What is read in one window is read in all others, which have counted it, too. */
export function readTogether(sessions: {
  all: () => ChatSession[];
  isViewed: (session: ChatSession) => boolean;
  markRead: (session: ChatSession) => void;
}): void {
  useEventListener(window, 'storage', ({ key }: StorageEvent) => {
    if (key !== KEY) return;
    for (const session of sessions.all()) {
      const isCounted = recallUnread(session.id) > 0;
      if (isCounted && sessions.isViewed(session)) writeEntry(KEY, session.id);
      else if (!isCounted && session.unreadCount > 0) sessions.markRead(session);
    }
  });
}
