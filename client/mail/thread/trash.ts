import type { MailThread } from '../../../server/shared/records/mail.ts';

/** Whether all of a thread lies in the trash, where deleting is for good. The lists leave it out then, too. */
export function isInTrash({ messages }: Pick<MailThread, 'messages'>): boolean {
  const places = messages.flatMap(({ folders }) => folders);
  return places.length > 0 && places.every(({ specialUse }) => specialUse === '\\Trash');
}
