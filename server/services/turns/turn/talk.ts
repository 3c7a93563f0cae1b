import { listAsides } from '../../../models/chatNews.ts';
import {
  listConversation,
  nameFormerPictures,
  prepareScope,
  type StoredEvent,
} from '../../../runtime/conversation/index.ts';
import type { ConversationScope } from '../../../runtime/conversation/types.ts';
import type { HistoryItem } from '../../../shared/records/chat.ts';
import { projectHistoryEvents } from './projectHistory.ts';
import { findPictures } from './userEvent.ts';

/** Of events that were taken from a row of the history. */
const LEGACY_ID = /^legacy:[^:]+:(.+):\d+$/;

/**
 * The open part of the chat between the user and an agent. Its beginning was taken from the history, in which all stands
 * that has come into the chat: that is told by records, as it would else pass for words of the two.
 */
export function listTalk(scope: ConversationScope): StoredEvent[] {
  const events = listConversation(scope);
  const rowOf = (event: StoredEvent) => LEGACY_ID.exec(event.eventId)?.[1];
  const rows = new Set(events.flatMap(event => rowOf(event) ?? []));
  if (rows.size === 0) return events;
  const asides = listAsides([...rows]);
  return events.filter(event => !asides.has(rowOf(event) ?? ''));
}

/** Takes over chats from before the store, and pictures from before they were files, without the message that is being sent now. */
export function prepareChat(scope: ConversationScope, excludeMessageId?: string): void {
  // Rows arrive one by one, but the ids of their tool calls must differ.
  let position = 0;
  const projectLegacy = (history: HistoryItem[]) => {
    const events = projectHistoryEvents(history, position);
    position += events.length;
    return events;
  };
  prepareScope(scope, { projectLegacy, excludeMessageId });
  nameFormerPictures(scope, findPictures);
}
