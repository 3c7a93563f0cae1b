import type { MailAddress } from '../../server/shared/records/mail.ts';

/** Who wrote a mail, as lists name them. */
export function senderName(from: Partial<MailAddress>[] | undefined): string {
  const [first] = from ?? [];
  return first?.name || first?.address || 'Unknown';
}

/** Everybody with name and address, or a dash for nobody. */
export function fullNames(people: Partial<MailAddress>[]): string {
  const texts = people.map(({ name, address }) => (name ? `${name} <${address}>` : (address ?? '')));
  return texts.join(', ') || '—';
}
