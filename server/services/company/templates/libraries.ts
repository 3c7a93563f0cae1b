import { randomBytes } from 'node:crypto';
import { rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { UPLOADS_DIR } from '../../../config.ts';
import { type ImportedLibrary, importLibraryFromFile } from '../../knowledge/index.ts';
import { downloadToFile } from '../companyDownload.ts';
import { requireCredentials, templatePath } from './relay.ts';

/** Fetches a library that the company offers, and takes it in. */
export async function importLibraryTemplate(
  id: string,
  options: { conflict?: string | null } = {},
): Promise<ImportedLibrary> {
  const { serverUrl, headers } = requireCredentials(400);
  // What a killed backend has left under such a name, the next start removes.
  const file = join(UPLOADS_DIR, `.template.${randomBytes(6).toString('hex')}.tmp`);
  const { bavail, bsize } = await statfs(UPLOADS_DIR);
  try {
    await downloadToFile(serverUrl + templatePath(id, '/download'), headers, file, {
      maxBytes: bavail * bsize,
    });
    return await importLibraryFromFile(file, options);
  } finally {
    await rm(file, { force: true });
  }
}
