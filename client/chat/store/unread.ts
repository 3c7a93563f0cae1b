import { watch } from 'vue';
import { readStored, writeEntry } from '../../shared/storage.ts';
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
