import type { RequestHandler } from 'express';
import type multer from 'multer';

export type FormFields = (forms: multer.Multer) => RequestHandler;

/** Reads forms with files. What this takes is loaded with the first of them, as most starts see none. */
export function formReader(
  fields: FormFields,
  optionsFrom: (library: typeof multer) => multer.Options,
): RequestHandler {
  let read: RequestHandler | undefined;
  return async (req, res, next) => {
    if (!read) {
      const { default: multer } = await import('multer');
      read = fields(multer({ ...optionsFrom(multer), defParamCharset: 'utf8' }));
    }
    return read(req, res, next);
  };
}
