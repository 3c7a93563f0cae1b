import { SYSTEM_LOCALE } from '../config.ts';
import type { Locale } from '../shared/records/config.ts';
import enUS from './locales/en-US/index.ts';
import zhCN from './locales/zh-CN/index.ts';

export interface Catalogue {
  [name: string]: string | Catalogue;
}

const catalogues: Record<Locale, Catalogue> = { 'zh-CN': zhCN, 'en-US': enUS };

let setting: unknown = 'system';
let systemLocale = SYSTEM_LOCALE;

/** The text for a dotted key in the current language, with `{name}` placeholders filled in. */
export function t(key: string, params: Record<string, unknown> = {}): string {
  const text = lookUp(catalogues[currentLocale()], key) ?? lookUp(zhCN, key);
  if (typeof text !== 'string') return key;
  return Object.entries(params).reduce(
    (filled, [name, value]) => filled.replaceAll(`{${name}}`, () => String(value)),
    text,
  );
}

/** What is wrong, in one line. */
export const joinFaults = (faults: string[]): string =>
  faults.join(currentLocale() === 'zh-CN' ? '；' : '; ');

export function setLocale(locale: unknown): void {
  setting = locale;
}

/** For a thread, which has settings of its own. */
export const currentLocale = (): Locale => resolveLocale(setting);

/**
 * The user's browser can speak another language than the system that the backend runs in. Its page follows the browser
 * then, and our texts follow the page. `languages` is what it sends as `Accept-Language`, or what the desktop shell
 * hears from the system.
 */
export function followLanguages(languages = ''): void {
  if (/^[a-z]/i.test(languages)) systemLocale = languages;
}

export function resolveLocale(locale: unknown): Locale {
  if (locale === 'zh-CN' || locale === 'en-US') return locale;
  return /^zh/i.test(systemLocale) ? 'zh-CN' : 'en-US';
}

function lookUp(catalogue: Catalogue, key: string): string | Catalogue | undefined {
  let found: string | Catalogue | undefined = catalogue;
  for (const name of key.split('.')) {
    if (typeof found !== 'object' || !Object.hasOwn(found, name)) return undefined;
    found = found[name];
  }
  return found;
}
