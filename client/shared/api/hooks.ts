/*
 * Puts the routes under `/api/hooks` into typed methods that each make one `request` and keep
 * nothing. Pausing, resuming, deleting and changing the delivery mode name no type for their
 * answer, so a caller learns the new state by asking `getHooks` again.
 */
import type { DeliveryMode, Hook, HookFire } from '../../../server/shared/records/hooks.ts';
import { request, url } from './request.ts';

/** What wakes agents. */
export const hooksApi = {
  /** Of one agent, by its bare id, or of all. */
  getHooks: (agentId?: string) =>
    request<{ hooks?: Hook[] }>('GET', agentId ? url`/api/hooks?agentId=${agentId}` : '/api/hooks'),
  pauseHook: (id: string) => request('POST', url`/api/hooks/${id}/pause`),
  resumeHook: (id: string) => request('POST', url`/api/hooks/${id}/resume`),
  updateHookDeliveryMode: (id: string, deliveryMode: DeliveryMode) =>
    request('PATCH', url`/api/hooks/${id}/delivery-mode`, { deliveryMode }),
  deleteHook: (id: string) => request('DELETE', url`/api/hooks/${id}`),
  getHookFires: (id: string) => request<{ fires?: HookFire[] }>('GET', url`/api/hooks/${id}/fires`),
  // Takes both ids, since the route finds a firing beneath its hook.
  retryHookFire: (id: string, fireId: string) => request('POST', url`/api/hooks/${id}/fires/${fireId}/retry`),
};
