import { NOT_HTTPS } from '../../../shared/outside/index.ts';
import { NO_PICTURES, OUT_OF_CREDIT, TOO_LONG } from '../errors.ts';

/** What stays as it is, however often one asks, and whatever status it comes with. */
const LASTING = [OUT_OF_CREDIT, TOO_LONG, NO_PICTURES, NOT_HTTPS];

/** How a cut or unreachable connection reads when only the message tells: gateways pass it on as text. */
const BROKEN_CONNECTION = [
  'terminated',
  'ECONNRESET',
  'ETIMEDOUT',
  'EPIPE',
  'socket hang up',
  'fetch failed',
  'other side closed',
  'APIConnectionError',
  'TransferEncodingError',
  'payload is not completed',
  'Connection error',
];

/** Whether a failed model stream may be tried again. An HTTP status decides before any message does. */
export function isRetryableStreamError(error: unknown): boolean {
  const { status, statusCode, code, name, message } = (error ?? {}) as Partial<Error> & {
    status?: unknown;
    statusCode?: unknown;
    code?: unknown;
  };
  if (LASTING.some(words => words.test(`${code} ${message}`))) return false;
  const http = typeof status === 'number' ? status : statusCode;
  if (typeof http === 'number' && http >= 400) return [408, 409, 429].includes(http) || http >= 500;
  if (name === 'APIConnectionError' || name === 'APIConnectionTimeoutError') return true;
  return BROKEN_CONNECTION.some(sign => String(message ?? error).includes(sign));
}
