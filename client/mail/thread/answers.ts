import { Forward, Reply, ReplyAll } from '@lucide/vue';
import type { MailMessage } from '../../../server/shared/records/mail.ts';
import { isWrittenBy } from '../people.ts';

export const ANSWERS = [
  { mode: 'reply', icon: Reply },
  { mode: 'replyAll', icon: ReplyAll },
  { mode: 'forward', icon: Forward },
] as const;

/** What an answer to a whole thread answers: the newest mail that the user hasn't written. */
export function newestOfOthers(messages: MailMessage[], ownAddresses: string[]): MailMessage {
  return messages.findLast(({ from }) => !isWrittenBy(from, ownAddresses)) ?? messages.at(-1)!;
}
