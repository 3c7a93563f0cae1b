import { isReply, normalizedSubject } from '../mime/headers.ts';
import type { ThreadedMessage } from './group.ts';

const LONGEST_PAUSE_MS = 28 * 24 * 60 * 60 * 1000;
/** A hostile head may name thousands. */
const MAX_AUTHORS = 5;

/**
 * Finds what an answer without references answers, as some programs write none. Many people write "Invoice": the newest
 * mail with its subject counts only if each of the two went to the other's author, and not long ago. To be asked for
 * each message once, in their order.
 */
export function answersBySubject(messages: ThreadedMessage[]): (index: number) => number | undefined {
  /** The newest mail from somebody to somebody about something. */
  const newest = new Map<string, number>();
  const key = (subject: string, author: string, recipient: string) => `${author}\n${recipient}\n${subject}`;
  return index => {
    const message = messages[index]!;
    const subject = normalizedSubject(message.subject);
    if (!subject) return undefined;
    const authors = new Set(message.authors.slice(0, MAX_AUTHORS));
    const recipients = new Set(message.recipients);
    const pairs = [...authors].flatMap(author => [...recipients].map(recipient => ({ author, recipient })));
    const candidates =
      message.references.length === 0 && isReply(message.subject)
        ? pairs.map(({ author, recipient }) => newest.get(key(subject, recipient, author)) ?? -1)
        : [];
    const answered = candidates.reduce((latest, candidate) => Math.max(latest, candidate), -1);
    for (const { author, recipient } of pairs) newest.set(key(subject, author, recipient), index);
    const isRecent = () =>
      Date.parse(message.date) - Date.parse(messages[answered]!.date) <= LONGEST_PAUSE_MS;
    return answered >= 0 && isRecent() ? answered : undefined;
  };
}
