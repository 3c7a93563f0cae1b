import type { PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import { request } from './request.ts';

/** Execution templates. */
export const plandecksApi = {
  getPlandecks: () => request<{ plandecks?: PlandeckSummary[] }>('GET', '/api/plandecks'),
};
