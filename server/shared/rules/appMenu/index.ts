export { ACCENTS, FEATURES, LOCALES, THEMES } from './choices.ts';
export type { MenuItemTemplate } from './entries.ts';
export { resolveHelpDocsUrl, resolveMenuLocale } from './language.ts';
export { buildPageMenu } from './pageMenu.ts';
export { type AppMenuActions, type AppMenuState, buildAppMenu, buildTrayMenu } from './shellMenu.ts';
