import type { MailAddress } from '../../../server/shared/records/mail.ts';
import { readPerson } from '../../../server/shared/rules/mailAddress.ts';

export type Recipient = Partial<MailAddress> & Pick<MailAddress, 'address'>;

/** Commas and semicolons part addresses, in Chinese writing too; those inside quotes belong to a name. */
const PIECES = /(?:"[^"]*"|[^,;，；])+/g;

/** The people in a typed or pasted text, with their names where it has them. */
export function readRecipients(text: string): Recipient[] {
  const pieces = (text.match(PIECES) ?? []).map(piece => piece.trim()).filter(Boolean);
  return pieces.map(readPerson);
}

/** Whether what is typed ends with a sign that parts addresses, and not inside a quoted name. */
export function isFinished(text: string): boolean {
  return /[,;，；]\s*$/.test(text) && (text.match(/"/g) ?? []).length % 2 === 0;
}

export function addRecipients(people: Recipient[], text: string): Recipient[] {
  const all = new Map(people.map(person => [person.address, person]));
  for (const person of readRecipients(text)) if (!all.has(person.address)) all.set(person.address, person);
  return [...all.values()];
}
