import type { EmailAddress } from 'mailparser';
import type { MailAddress } from '../../../shared/records/mail.ts';

/** A header may hold hundreds of thousands; no letter is written to that many people. */
const MAX_PEOPLE = 1000;

interface AddressList {
  value: EmailAddress[];
}

/** Everybody whom an address header names, the members of its groups included. */
export function addresses(header: AddressList | AddressList[] | undefined): MailAddress[] {
  const lists = header ? [header].flat() : [];
  return people(lists.flatMap(list => list.value)).slice(0, MAX_PEOPLE);
}

function people(entries: EmailAddress[]): MailAddress[] {
  return entries.flatMap(({ name, address, group }) => {
    if (group) return people(group);
    return address ? { name: name || '', address: address.toLowerCase() } : [];
  });
}

/** The message ids in a header, in angle brackets. Each pattern passes over the text once, however hostile it is. */
export function messageIds(header: string | string[] | undefined): string[] {
  const texts = header ? [header].flat() : [];
  return [...new Set(texts.flatMap(idsIn))];
}

function idsIn(text: string): string[] {
  if (!text.includes('<'))
    return text
      .split(/\s+/)
      .filter(token => token.includes('@'))
      .map(inBrackets);
  const enclosed = text.match(/<[^<>\s]+>/g) ?? [];
  return enclosed.filter(id => id.slice(2, -2).includes('@'));
}

export function inBrackets(id: string): string {
  return `<${id.replace(/^</, '').replace(/>$/, '')}>`;
}

/** A subject without what replies and forwards put before it, for comparisons. */
export function normalizedSubject(subject: string | undefined): string {
  const prefixes = /^(?:(?:re|fwd?|答复|回复|转发)\s*[:：]\s*)+/i;
  return (subject ?? '').replace(prefixes, '').trim().toLowerCase();
}

export const isReply = (subject: string): boolean => /^(?:re|答复|回复)\s*[:：]/i.test(subject);

/** What the full-text search knows of the people in a message. */
export function searchableAddresses(...lists: MailAddress[][]): string {
  return lists
    .flat()
    .map(({ name, address }) => `${name} ${address}`)
    .join(' ');
}

/**
 * The date of a message as it is stored: when it was written, or, if nobody can tell or that lies in the future, when its
 * server got it.
 */
export function storedDate(written: Date | string | undefined, receivedAt?: Date | string): string {
  const now = new Date();
  const dates = [written, receivedAt].map(date => new Date(date ?? Number.NaN));
  // A year before the first can't be sorted as text.
  const date = dates.find(date => date.getUTCFullYear() >= 0 && date <= now);
  return (date ?? now).toISOString();
}
