import { t } from '../../i18n/index.ts';
import type connectors from '../../i18n/locales/zh-CN/connectors.ts';
import { Refusal } from '../../shared/refusal.ts';

type Reason = keyof (typeof connectors)['refusals'];

/** What can't be done with a connector. The page knows it by its code: `noAgents` is `CONNECTOR_NO_AGENTS`. */
export function refusal(why: Reason, params?: Record<string, unknown>, status = 400): Refusal {
  const code = `CONNECTOR_${why.replace(/[A-Z]/g, letter => `_${letter}`).toUpperCase()}`;
  return new Refusal(status, t(`connectors.refusals.${why}`, params), { code, details: params });
}
