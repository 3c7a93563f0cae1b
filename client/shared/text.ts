import { searchWords } from '../../server/shared/rules/text/searchWords.ts';
import { clientI18n } from './i18n.ts';

/** A date and time of this year as short as each language writes it, in local time: 3月7日 09:05, 3/7 09:05. */
export function formatDateLabel(date: Date): string {
  const time = [date.getHours(), date.getMinutes()].map(part => String(part).padStart(2, '0')).join(':');
  const month = date.getMonth() + 1;
  return isChinese() ? `${month}月${date.getDate()}日 ${time}` : `${month}/${date.getDate()} ${time}`;
}

/** The colour that was chosen, or one that a name always has. */
export function colorFromName(name?: string, chosen?: string): string {
  if (chosen && /^#[0-9a-f]{6}$/i.test(chosen)) return chosen;
  let hue = 0;
  for (let at = 0; at < (name ?? '').length; at++) hue = (hue * 31 + name!.charCodeAt(at)) % 360;
  return `hsl(${hue}, 55%, 52%)`;
}

/**
 * Whether a text has a word that takes many lines. The browser would need half a minute to lay out 100 KB of it, as it
 * adapts each letter to the next; the class `long-word` keeps it from that.
 */
export const hasLongWord = (text: string | null | undefined): boolean => /(?:^|\s)\S{1000}/.test(text ?? '');

export interface TextPiece {
  text: string;
  isMatch: boolean;
}

/**
 * Cuts a text at the places where it holds the query, whatever the letters' case; where its words are searched for one by
 * one, also at these.
 */
export function highlightMatch(
  text: string | null | undefined,
  query?: string,
  { byWords = false } = {},
): TextPiece[] {
  const wanted = query?.trim().normalize('NFC');
  if (!text) return [];
  if (!wanted) return [{ text, isMatch: false }];
  const places = [escapeRegExp(wanted), ...(byWords ? searchWords(wanted).flatMap(placesOf) : [])];
  return text
    .normalize('NFC')
    .split(new RegExp(`(${places.join('|')})`, 'iu'))
    .map((piece, at) => ({ text: piece, isMatch: at % 2 === 1 }))
    .filter(piece => piece.text);
}

/** Short words such as "a" stand in nearly every other; Chinese ones don't. */
function placesOf(word: string): string[] {
  const isParted = /^[\p{sc=Latin}\d]/u.test(word);
  if (isParted && word.length < 3) return [];
  return [`${isParted ? '(?<![\\p{L}\\p{N}])' : ''}${escapeRegExp(word)}`];
}

export function escapeRegExp(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

const isChinese = (): boolean => clientI18n.global.locale.value.startsWith('zh');

/** What belongs to a label, or what a person has said, behind it. */
export const labelled = (label: string, text: string): string =>
  `${label}${isChinese() ? '：' : ': '}${text}`;
/** What says more about a name, behind it. */
export const withAside = (name: string, aside: string): string =>
  isChinese() ? `${name}（${aside}）` : `${name} (${aside})`;

/** What stands between the names of a list. */
export const listMark = (): string => (isChinese() ? '、' : ', ');
export const joinList = (names: string[]): string => names.join(listMark());
