/*
 * Turns each operation on plandecks and their categories into one call of `request` and hands its
 * promise on unchanged. Ids and names that become part of a path go through `url`, which encodes
 * them; names and markdown in a body go as plain JSON. Nothing is cached here, so a caller that
 * has changed something must fetch again to see the backend's state.
 */
import type { Plandeck, PlandeckSummary } from '../../../server/shared/records/plandecks.ts';
import { request, url } from './request.ts';

/** What a new card is made of. */
export type NewPlandeck = Partial<Plandeck> & Pick<Plandeck, 'id' | 'name' | 'agent'>;

/** Execution templates and their categories. */
export const plandecksApi = {
  getPlandecks: () => request<{ plandecks?: PlandeckSummary[] }>('GET', '/api/plandecks'),
  getPlandeck: (id: string) => request<Plandeck>('GET', url`/api/plandecks/${id}`),
  getPlandeckMd: (id: string) => request<{ markdown?: string }>('GET', url`/api/plandecks/${id}/md`),
  createPlandeck: (card: NewPlandeck) => request<{ plandeck: Plandeck }>('POST', '/api/plandecks', card),
  updatePlandeck: (id: string, fields: Partial<Plandeck>) =>
    request('PUT', url`/api/plandecks/${id}`, fields),
  updatePlandeckMd: (id: string, markdown: string) =>
    request('PUT', url`/api/plandecks/${id}/md`, { markdown }),
  deletePlandeck: (id: string) => request('DELETE', url`/api/plandecks/${id}`),
  // `replace` goes out as `false` when the caller leaves it out, so the body holds it either way.
  importPlandeck: (markdown: string, replace = false) =>
    request<{ plandeck: Plandeck }>('POST', '/api/plandecks/import', { markdown, replace }),

  getPlandeckCategories: () =>
    request<{ categories?: string[]; order?: string[] }>('GET', '/api/plandeck/categories'),
  createPlandeckCategory: (name: string) => request('POST', '/api/plandeck/categories', { name }),
  deletePlandeckCategory: (name: string) => request('DELETE', url`/api/plandeck/categories/${name}`),
  setPlandeckCategoryOrder: (order: string[]) => request('POST', '/api/plandeck/categories/order', { order }),
};
