import type { ErrorRequestHandler, RequestHandler, Response } from 'express';
import multer from 'multer';
import { t } from '../i18n/index.ts';
import { Refusal } from '../shared/refusal.ts';

/** In which member of the answer the clients of a route look for the text of a failure. */
type FailureMember = 'error' | 'message' | 'detail';

/**
 * Says how the routes below a path tell their failures: `app.use('/api/jobs', tellFailuresAs('error'))`. They throw a
 * `Refusal` for what they refuse; anything else is answered as a fault of the backend, with its own words.
 */
export function tellFailuresAs(member: FailureMember): RequestHandler {
  return (_req, res, next) => {
    res.locals.failureMember = member;
    next();
  };
}

/** Answers the errors of every layer and route before it. */
export const answerError: ErrorRequestHandler = (error, _req, res, next) => {
  if (res.headersSent) return next(error);
  const member: FailureMember | undefined = res.locals.failureMember;
  if (error instanceof Refusal) return refuse(res, error, member);
  const { status, message } = describe(error);
  if (status >= 500) console.error('[Server] Unexpected error:', error);
  if (!member) res.status(status).json({ success: false, message });
  else res.status(status).json({ success: false, [member]: status < 500 ? message : error.message });
};

/** Answers what escapes the routes that speak for themselves; never a stack trace. */
export const answerLastError: ErrorRequestHandler = (error, _req, res, next) => {
  if (res.headersSent) return next(error);
  if (error instanceof Refusal) return refuse(res, error, res.locals.failureMember);
  const status = clientStatus(error) ?? 500;
  if (status >= 500) console.error('[Server] Unexpected error:', error);
  res
    .status(status)
    .json({ success: false, message: status < 500 ? error.message : 'Internal Server Error' });
};

function refuse(res: Response, refusal: Refusal, member: FailureMember = 'message'): void {
  const { status, message, code, details } = refusal;
  const answer = member === 'detail' ? { detail: message } : { success: false, [member]: message };
  res.status(status).json({ ...answer, ...(code && { code }), ...details });
}

function describe(error: unknown): { status: number; message: string } {
  if (error instanceof multer.MulterError) {
    return error.code === 'LIMIT_FILE_SIZE'
      ? { status: 413, message: t('api.uploadTooLarge') }
      : { status: 400, message: error.message };
  }
  const { type, message = '', code } = error as { type?: string; message?: string; code?: string };
  if (type === 'entity.parse.failed') return { status: 400, message: 'Invalid JSON body' };
  if (type === 'entity.too.large') return { status: 413, message: t('api.payloadTooLarge') };
  const status = clientStatus(error);
  if (status) return { status, message };
  // The page tells the user to make room.
  return { status: 500, message: code === 'ENOSPC' ? message : t('api.uploadFailed') };
}

/** The status of an error that the request itself caused. */
function clientStatus(error: unknown): number | null {
  const status = (error as { status?: unknown })?.status;
  return typeof status === 'number' && status >= 400 && status < 500 ? status : null;
}
