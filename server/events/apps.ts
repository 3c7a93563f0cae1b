/*
 * Broadcasts the id of a mini app that was created or updated.
 */
import { broadcast } from './sse.ts';

export const created = (appId: string): void => broadcast('app_created', { appId });
export const updated = (appId: string): void => broadcast('app_updated', { appId });
