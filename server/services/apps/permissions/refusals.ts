import { t } from '../../../i18n/index.ts';
import type texts from '../../../i18n/locales/zh-CN/appPermissions.ts';
import { Refusal } from '../../../shared/refusal.ts';

type Reason = keyof typeof texts;

/** What the app may not do. */
export const denied = (why: Reason, params?: Record<string, unknown>): Refusal =>
  new Refusal(403, t(`appPermissions.${why}`, params), { code: 'PERMISSION_DENIED' });

/** What nobody can be asked for in this form. */
export const invalid = (why: Reason, params?: Record<string, unknown>): Refusal =>
  new Refusal(400, t(`appPermissions.${why}`, params), { code: 'INVALID_ARGUMENT' });
