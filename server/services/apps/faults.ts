import { t } from '../../i18n/index.ts';
import type texts from '../../i18n/locales/zh-CN/appFaults.ts';

/** Notes what is wrong with an app: where, and why. */
export type Report = (where: string, why: keyof typeof texts, params?: Record<string, unknown>) => void;

/** Collects what is wrong in words for the app's author. */
export const reportTo =
  (errors: string[]): Report =>
  (where, why, params = {}) => {
    // What was declared instead may be anything.
    const shown = Object.entries(params).map(([name, value]) => [
      name,
      typeof value === 'object' ? JSON.stringify(value) : value,
    ]);
    errors.push(`${where}: ${t(`appFaults.${why}`, Object.fromEntries(shown))}`);
  };
