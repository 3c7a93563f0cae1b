import type { MailAddress, MailMessageHead } from '../records/mail.ts';

type Head = Pick<MailMessageHead, 'from'> &
  Partial<Pick<MailMessageHead, 'replyTo' | 'to' | 'cc' | 'folders'>>;

/**
 * Whether the user has written a mail, so that an answer to it means its readers. Their website writes in their name,
 * too, and names in `Reply-To` who asks. What lies among the sent mails alone is theirs under whatever name, unless it
 * went to nobody else. `own` are all addresses of the user, `senders` those that count as theirs in `From`.
 */
export function isOwnMail(mail: Head, own: string[], senders = own): boolean {
  const { from, replyTo = [], to = [], cc = [], folders = [] } = mail;
  const namesOthers = (people: MailAddress[]) => people.some(person => !isOneOf(person, own));
  const isToOthers = namesOthers([...to, ...cc]);
  if (from.some(person => isOneOf(person, senders))) {
    // Who tries the form of their website may name another account of their own there.
    if (replyTo.length === 0 || (isToOthers && !namesOthers(replyTo))) return true;
  }
  const isSent = folders.some(({ specialUse }) => specialUse === '\\Sent');
  const hasArrived = folders.some(
    ({ specialUse, path }) => specialUse === '\\Inbox' || /^inbox$/i.test(path),
  );
  return isSent && !hasArrived && isToOthers;
}

const isOneOf = ({ address }: MailAddress, own: string[]): boolean =>
  own.some(email => email.toLowerCase() === address.toLowerCase());
