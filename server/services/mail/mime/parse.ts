import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AttachmentStream, Headers, MailParser, MessageText, StructuredHeader } from 'mailparser';
import type { MailAddress } from '../../../shared/records/mail.ts';
import { idOf } from '../ids.ts';
import { saveAttachmentFile } from './attachmentFile.ts';
import {
  addresses,
  inBrackets,
  messageIds,
  normalizedSubject,
  searchableAddresses,
  storedDate,
} from './headers.ts';
import { textOfHtml } from './htmlText.ts';
import { createParser } from './parser.ts';
import { snippetOf } from './snippet.ts';

export const DEFAULT_LIMITS = {
  /** The largest source that is fetched and parsed. */
  messageBytes: 50 * 1024 * 1024,
  /** The largest attachment that is kept. */
  attachmentBytes: 25 * 1024 * 1024,
  /** The longest text, and the longest HTML, that is kept. */
  textCharacters: 2 * 1024 * 1024,
};
const MAX_SUBJECT_LENGTH = 10_000;

/** What is stored of one message. */
export interface MessageRecord {
  messageKey: string;
  rfcMessageId: string | null;
  inReplyTo: string | null;
  references: string[];
  subject: string;
  normalizedSubject: string;
  from: MailAddress[];
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  replyTo: MailAddress[];
  /** Everybody's name and address, for the search. */
  addresses: string;
  date: string;
  textBody: string;
  htmlBody: string;
  bodyTruncated: boolean;
  /** Nobody has written it: a program has answered, such as that of somebody who is away. */
  isAutoReply: boolean;
  snippet: string;
  attachments: AttachmentRecord[];
}

export interface AttachmentRecord {
  id: string;
  contentId: string | null;
  filename: string;
  mimeType: string;
  size: number;
  /** Below the folder of attachments. */
  storagePath: string | null;
  checksum: string | null;
  inline: boolean;
  omittedReason: 'MAIL_ATTACHMENT_TOO_LARGE' | null;
}

/** The source makes no sense to the parser, and never will. */
export class UnreadableMail extends Error {
  static readonly CODE = 'MAIL_UNREADABLE';
  override name = 'UnreadableMail';
  readonly code = UnreadableMail.CODE;
}

export interface ParseOptions {
  attachmentsDir: string;
  accountId: string;
  messageKey: string;
  /** When the server got the message, if it says so. */
  receivedAt?: Date | string;
  limits?: Partial<typeof DEFAULT_LIMITS>;
}

/** Reads the source of a message; its attachments go to their files while they stream by. */
export async function parseMime(source: Buffer, options: ParseOptions): Promise<MessageRecord> {
  const limits = { ...DEFAULT_LIMITS, ...options.limits };
  const parser = await createParser(limits.textCharacters);
  const attachments: AttachmentRecord[] = [];
  let body: MessageText | undefined;
  let part: AttachmentStream | MessageText | undefined;
  let refusal: Error | undefined;
  parser.on('error', error => {
    refusal ??= error;
    // The rest of the attachment never comes; who still reads it is told.
    if (part?.type === 'attachment') part.content.on('error', () => {}).destroy(error);
  });
  parser.end(source);
  try {
    for await (part of parser as AsyncIterable<AttachmentStream | MessageText>) {
      if (part.type === 'text') body = part;
      else attachments.push(await saveAttachment(part, attachments.length, options, limits.attachmentBytes));
    }
  } catch (error) {
    if (error !== refusal) throw error;
    // Nothing will ever name these files.
    for (const { storagePath } of attachments) {
      if (storagePath) await rm(join(options.attachmentsDir, storagePath), { force: true });
    }
    throw new UnreadableMail(refusal?.message);
  }
  return {
    messageKey: options.messageKey,
    ...readHeaders(parser.headers || new Map()),
    date: storedDate(writtenDate(parser), options.receivedAt),
    ...readBody(body, limits.textCharacters),
    attachments,
  };
}

async function saveAttachment(
  attachment: AttachmentStream,
  position: number,
  { attachmentsDir, accountId, messageKey }: ParseOptions,
  maxBytes: number,
): Promise<AttachmentRecord> {
  const { filename = '', contentId = '', contentType, contentDisposition } = attachment;
  const id = idOf('att', accountId, messageKey, position, filename, contentId);
  const storagePath = join(accountId, `${id}.bin`);
  const saved = await saveAttachmentFile(attachment.content, attachmentsDir, storagePath, maxBytes);
  attachment.release?.();
  return {
    id,
    contentId: contentId.replace(/^</, '').replace(/>$/, '') || null,
    filename: (writtenName(attachment) || filename || nameFor(contentType)).slice(0, 500),
    mimeType: (contentType || 'application/octet-stream').slice(0, 255),
    size: saved.size,
    storagePath: saved.isTooLarge ? null : storagePath,
    checksum: saved.checksum,
    inline: contentDisposition === 'inline' || Boolean(contentId),
    omittedReason: saved.isTooLarge ? 'MAIL_ATTACHMENT_TOO_LARGE' : null,
  };
}

/** The parser's own name for the file takes every header for Western that doesn't say what it is. */
function writtenName({ headers }: AttachmentStream): string | undefined {
  const params = (name: string) => (headers.get(name) as StructuredHeader | undefined)?.params;
  return params('content-disposition')?.filename || params('content-type')?.name;
}

/** Mails and invitations travel without a name, and nobody could open one that has no ending. */
function nameFor(contentType = ''): string {
  if (contentType === 'message/rfc822') return 'attachment.eml';
  return /^(?:text\/calendar|application\/ics)$/.test(contentType) ? 'attachment.ics' : 'attachment';
}

/** The parser takes a date that it can't read for today. */
function writtenDate({ headerLines }: MailParser): string | undefined {
  const { line = '' } = (headerLines || []).find(({ key }) => key === 'date') ?? {};
  return line.slice(line.indexOf(':') + 1).trim();
}

function readHeaders(headers: Headers) {
  // What each header is read as depends on its name alone.
  const header = (name: string) => headers.get(name) as never;
  const subject = String(header('subject') ?? '').slice(0, MAX_SUBJECT_LENGTH);
  const messageId: string | undefined = header('message-id');
  const people = {
    from: addresses(header('from')),
    to: addresses(header('to')),
    cc: addresses(header('cc')),
    bcc: addresses(header('bcc')),
    replyTo: addresses(header('reply-to')),
  };
  return {
    rfcMessageId: messageId ? inBrackets(messageId) : null,
    inReplyTo: messageIds(header('in-reply-to'))[0] ?? null,
    references: messageIds(header('references')),
    subject,
    normalizedSubject: normalizedSubject(subject),
    ...people,
    isAutoReply: /^\s*auto-replied\b/i.test(String(header('auto-submitted') ?? '')),
    addresses: searchableAddresses(...Object.values(people)),
  };
}

function readBody(body: MessageText | undefined, maxLength: number) {
  const { text: written = '', html = '' } = body ?? {};
  // The parser makes none of HTML that has files beside it, and nobody would find the mail by its words.
  const text = written.trim() || html.length > maxLength ? written : textOfHtml(html);
  return {
    textBody: text.slice(0, maxLength),
    htmlBody: html.slice(0, maxLength),
    bodyTruncated: text.length > maxLength || html.length > maxLength,
    snippet: snippetOf(text, html),
  };
}
