/*
 * Builds the bytes with which an IMAP server answers a FETCH, from a stored mail. `fetchAnswer`
 * adds the items asked for in a fixed order, and `envelope` reads the headers out of the raw
 * source. Text is handled as latin1, one character for each byte, so that the announced lengths
 * are right.
 */
import addressparser from 'nodemailer/lib/addressparser';
import type { StoredMail } from './mailbox.ts';

/** The answer to one FETCH of one mail; `items` is what stands between the parentheses. */
export function fetchAnswer(mail: StoredMail, items: string): Buffer {
  // The UID is given whether or not it was asked for.
  const parts: (string | Buffer)[] = [`UID ${mail.uid}`];
  if (/\bFLAGS\b/.test(items)) parts.push(`FLAGS (${[...mail.flags].join(' ')})`);
  if (/\bMODSEQ\b/.test(items)) parts.push(`MODSEQ (${mail.modseq})`);
  // A `size` set on the mail wins over the real length, even when it is 0.
  if (/RFC822\.SIZE/.test(items)) parts.push(`RFC822.SIZE ${mail.size ?? mail.raw.length}`);
  if (/\bINTERNALDATE\b/.test(items)) parts.push(`INTERNALDATE "${mail.received}"`);
  if (/\bENVELOPE\b/.test(items)) parts.push(`ENVELOPE ${envelope(mail.raw)}`);
  // `BODY.PEEK[]<0.100>` gives the limit 100 and an answer beginning `BODY[]<0> {100}`. A shorter
  // mail announces its own length instead.
  const [, , limit] = /BODY\.PEEK\[\](<0\.(\d+)>)?/.exec(items) ?? [];
  if (items.includes('BODY.PEEK[]')) {
    const source = mail.raw.subarray(0, limit ? Number(limit) : undefined);
    parts.push(Buffer.concat([Buffer.from(`BODY[]${limit ? '<0>' : ''} {${source.length}}\r\n`), source]));
  }
  // Puts a space before each part and drops the first one.
  const bytes = parts.flatMap(part => [' ', part]).slice(1);
  return Buffer.concat(['(', ...bytes, ')\r\n'].map(part => Buffer.from(part as string, 'latin1')));
}

function envelope(raw: Buffer): string {
  const head = raw.toString('latin1').split(/\r?\n\r?\n/, 1)[0]!;
  // Joins folded headers into one line, as `header` reads only to the end of a line.
  const unfolded = head.replace(/\r?\n[ \t]+/g, ' ');
  const header = (name: string) => new RegExp(`^${name}:[ \\t]*(.*)$`, 'im').exec(unfolded)?.[1];
  const people = (name: string) => addresses(header(name));
  // Stands for both From and Sender; a Sender header is not read. IMAP fixes the order of the ten
  // fields.
  const sender = people('From');
  return `(${[
    text(header('Date')),
    text(header('Subject')),
    sender,
    sender,
    people('Reply-To'),
    people('To'),
    people('Cc'),
    people('Bcc'),
    text(header('In-Reply-To')),
    text(header('Message-ID')),
  ].join(' ')})`;
}

function addresses(value: string | undefined): string {
  // The parser of addresses takes its time over a hostile header, which is not what is tested here.
  const people = value && value.length < 10_000 ? addressparser(value, { flatten: true }) : [];
  if (people.length === 0) return 'NIL';
  return `(${people
    .map(({ name, address = '' }) => {
      const [mailbox, host] = address.split('@');
      return `(${text(name || undefined)} NIL ${text(mailbox)} ${text(host)})`;
    })
    .join('')})`;
}

/**
 * A literal with its length needs no escaping of quotes or line breaks. A missing value is NIL, an
 * empty one `{0}`.
 */
const text = (value: string | undefined): string =>
  value === undefined ? 'NIL' : `{${value.length}}\r\n${value}`;
