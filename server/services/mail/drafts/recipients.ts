import { t } from '../../../i18n/index.ts';
import type { AddressInput, DraftMode, MailAddress, MailMessage } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { isMailAddress, readPerson } from '../../../shared/rules/mailAddress.ts';
import { isOwnMail } from '../../../shared/rules/ownMail.ts';

const MAX_RECIPIENTS = 100;
const MAX_NAME_LENGTH = 200;

/** The people in one line of a draft; a text holds addresses with commas between them. */
export function readRecipients(input: AddressInput | null | undefined): MailAddress[] {
  const entries = typeof input === 'string' ? partPeople(input) : (input ?? []);
  if (!Array.isArray(entries) || entries.length > MAX_RECIPIENTS) {
    throw new Refusal(400, t('mail.draft.tooManyRecipients'));
  }
  return entries.map(entry => {
    const given: Partial<MailAddress> = typeof entry === 'string' ? { address: entry } : (entry ?? {});
    const { name, address } = readPerson(String(given.address ?? ''));
    return {
      name: String(given.name || name || '')
        .replace(/[\r\n]+/g, ' ')
        .trim()
        .slice(0, MAX_NAME_LENGTH),
      address: readAddress(address),
    };
  });
}

/** Commas stand between addresses, and sometimes in a quoted name. */
function partPeople(text: string): string[] {
  const people: string[] = [];
  let isQuoted = false;
  for (const piece of text.split(',')) {
    if (isQuoted) people.push(`${people.pop()},${piece}`);
    else people.push(piece);
    if (piece.split('"').length % 2 === 0) isQuoted = !isQuoted;
  }
  return people;
}

function readAddress(text: string): string {
  const address = text.trim().toLowerCase();
  if (isMailAddress(address)) return address;
  throw new Refusal(400, t('mail.draft.badAddress', { address: address || t('mail.draft.noAddress') }));
}

/** Whom an answer to a message goes to, as long as its author says nothing else. `own` are all addresses of the user. */
export function defaultRecipients(
  mode: DraftMode,
  message: MailMessage,
  ownAddress: string,
  own: string[],
): { to: MailAddress[]; cc: MailAddress[] } {
  const { from, replyTo, to: receivers } = message;
  const author = replyTo.length > 0 ? replyTo : from;
  const others = (people: MailAddress[]) => people.filter(({ address }) => address !== ownAddress);
  // Who adds something to a mail of their own means its readers.
  const isOwn = isOwnMail(message, own, [ownAddress]);
  switch (mode) {
    case 'reply':
      return { to: withoutDoubles(isOwn ? receivers : author), cc: [] };
    case 'replyAll': {
      const to = isOwn ? receivers : [...author, ...receivers];
      return { to: withoutDoubles(others(to)), cc: withoutDoubles(others(message.cc)) };
    }
    case 'new':
    case 'forward':
      return { to: [], cc: [] };
  }
}

/** Everybody once, at the first place and under the last name. */
function withoutDoubles(people: MailAddress[]): MailAddress[] {
  return [...new Map(people.map(person => [person.address, person])).values()];
}
