import { t } from '../../../i18n/index.ts';
import type texts from '../../../i18n/locales/zh-CN/appFiles.ts';
import { Refusal } from '../../../shared/refusal.ts';

/** Why something can't become the files of an app. */
export const refuseFiles = (why: keyof typeof texts, path?: string): Refusal =>
  new Refusal(400, t(`appFiles.${why}`, { path }), { code: 'INVALID_FILES' });
