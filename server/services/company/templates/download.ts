import { randomBytes } from 'node:crypto';
import { rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { UPLOADS_DIR } from '../../../config.ts';
import { downloadToFile } from '../companyDownload.ts';
import { requireCredentials, templatePath } from './relay.ts';

/** Fetches the package of something that the company offers, for as long as `use` needs it. */
export async function fetchTemplate<Result>(
  id: string,
  use: (file: string) => Promise<Result>,
): Promise<Result> {
  const { serverUrl, headers } = requireCredentials(400);
  // What a killed backend has left under such a name, the next start removes.
  const file = join(UPLOADS_DIR, `.template.${randomBytes(6).toString('hex')}.tmp`);
  const { bavail, bsize } = await statfs(UPLOADS_DIR);
  try {
    await downloadToFile(serverUrl + templatePath(id, '/download'), headers, file, {
      maxBytes: bavail * bsize,
    });
    return await use(file);
  } finally {
    await rm(file, { force: true });
  }
}
