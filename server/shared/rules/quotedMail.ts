import type { Locale } from '../records/config.ts';

/** The line above a quoted or forwarded mail. */
export const QUOTE_TITLES: Record<Locale, string> = {
  'zh-CN': '---- 原邮件 ----',
  'en-US': '---- Original message ----',
};
const TITLE = new RegExp(`(?<![^\\n])(?:${Object.values(QUOTE_TITLES).join('|')})(?=\\r?\\n|$)`, 'g');

/** Parts what somebody has typed, which may quote others itself, from the mail that is quoted below it. */
export function partQuoted(text: string): { typed: string; quoted: string } {
  const at = [...text.matchAll(TITLE)].at(-1)?.index;
  return at === undefined
    ? { typed: text, quoted: '' }
    : { typed: text.slice(0, at).trimEnd(), quoted: text.slice(at) };
}
