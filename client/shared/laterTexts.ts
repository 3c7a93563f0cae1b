import type { Texts } from './i18n.ts';

/** The texts of every screen that isn't part of the first bundle, and of what the first one opens later. */
export const laterTexts = import.meta.glob<Texts>(
  ['../*/texts/*.ts', '!../{shared,chat}/texts/*.ts', '../*/texts/later/*.ts'],
  { eager: true, import: 'default' },
);
