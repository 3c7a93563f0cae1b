import type { FetchMessageObject, MessageAddressObject } from 'imapflow';
import type { MailAddress } from '../../../shared/records/mail.ts';
import { inBrackets, normalizedSubject, searchableAddresses, storedDate } from '../mime/headers.ts';
import type { MessageRecord } from '../mime/parse.ts';

/** What the server's summary tells of a message whose source is too large, or can't be read. */
export function envelopeMessage(
  { uid, envelope = {}, internalDate }: FetchMessageObject,
  folderId: string,
): MessageRecord {
  const { messageId, inReplyTo, subject = '' } = envelope;
  const people = { from: list(envelope.from), to: list(envelope.to), cc: list(envelope.cc) };
  const rfcMessageId = messageId ? inBrackets(messageId) : null;
  return {
    // Nobody knows whether another copy is the same, so none is.
    messageKey: `${rfcMessageId?.toLowerCase() ?? `uid-only:${uid}`}:uid:${folderId}:${uid}`,
    rfcMessageId,
    inReplyTo: inReplyTo ? inBrackets(inReplyTo) : null,
    references: [],
    subject,
    normalizedSubject: normalizedSubject(subject),
    ...people,
    bcc: [],
    replyTo: [],
    addresses: searchableAddresses(...Object.values(people)),
    date: storedDate(envelope.date, internalDate),
    textBody: '',
    htmlBody: '',
    bodyTruncated: true,
    isAutoReply: false,
    snippet: '',
    attachments: [],
  };
}

const list = (people: MessageAddressObject[] = []): MailAddress[] =>
  people.map(({ name = '', address = '' }) => ({ name, address }));
