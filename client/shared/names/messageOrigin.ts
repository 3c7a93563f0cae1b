import type { MessageOrigin } from '../../../server/shared/records/connectors.ts';
import { translate as t } from '../i18n.ts';

/** Who wrote a message on a chat platform, and in which chat: by the names that the platform tells, or else by its ids. */
export function originText({ senderName, senderId, chatName, chatId, isGroup }: MessageOrigin): string {
  const chat = isGroup ? chatName || t('common.groupChat', { id: chatId }) : t('common.privateChat');
  return [senderName || senderId, chat].filter(Boolean).join(' · ');
}
