import { Forward, Reply, ReplyAll } from '@lucide/vue';
import type { MailMessage } from '../../../server/shared/records/mail.ts';

export const ANSWERS = [
  { mode: 'reply', icon: Reply },
  { mode: 'replyAll', icon: ReplyAll },
  { mode: 'forward', icon: Forward },
] as const;

/** What an answer to a whole thread answers: the newest mail that the user hasn't written. */
export function newestOfOthers(messages: MailMessage[], ownAddresses: string[]): MailMessage {
  const isOwn = ({ from }: MailMessage) => from.some(({ address }) => ownAddresses.includes(address));
  return messages.findLast(message => !isOwn(message)) ?? messages.at(-1)!;
}
