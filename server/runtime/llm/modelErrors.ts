import { t } from '../../i18n/index.ts';
import { NOT_HTTPS } from '../../shared/outside/index.ts';
import type { RetryReason } from '../../shared/records/chat.ts';
import { Refusal } from '../../shared/refusal.ts';
import { OFFICIAL_REFUSALS, OFFICIAL_UNAVAILABLE } from '../../shared/rules/messages/officialRefusals.ts';
import type { Retry } from './ask/index.ts';
import { ModelError, NO_PICTURES, OUT_OF_CREDIT, TOO_LONG, WEB_PAGE_CODE } from './errors.ts';

/** What went wrong at the model service, as the user is told. */
export type ModelFault =
  | 'unsupportedContent'
  | 'tooLong'
  | 'picturesTooLarge'
  | 'notHttps'
  | 'proxy'
  | 'connection'
  | 'rateLimit'
  | 'unauthorized'
  | 'forbidden'
  | 'notFound'
  | 'insufficientBalance'
  | 'badRequest'
  | 'serverError';

/**
 * The first that matches counts. Refused content comes first, as such errors also carry a 400, and lost
 * connections come before server errors, as a gateway wraps them in a 500.
 */
const FAULTS: { name: ModelFault; status?: number; words: RegExp }[] = [
  {
    name: 'unsupportedContent',
    words:
      /content\.type|image_url|invalid image|不支持.{0,8}(?:图片|图像)|unsupported.{0,300}(?:image|content type)/is,
  },
  { name: 'unsupportedContent', words: NO_PICTURES },
  { name: 'tooLong', status: 413, words: TOO_LONG },
  { name: 'notHttps', words: NOT_HTTPS },
  { name: 'proxy', status: 407, words: /407 Proxy Authentication/i },
  {
    name: 'connection',
    words:
      /APIConnection(?:Timeout)?Error|TransferEncodingError|Connection error|ECONNRESET|ETIMEDOUT|timed out/i,
  },
  // Some accounts without credit are told to come back later.
  { name: 'insufficientBalance', status: 402, words: OUT_OF_CREDIT },
  { name: 'rateLimit', status: 429, words: /RateLimitError/ },
  { name: 'unauthorized', status: 401, words: /AuthenticationError|Unauthorized/ },
  // Some vendors count a wrong key among the wrong parameters.
  { name: 'unauthorized', words: /api.?key (?:not valid|expired|invalid)|(?:incorrect|invalid) api.?key/i },
  { name: 'forbidden', status: 403, words: /PermissionDenied|Forbidden/ },
  { name: 'notFound', status: 404, words: /NotFoundError/ },
  { name: 'badRequest', status: 400, words: /BadRequestError/ },
  { name: 'serverError', status: 500, words: /InternalServerError|BadGateway|ServiceUnavailable/ },
];

export function faultOf(error: unknown): ModelFault | null {
  const text = chainOf(error)
    .map(link => `${link} ${(link as { code?: string }).code ?? ''}`)
    .join('\n');
  const status = Math.min(statusOf(error), 500);
  if (status === 413 && chainOf(error).some(link => link instanceof ModelError && link.hadPictures))
    return 'picturesTooLarge';
  return FAULTS.find(fault => fault.status === status || fault.words.test(text))?.name ?? null;
}

/** Why a request is sent again after this error. */
export function retryReasonOf(error: unknown): RetryReason {
  if (error instanceof ModelError && error.code === WEB_PAGE_CODE) return 'webPage';
  const text = String(error);
  if (text.includes('ECONNREFUSED')) return 'refused';
  if (/ENOTFOUND|EAI_AGAIN/.test(text)) return 'unknownHost';
  const fault = faultOf(error);
  return fault === 'rateLimit' || fault === 'serverError' ? fault : 'connection';
}

/** What a turn tells of a failed attempt. */
export function retryFacts({ error, ...retry }: Retry) {
  return { ...retry, reason: retryReasonOf(error), error: error.message };
}

/** What the user reads when the model service refused a request, with the provider's own words at the end. */
export function translateLlmError(error: unknown): string {
  const raw = error instanceof Error ? error.message : String(error ?? '');
  const fault = faultOf(error);
  const status = statusOf(error);
  return fault ? t(`llmError.${fault}`, { code: status >= 500 ? String(status) : '5xx', error: raw }) : raw;
}

/** Some failures speak to programs, or in one language only. Those of other runtimes may say nothing at all. */
export function inUsersWords({ message = '', code = '' }: { message?: string; code?: string }): string {
  if (code === 'NO_MODEL') return t('workflow.error.noModel');
  if (Object.hasOwn(OFFICIAL_REFUSALS['en-US'], code)) return t(`llmError.official.${code}`);
  // A company may have reasons that are newer than this version.
  return message.startsWith(OFFICIAL_UNAVAILABLE) ? t('llmError.official.key_unavailable') : message;
}

/** What the user can mend where the model is entered, or with their account. */
const MENDABLE = new Set<ModelFault | null>([
  'tooLong',
  'notHttps',
  'unauthorized',
  'forbidden',
  'notFound',
  'insufficientBalance',
]);

/** Why a model doesn't pass its test: in the provider's words alone where the user can only wait and try again. */
export const explainTest = (error: Error): string =>
  MENDABLE.has(faultOf(error)) ? translateLlmError(error) : error.message;

/** The HTTP status, which only the error or one that it wraps can tell; 0 without one. */
function statusOf(error: unknown): number {
  const statuses = chainOf(error).map(link => (link as { status?: unknown }).status);
  return statuses.find(status => typeof status === 'number') ?? 0;
}

/** The error and what it wraps, but for what the workbench itself has refused, and explained. */
function chainOf(error: unknown): unknown[] {
  const rest = error instanceof Error && error.cause ? chainOf(error.cause) : [];
  return error instanceof Refusal ? rest : [error ?? '', ...rest];
}
