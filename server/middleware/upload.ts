import { randomBytes, randomInt } from 'node:crypto';
import { rm } from 'node:fs';
import { extname, join } from 'node:path';
import type { Request, RequestHandler } from 'express';
import type { StorageEngine } from 'multer';
import { UPLOADS_DIR } from '../config.ts';
import { t } from '../i18n/index.ts';
import { Refusal } from '../shared/refusal.ts';
import { rename } from '../shared/rename.ts';
import { MAX_UPLOAD_BYTES, MAX_UPLOAD_FILES } from '../shared/rules/limits.ts';
import { writeWhole } from '../shared/wholeFile.ts';
import { formReader } from './formReader.ts';

const MB = 1024 ** 2;
const GB = 1024 ** 3;

/** What a killed backend has left under such a name, the next start removes. */
const passingName = () => `.upload.${randomBytes(6).toString('hex')}.tmp`;
const keptName = ({ originalname }: Express.Multer.File) =>
  `${Date.now()}-${randomInt(1_000_000_001)}${safeExtension(originalname)}`;

interface FormOptions {
  /** Otherwise the files stay under passing names. */
  isKept?: boolean;
  files?: number;
  /** Of each file. */
  bytes?: number;
}

/** Takes one file a request, in the given form field, and keeps it under a name of our own. */
export const upload = { single: (field: string) => storedForms(field, { isKept: true }) };

/** Takes files that the route moves to their place; what it leaves behind is removed after the answer. */
export const passingUpload = {
  single: (field: string) => passingForms(field),
  many: (field: string) => passingForms(field, { files: MAX_UPLOAD_FILES }),
  /** One package, which may be as large as it says here. */
  package: (field: string, bytes: number) => passingForms(field, { bytes }),
};

function storedForms(
  field: string,
  { isKept = false, files = 1, bytes = MAX_UPLOAD_BYTES }: FormOptions,
): RequestHandler {
  const readForm = formReader(
    forms => (files === 1 ? forms.single(field) : forms.array(field)),
    () => ({ storage: wholeFiles(isKept), limits: { fileSize: bytes, files } }),
  );
  return (req, res, next) =>
    readForm(req, res, (error?: unknown) => {
      // Whoever has sent it left before its last file was written.
      if (res.destroyed) removeFiles(req);
      else next(explain(error, bytes));
    });
}

function passingForms(field: string, limits: FormOptions = {}): RequestHandler {
  const readForm = storedForms(field, limits);
  return (req, res, next) => {
    res.once('close', () => removeFiles(req));
    return readForm(req, res, next);
  };
}

function removeFiles({ file, files }: Request): void {
  const all = [file ?? [], files ?? []].flat() as Partial<Express.Multer.File>[];
  // One without a path is still being written, and removed by whoever does that.
  for (const { path } of all) if (path) rm(path, { force: true }, () => {});
}

/** Stores each file whole or not at all: the storage of the library leaves what was cut off, or had no room. */
function wholeFiles(isKept: boolean): StorageEngine {
  const store = async (file: Express.Multer.File) => {
    const passing = join(UPLOADS_DIR, passingName());
    const size = await writeWhole(passing, file.stream);
    if (!isKept) return { path: passing, size };
    const filename = keptName(file);
    const path = join(UPLOADS_DIR, filename);
    await rename(passing, path);
    return { filename, path, size };
  };
  return {
    _handleFile: (_req, file, done) => void store(file).then(stored => done(null, stored), done),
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
