import { randomBytes, randomInt } from 'node:crypto';
import { rm } from 'node:fs';
import { extname } from 'node:path';
import type { RequestHandler } from 'express';
import multer from 'multer';
import { UPLOADS_DIR } from '../config.ts';
import { Refusal } from '../shared/refusal.ts';
import { MAX_UPLOAD_BYTES, MAX_UPLOAD_FILES } from '../shared/rules/limits.ts';

const forms = (nameFor: (file: Express.Multer.File) => string, fileSize = MAX_UPLOAD_BYTES) =>
  multer({
    storage: multer.diskStorage({
      // Named as a text, the folder would be made while this module loads.
      destination: (_req, _file, done) => done(null, UPLOADS_DIR),
      filename: (_req, file, done) => done(null, nameFor(file)),
    }),
    limits: { fileSize, files: MAX_UPLOAD_FILES },
    defParamCharset: 'utf8',
  });
const keptForms = forms(
  ({ originalname }) => `${Date.now()}-${randomInt(1_000_000_001)}${safeExtension(originalname)}`,
);
/** What a killed backend has left under such a name, the next start removes. */
const passingName = () => `.upload.${randomBytes(6).toString('hex')}.tmp`;
const passingForms = forms(passingName);

/** Takes one file a request, in the given form field, and keeps it under a name of our own. */
export const upload = { single: (field: string) => blameSender(keptForms.single(field)) };

/** Takes files that the route moves to their place; what it leaves behind is removed after the answer. */
export const passingUpload = {
  single: (field: string) => removeLeftovers(blameSender(passingForms.single(field))),
  many: (field: string) => removeLeftovers(blameSender(passingForms.array(field, MAX_UPLOAD_FILES))),
  /** One package, which may be as large as it says here. */
  package: (field: string, maxBytes: number) =>
    removeLeftovers(blameSender(forms(passingName, maxBytes).single(field))),
};

function removeLeftovers(readForm: RequestHandler): RequestHandler {
  return (req, res, next) => {
    res.once('close', () => {
      const files = [req.file ?? [], req.files ?? []].flat() as Express.Multer.File[];
      for (const { path } of files) rm(path, { force: true }, () => {});
    });
    return readForm(req, res, next);
  };
}

/** A form that can't be read is the sender's fault; only errors with a code come from the disk. */
function blameSender(readForm: RequestHandler): RequestHandler {
  return (req, res, next) =>
    readForm(req, res, (error?: unknown) =>
      next(error instanceof Error && !('code' in error) ? new Refusal(400, error.message) : error),
    );
}

/** Empty for an extension that some file system would refuse or misread. */
function safeExtension(name: string): string {
  const extension = extname(name);
  return /^\.[\p{L}\p{N}_-]{1,20}$/u.test(extension) ? extension : '';
}
