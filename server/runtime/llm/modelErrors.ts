import { t } from '../../i18n/index.ts';

interface ErrorKind {
  key: string;
  pattern: RegExp;
}

/**
 * The first that matches names the error. Refused content comes first, as such errors also carry a 400, and
 * lost connections come before server errors, as a gateway wraps them in a 500.
 */
const KINDS: ErrorKind[] = [
  {
    key: 'unsupportedContent',
    pattern:
      /content\.type|image_url|invalid image|不支持.{0,8}(?:图片|图像)|unsupported.*(?:image|content type)/is,
  },
  {
    key: 'connection',
    pattern: /APIConnectionError|TransferEncodingError|Connection error|ECONNRESET|ETIMEDOUT|timed out/i,
  },
  { key: 'rateLimit', pattern: /RateLimitError|(?<!\d)429(?!\d)/ },
  { key: 'unauthorized', pattern: /AuthenticationError|Unauthorized|(?<!\d)401(?!\d)/ },
  { key: 'forbidden', pattern: /PermissionDenied|Forbidden|(?<!\d)403(?!\d)/ },
  { key: 'notFound', pattern: /NotFoundError|(?<!\d)404(?!\d)/ },
  { key: 'insufficientBalance', pattern: /Insufficient.?Balance|余额不足|欠费|(?<!\d)402(?!\d)/i },
  { key: 'badRequest', pattern: /BadRequestError|(?<!\d)400(?!\d)/ },
  { key: 'serverError', pattern: /InternalServerError|BadGateway|ServiceUnavailable|(?<!\d)5\d\d(?!\d)/ },
];

/** What the user reads when the model service refused a request, with the provider's own words at the end. */
export function translateLlmError(error: unknown): string {
  const raw = String(error ?? '');
  const kind = KINDS.find(({ pattern }) => pattern.test(raw));
  if (!kind) return raw;
  const code = /(?<!\d)5\d\d(?!\d)/.exec(raw)?.[0] ?? '5xx';
  return t(`llmError.${kind.key}`, { code, error: raw });
}
