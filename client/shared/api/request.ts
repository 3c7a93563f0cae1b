import { OFFICIAL_UNAVAILABLE } from '../../../server/shared/rules/messages/officialRefusals.ts';
import { clientI18n, translate as t } from '../i18n.ts';

const API_KEY_ENTRY = 'morlith_api_key';
const TIMEOUT_MS = 60_000;
const SLOW_MS = 3000;

/** Statuses that have a general text; with any other one the backend's own words are shown. */
const GENERAL_STATUSES = [401, 403, 404, 500, 502, 503];
/** A failed request: its message is the text to show to the user. */
export class RequestError extends Error {
  /** The HTTP status; missing when no answer arrived. */
  status?: number;
  /** The parsed answer, with the backend's own `error` and often a machine-readable `code`. */
  data?: Answer;

  constructor(message: string, answer: { status?: number; data?: Answer } = {}) {
    super(message);
    this.name = 'RequestError';
    Object.assign(this, answer);
  }
}

/** What it was about isn't there, or no longer. */
export const isMissing = (error: unknown): boolean => error instanceof RequestError && error.status === 404;

/** The backend has given this reason. */
export const isRefusedWith = (error: unknown, code: string): error is RequestError =>
  error instanceof RequestError && error.data?.code === code;

/** The backend is away; the same request may well succeed later. */
export class Unreachable extends RequestError {
  constructor() {
    super(t('failure.unreachable'));
  }
}

// biome-ignore lint/suspicious/noExplicitAny: the shape of an answer is known to the caller alone
export type Answer = any;
export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export interface RequestOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
  /** It goes on when the page is closed; browsers refuse more than 64 KB then. */
  keepalive?: boolean;
}

/** For what waits until a model has spoken. */
export const PATIENT: RequestOptions = { timeoutMs: 24 * 60 * 60 * 1000 };

/** Sends one request, with a file or with JSON, to the backend and answers with the parsed body, or fails with a `RequestError`. */
export async function request<T = Answer>(
  method: Method,
  path: string,
  body?: unknown,
  { signal, timeoutMs = TIMEOUT_MS, keepalive }: RequestOptions = {},
): Promise<T> {
  const timeLimit = AbortSignal.timeout(timeoutMs);
  const isFile = body instanceof Blob;
  try {
    const sent = performance.now();
    const response = await fetch(path, {
      method,
      headers: {
        'Content-Type': isFile ? 'application/octet-stream' : 'application/json',
        ...authorization(),
      },
      body: isFile || body === undefined ? body : JSON.stringify(body),
      signal: signal ? AbortSignal.any([signal, timeLimit]) : timeLimit,
      keepalive,
    });
    const took = Math.round(performance.now() - sent);
    if (took > SLOW_MS) console.warn(`[watchdog] 慢请求 ${method} ${path}：${took}ms`);
    const data = await readBody(response);
    if (!response.ok)
      throw new RequestError(errorText(data, response.status), { status: response.status, data });
    return data;
  } catch (error) {
    if (signal?.aborted) throw error;
    throw explain(error, `${method} ${path}`, timeLimit.aborted);
  }
}

async function readBody(response: Response): Promise<Answer> {
  if (!response.headers.get('content-type')?.includes('application/json')) {
    return { error: (await response.text()) || `HTTP ${response.status}` };
  }
  const body = await response.json();
  // Some routes answer `error: {code, message}`; whoever reads a failure finds both where all others have them.
  const named = response.ok ? null : body?.error;
  return typeof named === 'object' && named ? { ...body, ...named, error: named.message } : body;
}

function errorText(data: Answer, status: number): string {
  return data?.error || data?.message || data?.detail || `HTTP ${status}`;
}

function explain(error: unknown, what: string, timedOut: boolean): RequestError {
  if (timedOut) {
    console.error(`[API] Timeout for ${what}`);
    return new RequestError(t('failure.timeout'));
  }
  if (error instanceof SyntaxError) {
    console.error(`[API] Backend returned non-JSON for ${what}:`, error);
    return new RequestError(t('failure.unreadable'));
  }
  if (error instanceof RequestError) {
    console.error(`[API] ${what} failed:`, error.message);
    return new RequestError(friendlyError(error), error);
  }
  console.error(`[API] Network error for ${what}:`, error);
  return new Unreachable();
}

/** Each browser says in its own words that a part of the page couldn't be fetched. */
const PART_MISSING = /dynamically imported module|^Importing a module script failed/;

/** The text that a failure shows: that of its code or its status where there is one, else the backend's own. */
export function friendlyError({ message, status, data }: Partial<RequestError>): string {
  // Companies name reasons of their own, which may be newer than this version.
  const known = textOfCode(data?.code, data) ?? textOfCode(data?.general);
  if (known) return known;
  if (message?.startsWith(OFFICIAL_UNAVAILABLE)) return t('failure.code.key_unavailable');
  if (PART_MISSING.test(message ?? '')) return t('failure.unreachable');
  if (status && GENERAL_STATUSES.includes(status)) return t(`failure.${status}`);
  return message || (status ? `HTTP ${status}` : t('failure.unknown'));
}

/** What the page says about a failure that the backend has named; nothing when only the backend has words for it. */
export function textOfCode(code: unknown, details?: Record<string, unknown>): string | undefined {
  const key = `failure.code.${code}`;
  return code && clientI18n.global.te(key) ? t(key, details ?? {}) : undefined;
}

/** The header that carries the user's API key; none when no key is stored. */
export function authorization(): { Authorization?: string } {
  const key = getApiKey();
  return key ? { Authorization: `Bearer ${key}` } : {};
}

export function getApiKey(): string {
  try {
    return localStorage.getItem(API_KEY_ENTRY) ?? '';
  } catch {
    return '';
  }
}

/** Builds an address and encodes every inserted value: `` url`/api/jobs/${id}` ``. */
export function url(texts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}
