export { ACCENTS, FEATURES, type Feature, LOCALES, THEMES } from './choices.ts';
export type { MenuActions, MenuItemTemplate, MenuState } from './entries.ts';
export { type MenuLabels, menuLabels } from './labels.ts';
export { resolveHelpDocsUrl, resolveMenuLocale } from './language.ts';
export { buildPageMenu } from './pageMenu.ts';
export { type AppMenuActions, type AppMenuState, buildAppMenu, buildTrayMenu } from './shellMenu.ts';
