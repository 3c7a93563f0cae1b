import type { AccentColor, LocaleSetting, Theme } from '../../records/config.ts';
import type { MenuLabels } from './labels.ts';

/** What the user can choose in the menus, in the order and with the labels that it has there. */
export const THEMES: Record<Theme, keyof MenuLabels> = {
  light: 'light',
  dark: 'dark',
  system: 'followSystem',
};

export const ACCENTS: Record<AccentColor, keyof MenuLabels> = {
  indigo: 'accentDefault',
  blue: 'accentBlue',
  teal: 'accentTeal',
  green: 'accentGreen',
  purple: 'accentPurple',
  rose: 'accentRose',
  orange: 'accentOrange',
};

export const LOCALES: LocaleSetting[] = ['system', 'zh-CN', 'en-US'];

export const FEATURES = ['lightApp', 'businessMap'] as const;
export type Feature = (typeof FEATURES)[number];
