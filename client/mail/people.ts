import type { MailAddress } from '../../server/shared/records/mail.ts';

/** Who wrote a mail, as lists name them. */
export function senderName(from: Partial<MailAddress>[] | undefined): string {
  const [first] = from ?? [];
  return first?.name || first?.address || 'Unknown';
}

export const isWrittenBy = (from: Partial<MailAddress>[], own: string[]): boolean =>
  from.some(({ address }) => own.some(email => email.toLowerCase() === address?.toLowerCase()));

/** Whom a mail went to, as lists name them. */
export const recipientNames = (people: Partial<MailAddress>[]): string =>
  people.map(({ name, address }) => name || address).join(', ');

/** Everybody with name and address, or a dash for nobody. */
export function fullNames(people: Partial<MailAddress>[]): string {
  const texts = people.map(({ name, address }) => (name ? `${name} <${address}>` : (address ?? '')));
  return texts.join(', ') || '—';
}
