import { createI18n, type MessageContext } from 'vue-i18n';
import type { Locale } from '../../server/shared/records/config.ts';
import { recall, remember } from './platform/remembered.ts';

const LOCALE_KEY = 'vantrel-locale';

export type Texts = { [key: string]: string | Texts };
type MessageFunction = (context: MessageContext) => string;
type Messages = { [key: string]: MessageFunction | Messages };

/**
 * The texts of the page in both languages. Each screen keeps its own in `texts/zh-CN.ts` and `texts/en-US.ts`
 * under a group of its name, such as `settings`; what several screens say is in `shared/texts`. The first bundle has
 * only those and the first screen's, without its `texts/later`; `loadLaterTexts` brings the others.
 */
const firstTexts = import.meta.glob<Texts>('../{shared,chat}/texts/*.ts', { eager: true, import: 'default' });

function gather(files: Record<string, Texts>, locale: Locale): Messages {
  const own = Object.entries(files).filter(([path]) => path.endsWith(`/${locale}.ts`));
  return toMessages(Object.assign({}, ...own.map(([, texts]) => texts)));
}

function toMessages(texts: Texts): Messages {
  return Object.fromEntries(
    Object.entries(texts).map(([key, text]) => [
      key,
      typeof text === 'string' ? toMessage(text) : toMessages(text),
    ]),
  );
}

/**
 * `{name}` stands for a value, `(s)` and `(entry|entries)` for what the number before them asks for; "@", "|" and other
 * braces stand for themselves.
 */
function toMessage(text: string): MessageFunction {
  return ({ named }) => {
    let isOne = false;
    return text.replace(
      /\{(\w+)\}|\((?:s|([\w ]+)\|([\w ]+))\)/g,
      (found, name?: string, one = '', many = 's') => {
        if (!name) return isOne ? one : many;
        const value = String(named(name) ?? found);
        isOne = value === '1';
        return value;
      },
    );
  };
}

export const clientI18n = createI18n({
  legacy: false,
  // That of the last visit, until the settings are read.
  locale: resolveClientLocale(recall(LOCALE_KEY)),
  fallbackLocale: 'zh-CN',
  messages: { 'zh-CN': gather(firstTexts, 'zh-CN'), 'en-US': gather(firstTexts, 'en-US') },
  missingWarn: false,
  fallbackWarn: false,
});

/** Every screen outside the first bundle waits for this, and so does what the first one opens later. */
export async function loadLaterTexts(): Promise<void> {
  const { laterTexts } = await import('./laterTexts.ts');
  for (const locale of ['zh-CN', 'en-US'] as const) {
    clientI18n.global.mergeLocaleMessage(locale, gather(laterTexts, locale));
  }
}

/** For code outside components; components use `useI18n()`. */
export const translate = clientI18n.global.t;

export function resolveClientLocale(setting: string): Locale {
  if (!setting || setting === 'system') {
    return navigator.language?.toLowerCase().startsWith('zh') ? 'zh-CN' : 'en-US';
  }
  return setting === 'en-US' ? 'en-US' : 'zh-CN';
}

export function setClientLocale(setting: string): void {
  clientI18n.global.locale.value = resolveClientLocale(setting);
  remember(LOCALE_KEY, setting);
}
