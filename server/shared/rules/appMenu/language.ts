import type { Locale } from '../../records/config.ts';

/** The language of the menus; `hostLocale` is that of the system, as far as it can be asked. */
export function resolveMenuLocale(setting: unknown, hostLocale?: string): Locale {
  if (setting === 'zh-CN' || setting === 'en-US') return setting;
  return !hostLocale || /^zh/i.test(hostLocale) ? 'zh-CN' : 'en-US';
}

/** The configured address of the online help, when a browser may open it; the product has no site of its own yet. */
export function resolveHelpDocsUrl(locale: Locale, configuredUrl: string | null): string | null {
  const language = locale === 'zh-CN' ? 'zh' : 'en';
  const configured = URL.parse(configuredUrl?.replaceAll('{locale}', language) ?? '');
  return configured && /^https?:$/.test(configured.protocol) ? configured.href : null;
}
