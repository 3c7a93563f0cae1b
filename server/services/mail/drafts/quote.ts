import { currentLocale, t } from '../../../i18n/index.ts';
import type { DraftMode, MailAddress, MailSender } from '../../../shared/records/mail.ts';
import { QUOTE_TITLES } from '../../../shared/rules/quotedMail.ts';
import { escapeHtml } from '../../../shared/rules/text/escapeHtml.ts';
import type { MessageRow } from '../database/rows.ts';
import { textOfHtml } from '../mime/htmlText.ts';
import { storedList } from '../storedList.ts';
import { MAX_TEXT_LENGTH } from './content.ts';

interface Quote {
  text: string;
  /** A forwarded mail as it was laid out; empty where the text alone says what it did. */
  forwarded: string;
}

/**
 * What an answer says of the message that it answers, below two empty lines for what the author writes. The end of a
 * very long text stays away. `note` stands between the two. Agents write a text of their own without the quote in it: for them, every forwarded mail stands
 * apart.
 */
export function quote(mode: DraftMode, message: MessageRow, author: MailSender, note = ''): Quote {
  const isForward = mode === 'forward';
  const head = isForward ? headLines(message) : [attribution(message)];
  const written = message.text_body.trim() ? message.text_body : textOfHtml(message.html_body);
  const lines = written.split(/\r?\n/).map(line => `> ${line}`);
  const title = QUOTE_TITLES[currentLocale()];
  const text = ['', '', ...(note ? [note, ''] : []), title, ...head, ...lines]
    .join('\n')
    .slice(0, MAX_TEXT_LENGTH);
  const plain = author === 'agent' ? escapeHtml(written).replace(/\r?\n/g, '<br>') : '';
  const html = message.html_body.trim() || plain;
  return { text, forwarded: isForward && html ? laidOut([title, ...head], html) : '' };
}

function attribution(message: MessageRow): string {
  const [author] = storedList<MailAddress>(message.from_json);
  return t('mail.draft.wrote', { ...writtenAt(message), name: author?.name || author?.address || '' });
}

function headLines(message: MessageRow): string[] {
  const { date, time } = writtenAt(message);
  const people = (json: string) =>
    storedList<MailAddress>(json)
      .map(({ name, address }) => (name ? `${name} <${address}>` : address))
      .join(', ');
  const head = {
    from: people(message.from_json),
    date: `${date} ${time}`,
    subject: message.subject,
    to: people(message.to_json),
    cc: people(message.cc_json),
  };
  return Object.entries(head).flatMap(([name, value]) =>
    value ? `${t(`mail.draft.head.${name}`)}${value}` : [],
  );
}

function writtenAt({ message_date: iso }: MessageRow): { date: string; time: string } {
  const locale = currentLocale() === 'zh-CN' ? 'zh-CN' : 'en-GB';
  const format = (style: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, style).format(new Date(iso));
  return { date: format({ dateStyle: 'long' }), time: format({ timeStyle: 'short' }) };
}

/** A page within a letter: it has no head of its own, and what its body looks like is kept. */
function laidOut(head: string[], html: string): string {
  // What begins behind the last end of a tag is none, and would be looked at again at the start of each other one.
  const end = html.lastIndexOf('>') + 1;
  const tags = html
    .slice(0, end)
    .replace(/<!doctype[^>]*>|<\/?(?:html|head|meta|base|link)\b[^>]*>/gi, '')
    .replace(/<title\b[^<>]*>[^<]*<\/title>/gi, '');
  const page = (tags + html.slice(end)).replace(/<(\/?)body\b/gi, '<$1div');
  return `<p>${head.map(escapeHtml).join('<br>')}</p>\n${page}`.slice(0, MAX_TEXT_LENGTH);
}
