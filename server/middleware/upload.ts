import { randomBytes, randomInt } from 'node:crypto';
import { rm } from 'node:fs';
import { extname } from 'node:path';
import type { RequestHandler } from 'express';
import { UPLOADS_DIR } from '../config.ts';
import { t } from '../i18n/index.ts';
import { Refusal } from '../shared/refusal.ts';
import { MAX_UPLOAD_BYTES, MAX_UPLOAD_FILES } from '../shared/rules/limits.ts';
import { type FormFields, formReader } from './formReader.ts';

const keptName = ({ originalname }: Express.Multer.File) =>
  `${Date.now()}-${randomInt(1_000_000_001)}${safeExtension(originalname)}`;
/** What a killed backend has left under such a name, the next start removes. */
const passingName = () => `.upload.${randomBytes(6).toString('hex')}.tmp`;
const passingForms = (fields: FormFields, fileSize?: number) =>
  removeLeftovers(storedForms(passingName, fields, fileSize));

/** Takes one file a request, in the given form field, and keeps it under a name of our own. */
export const upload = { single: (field: string) => storedForms(keptName, forms => forms.single(field)) };

/** Takes files that the route moves to their place; what it leaves behind is removed after the answer. */
export const passingUpload = {
  single: (field: string) => passingForms(forms => forms.single(field)),
  many: (field: string) => passingForms(forms => forms.array(field, MAX_UPLOAD_FILES)),
  /** One package, which may be as large as it says here. */
  package: (field: string, maxBytes: number) => passingForms(forms => forms.single(field), maxBytes),
};

function storedForms(
  nameFor: (file: Express.Multer.File) => string,
  fields: FormFields,
  fileSize = MAX_UPLOAD_BYTES,
): RequestHandler {
  const readForm = formReader(fields, ({ diskStorage }) => ({
    storage: diskStorage({
      // Named as a text, the folder would be made by the library.
      destination: (_req, _file, done) => done(null, UPLOADS_DIR),
      filename: (_req, file, done) => done(null, nameFor(file)),
    }),
    limits: { fileSize, files: MAX_UPLOAD_FILES },
  }));
  return (req, res, next) => readForm(req, res, (error?: unknown) => next(explain(error)));
}

function removeLeftovers(readForm: RequestHandler): RequestHandler {
  return (req, res, next) => {
    res.once('close', () => {
      const files = [req.file ?? [], req.files ?? []].flat() as Express.Multer.File[];
      for (const { path } of files) rm(path, { force: true }, () => {});
    });
    return readForm(req, res, next);
  };
}

/** A form that can't be read, or holds too much, is the sender's fault; other errors with a code come from the disk. */
function explain(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  if (!('code' in error)) return new Refusal(400, error.message);
  if (error.name !== 'MulterError') return error;
  // Uploads are refused in one form on all routes.
  return error.code === 'LIMIT_FILE_SIZE'
    ? new Refusal(413, t('api.uploadTooLarge'), { form: 'message' })
    : new Refusal(400, error.message, { form: 'message' });
}

/** Empty for an extension that some file system would refuse or misread. */
function safeExtension(name: string): string {
  const extension = extname(name);
  return /^\.[\p{L}\p{N}_-]{1,20}$/u.test(extension) ? extension : '';
}
