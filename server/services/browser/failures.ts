import { Refusal } from '../../shared/refusal.ts';
import { inLanguage } from './inLanguage.ts';

const STATUS: Record<string, number> = {
  NOT_FOUND: 404,
  CONFIRMATION_EXPIRED: 410,
  HOST_TIMEOUT: 504,
  PAGE_LOADING: 504,
  HOST_NOT_READY: 409,
  HOST_DISCONNECTED: 409,
  USER_TAKEOVER: 409,
  STALE_ELEMENT: 409,
  STALE_SNAPSHOT: 409,
  SNAPSHOT_REQUIRED: 409,
  CREDENTIALS_FORBIDDEN: 403,
  CONFIRMATION_DENIED: 403,
  PERMISSION_DENIED: 403,
  READ_FORBIDDEN: 403,
  FILE_IS_SECRET: 403,
};

/** What went wrong, for the agent in a result of its tool, and for the page in the answer of a route. */
export const failure = (code: string, message: string): Refusal =>
  new Refusal(STATUS[code] ?? 400, inLanguage(message), { code });
