import { Forward, Reply, ReplyAll } from '@lucide/vue';
import type { MailMessage } from '../../../server/shared/records/mail.ts';
import { isOwnMail } from '../../../server/shared/rules/ownMail.ts';

export const ANSWERS = [
  { mode: 'reply', icon: Reply },
  { mode: 'replyAll', icon: ReplyAll },
  { mode: 'forward', icon: Forward },
] as const;

/** What an answer to a whole thread answers: the newest mail that the user hasn't written. */
export function newestOfOthers(messages: MailMessage[], ownAddresses: string[]): MailMessage {
  return messages.findLast(message => !isOwnMail(message, ownAddresses)) ?? messages.at(-1)!;
}
