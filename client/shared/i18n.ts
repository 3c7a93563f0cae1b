import { createI18n, type MessageContext } from 'vue-i18n';
import type { LocaleSetting } from '../../server/shared/records/config.ts';

export type Locale = Exclude<LocaleSetting, 'system'>;
type Texts = { [key: string]: string | Texts };

/**
 * The texts of the page in both languages. Each screen keeps its own in `texts/zh-CN.ts` and `texts/en-US.ts`
 * under a group of its name, such as `settings`; what several screens say is in `shared/texts`.
 */
const files = import.meta.glob<Texts>('../*/texts/*.ts', { eager: true, import: 'default' });

function gather(locale: Locale): Texts {
  const own = Object.entries(files).filter(([path]) => path.endsWith(`/${locale}.ts`));
  return Object.assign({}, ...own.map(([, texts]) => texts));
}

/** Only `{name}` has a meaning in a text; "@", "|" and other braces stand for themselves. */
function compileText(text: unknown) {
  const parts = String(text).split(/\{(\w+)\}/);
  return ({ named }: MessageContext) =>
    parts.map((part, at) => (at % 2 ? String(named(part) ?? `{${part}}`) : part)).join('');
}

export const clientI18n = createI18n({
  legacy: false,
  locale: resolveClientLocale('system'),
  fallbackLocale: 'zh-CN',
  messages: { 'zh-CN': gather('zh-CN'), 'en-US': gather('en-US') },
  messageCompiler: compileText,
  missingWarn: false,
  fallbackWarn: false,
});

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
}
