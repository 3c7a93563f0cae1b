import { randomBytes, randomInt } from 'node:crypto';
import { createWriteStream, rm } from 'node:fs';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream';
import type { RequestHandler } from 'express';
import type { StorageEngine } from 'multer';
import { UPLOADS_DIR } from '../config.ts';
import { t } from '../i18n/index.ts';
import { Refusal } from '../shared/refusal.ts';
import { MAX_UPLOAD_BYTES, MAX_UPLOAD_FILES } from '../shared/rules/limits.ts';
import { formReader } from './formReader.ts';

const MB = 1024 ** 2;
const GB = 1024 ** 3;

const keptName = ({ originalname }: Express.Multer.File) =>
  `${Date.now()}-${randomInt(1_000_000_001)}${safeExtension(originalname)}`;
/** What a killed backend has left under such a name, the next start removes. */
const passingName = () => `.upload.${randomBytes(6).toString('hex')}.tmp`;

interface FormLimits {
  files?: number;
  /** Of each file. */
  bytes?: number;
}

/** Takes one file a request, in the given form field, and keeps it under a name of our own. */
export const upload = { single: (field: string) => storedForms(keptName, field) };

/** Takes files that the route moves to their place; what it leaves behind is removed after the answer. */
export const passingUpload = {
  single: (field: string) => passingForms(field),
  many: (field: string) => passingForms(field, { files: MAX_UPLOAD_FILES }),
  /** One package, which may be as large as it says here. */
  package: (field: string, bytes: number) => passingForms(field, { bytes }),
};

function storedForms(
  nameFor: (file: Express.Multer.File) => string,
  field: string,
  { files = 1, bytes = MAX_UPLOAD_BYTES }: FormLimits = {},
): RequestHandler {
  const readForm = formReader(
    forms => (files === 1 ? forms.single(field) : forms.array(field)),
    () => ({ storage: wholeFiles(nameFor), limits: { fileSize: bytes, files } }),
  );
  return (req, res, next) => readForm(req, res, (error?: unknown) => next(explain(error, bytes)));
}

function passingForms(field: string, limits?: FormLimits): RequestHandler {
  const readForm = storedForms(passingName, field, limits);
  return (req, res, next) => {
    res.once('close', () => {
      const files = [req.file ?? [], req.files ?? []].flat() as Partial<Express.Multer.File>[];
      // One without a path is still being written, and removed by whoever does that.
      for (const { path } of files) if (path) rm(path, { force: true }, () => {});
    });
    return readForm(req, res, next);
  };
}

/** Stores each file whole or not at all: the storage of the library leaves what was cut off, or had no room. */
function wholeFiles(nameFor: (file: Express.Multer.File) => string): StorageEngine {
  return {
    _handleFile(_req, file, done) {
      const filename = nameFor(file);
      const path = join(UPLOADS_DIR, filename);
      const written = createWriteStream(path);
      pipeline(file.stream, written, error => {
        if (error) rm(path, { force: true }, () => done(error));
        else done(null, { filename, path, size: written.bytesWritten });
      });
    },
    _removeFile: (_req, { path }, done) => rm(path, { force: true }, done),
  };
}

/** A form that can't be read, or holds too much, is the sender's fault; other errors with a code come from the disk. */
function explain(error: unknown, maxBytes: number): unknown {
  if (!(error instanceof Error)) return error;
  if (!('code' in error)) return new Refusal(400, error.message);
  if (error.name !== 'MulterError') return error;
  // Uploads are refused in one form on all routes.
  return error.code === 'LIMIT_FILE_SIZE'
    ? new Refusal(413, t('api.uploadTooLarge', { limit: inWords(maxBytes) }), { form: 'message' })
    : new Refusal(400, error.message, { form: 'message' });
}

const inWords = (bytes: number) => (bytes < GB ? `${bytes / MB}MB` : `${bytes / GB}GB`);

/** Empty for an extension that some file system would refuse or misread. */
function safeExtension(name: string): string {
  const extension = extname(name);
  return /^\.[\p{L}\p{N}_-]{1,20}$/u.test(extension) ? extension : '';
}
