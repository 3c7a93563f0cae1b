import { t } from '../../i18n/index.ts';
import type api from '../../i18n/locales/zh-CN/api.ts';
import { Refusal } from '../../shared/refusal.ts';

type Reason = keyof (typeof api)['apps'];

interface RefuseOptions {
  status?: number;
  /** What the text names. */
  params?: Record<string, unknown>;
  /** Further members of the answer. */
  details?: Record<string, unknown>;
}

/** What can't be done with an app. The page knows it by its code: `workflowLastOne` is `APP_WORKFLOW_LAST_ONE`. */
export function refusal(why: Reason, { status = 400, params, details }: RefuseOptions = {}): Refusal {
  const code = `APP_${why.replace(/[A-Z]/g, letter => `_${letter}`).toUpperCase()}`;
  return new Refusal(status, t(`api.apps.${why}`, params), { code, details });
}
