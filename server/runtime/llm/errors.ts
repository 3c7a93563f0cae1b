import { STATUS_CODES } from 'node:http';
import { isRecord } from '../../shared/isRecord.ts';

/** The endpoint was not reached, or its answer broke off: a passing fault. */
export class APIConnectionError extends Error {
  override name = 'APIConnectionError';
}

export class APIConnectionTimeoutError extends Error {
  override name = 'APIConnectionTimeoutError';
}

/** The user reads it in the chat, which keeps it. */
const MAX_MESSAGE_CHARS = 2000;

/** The model service refused or failed; the text begins with the HTTP status where there is one. */
export class ModelError extends Error {
  override name = 'ModelError';
  readonly status?: number;
  /** The vendor's own word for it, such as `invalid_api_key`. */
  readonly code?: string;
  /** The request that was refused held pictures. */
  hadPictures = false;

  constructor({ message, status, code }: Fault) {
    const text = status && !message.startsWith(String(status)) ? `${status} ${message}` : message;
    super(text.length > MAX_MESSAGE_CHARS ? `${text.slice(0, MAX_MESSAGE_CHARS - 1)}…` : text);
    if (status) this.status = status;
    if (code) this.code = code;
  }
}

interface Fault {
  message: string;
  status?: number;
  code?: string;
}

export function abortError(): Error {
  return Object.assign(new Error('The operation was aborted'), { name: 'AbortError' });
}

/** How vendors say, by word or code, that the account has to be topped up first. */
export const OUT_OF_CREDIT =
  /insufficient.?(?:balance|quota)|balance is (?:too low|insufficient)|exceeded_current_quota|arrearage|余额不足|欠费/i;

/** How they say that a request is longer than the model's window. Words about what may come in a minute aren't among them. */
export const TOO_LONG = new RegExp(
  [
    /context.?(?:length|window|size|limit)|(?:prompt|input|model).?length|max_seq_len/,
    /(?:prompt|input|request)\b.{0,40}too (?:long|large)|too many tokens|reduce the length/,
    /(?:prompt|inputs?)\b.{0,40}(?:(?:exceeds?|less than).{0,40}(?:length|tokens)|<= ?\d)|exceed(?:ed)? (?:model token limit|max message tokens)/,
    /(?:上下文|输入|prompt).{0,12}(?:过长|超长|超出|超过)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);

/** How they say that the model takes no pictures. */
export const NO_PICTURES =
  /images?(?: inputs?)? (?:is|are) not supported|support images?(?: inputs?)?\b|required for image inputs?/i;

export const WEB_PAGE_CODE = 'web_page';
const WEB_PAGE = 'the endpoint answered with a web page instead of a model’s answer';

/** The error of an answer that is no stream: an HTTP error, or a page where the answer should be. */
export function refusal(status: number, body: string): ModelError {
  const isPage = /^\s*<(!doctype|html)/i.test(body);
  if (status < 300 && (isPage || !body.trim())) {
    // The address leads somewhere else, which is the same as leading nowhere.
    const found = isPage ? WEB_PAGE : 'the endpoint answered with nothing';
    return new ModelError({ message: `${found}; check the base URL`, status: 404 });
  }
  if (isPage) {
    return new ModelError({ message: `${STATUS_CODES[status]}: ${WEB_PAGE}`, status, code: WEB_PAGE_CODE });
  }
  // One vendor puts its error into a list.
  const [answer] = [parseJson(body)].flat();
  const fault = faultIn(answer);
  const message = fault?.message || body.trim() || STATUS_CODES[status];
  return new ModelError({ message: message ?? 'unknown status', status, code: fault?.code });
}

/**
 * The failure that an answer tells of, whatever its HTTP status says. Vendors write it as
 * `{error: {message, code}}`, `{error: text}`, `{code, message}` or `{base_resp: {status_code, status_msg}}`.
 */
export function faultIn(answer: unknown): Fault | null {
  if (!isRecord(answer) || (Array.isArray(answer['choices']) && !answer['error'])) return null;
  const { error, base_resp: base } = answer;
  if (typeof error === 'string') return { message: error, ...causeIn(answer) };
  const told = isRecord(error) ? error : answer;
  const message = told['message'] ?? told['msg'] ?? told['detail'] ?? (isRecord(base) && base['status_msg']);
  if (typeof message === 'string' && message !== '') return { message, ...causeIn(told) };
  return isRecord(error) ? { message: JSON.stringify(error), ...causeIn(error) } : null;
}

/** Failures that vendors name by a word where others give the HTTP status. */
const STATUS_OF = new Map<unknown, number>([
  ['invalid_request_error', 400],
  ['invalid_api_key', 401],
  ['authentication_error', 401],
  ['permission_error', 403],
  ['rate_limit_exceeded', 429],
  ['rate_limit_error', 429],
  ['server_error', 500],
  ['api_error', 500],
  ['overloaded_error', 529],
]);

function causeIn({ code, status, type }: Record<string, unknown>): Pick<Fault, 'status' | 'code'> {
  const marks = [code, status, type];
  return {
    status: marks
      .map(mark => STATUS_OF.get(mark) ?? Number(mark))
      .find(number => Number.isInteger(number) && number >= 400 && number < 600),
    code: marks.find(mark => typeof mark === 'string' && Number.isNaN(Number(mark))) as string | undefined,
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
