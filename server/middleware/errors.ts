import { STATUS_CODES } from 'node:http';
import type { ErrorRequestHandler, RequestHandler } from 'express';
import { t } from '../i18n/index.ts';
import { type FailureForm, Refusal } from '../shared/refusal.ts';
import { storageCode } from '../shared/storageCode.ts';
import { TwinProtocolError } from '../shared/twinProtocol/index.ts';

interface Failure {
  status: number;
  message: string;
  code?: string;
  details?: Record<string, unknown>;
  form?: FailureForm;
}

/** How the HTTP server reports a request that it can't read. */
interface HttpError {
  type: string;
  status: number;
  message: string;
  /** Whether the words are meant for who asked. */
  expose: boolean;
}

/**
 * Says how the routes below a path tell their failures: `app.use('/api/jobs', tellFailuresAs('error'))`. They throw a
 * `Refusal` for what they refuse; anything else is answered as a fault of the backend, with its own words.
 */
export function tellFailuresAs(form: FailureForm): RequestHandler {
  return (_req, res, next) => {
    res.locals.failureForm = form;
    next();
  };
}

/** Answers the errors of every layer and route before it; never with a stack trace. */
export function answerErrors(describeFault: () => string): ErrorRequestHandler {
  return (error, _req, res, next) => {
    if (res.headersSent) return next(error);
    const routeForm: FailureForm | undefined = res.locals.failureForm;
    const failure = explain(error) ?? faultOf(error, routeForm ? error.message : describeFault());
    const { status, message, code, details, form = routeForm ?? 'message' } = failure;
    if (form === 'coded-error') {
      const named = code ?? systemCode(error) ?? (status < 500 ? 'INVALID_ARGUMENT' : 'INTERNAL');
      return void res.status(status).json({ error: { code: named, message, ...details } });
    }
    res.status(status).json({ ...inForm(form, message), ...(code && { code }), ...details });
  };
}

/**
 * Answers what fails as a refusal of the request, for routes that mostly fail at somebody else's server. The tag stands
 * before the failure in the log.
 */
export function blameRequest(tag: string): ErrorRequestHandler {
  return (error, _req, _res, next) => {
    if (error instanceof Refusal || error.status) return next(error);
    console.error(tag, error);
    next(new Refusal(400, error.message, { code: storageCode(error) ?? systemCode(error) }));
  };
}

function inForm(form: Exclude<FailureForm, 'coded-error'>, text: string): object {
  if (form === 'detail') return { detail: text };
  if (form === 'only-error') return { error: text };
  return { success: false, [form]: text };
}

/** What the request itself caused; null for faults of the backend. */
function explain(error: unknown): Failure | null {
  if (error instanceof Refusal) return error;
  if (error instanceof TwinProtocolError) return { status: 400, message: error.message, code: error.code };
  const { type, status, message, expose } = (error ?? {}) as Partial<HttpError>;
  if (type === 'entity.parse.failed') return { status: 400, message: 'Invalid JSON body' };
  if (type === 'entity.too.large') return { status: 413, message: t('api.payloadTooLarge') };
  // Other errors can have a status too, such as that of a model's answer, which says nothing about this request.
  if (!status || status >= 500 || (expose === undefined && !(error instanceof URIError))) return null;
  return { status, message: expose === false ? STATUS_CODES[status]! : message! };
}

function faultOf(error: unknown, message: string): Failure {
  console.error('[Server] Unexpected error:', error);
  return { status: 500, message, code: storageCode(error) };
}

function systemCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null)?.code;
  return typeof code === 'string' ? code : undefined;
}
