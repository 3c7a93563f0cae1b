import { randomBytes, timingSafeEqual } from 'node:crypto';
import { backendUrl } from '../../shared/loopback.ts';

/** Known only to the outside agent frameworks that this process has given work. */
const CALLBACK_SECRET = randomBytes(16).toString('hex');

export const CALLBACK_PATH = '/webhook/task-complete';

/** Where an outside agent framework reports that it has finished. */
export const callbackUrl = (): string => `${backendUrl()}${CALLBACK_PATH}?t=${CALLBACK_SECRET}`;

export function isCallbackSecret(given: unknown): boolean {
  const [one, other] = [Buffer.from(String(given)), Buffer.from(CALLBACK_SECRET)];
  return one.length === other.length && timingSafeEqual(one, other);
}
