import type { LocaleSetting } from '../../records/config.ts';

export type MenuLocale = Exclude<LocaleSetting, 'system'>;

/** A name that no registrar gives away: the place of the documentation until it has a site of its own. */
const HELP_SITE = 'https://vantrel.example';

/** The language of the menus; `hostLocale` is that of the system, as far as it can be asked. */
export function resolveMenuLocale(setting: unknown, hostLocale?: string): MenuLocale {
  if (setting === 'zh-CN' || setting === 'en-US') return setting;
  return !hostLocale || /^zh/i.test(hostLocale) ? 'zh-CN' : 'en-US';
}

/** The address of the online help: the configured one, when a browser may open it, else the product's own. */
export function resolveHelpDocsUrl(locale: MenuLocale, configuredUrl?: string | null): string {
  const language = locale === 'zh-CN' ? 'zh' : 'en';
  const configured = URL.parse(configuredUrl?.replaceAll('{locale}', language) ?? '');
  if (configured && /^https?:$/.test(configured.protocol)) return configured.href;
  return `${HELP_SITE}/${language}/docs`;
}
