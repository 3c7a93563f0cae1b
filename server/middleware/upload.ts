import { randomInt } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import multer from 'multer';
import { DATA_DIR } from '../config.ts';

export const UPLOADS_DIR = join(DATA_DIR, 'uploads');
mkdirSync(UPLOADS_DIR, { recursive: true });

/** One file a request, in the form field `file`, kept under a name of our own. */
export const upload = multer({
  storage: multer.diskStorage({
    destination: UPLOADS_DIR,
    filename: (_req, file, done) =>
      done(null, `${Date.now()}-${randomInt(1_000_000_001)}${extname(file.originalname)}`),
  }),
  limits: { fileSize: 20 * 1024 * 1024, files: 1 },
  defParamCharset: 'utf8',
});
