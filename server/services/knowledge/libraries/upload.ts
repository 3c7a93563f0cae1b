import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { t } from '../../../i18n/index.ts';
import { takeInFile } from '../../../models/libraryFiles.ts';
import type { LibraryUpload } from '../../../shared/records/libraries.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { cleanFileName } from '../../../shared/rules/files/fileName.ts';
import { freeName, moveFile, shortName } from '../../../storage/placeFile.ts';
import { isLibraryId, rawDir, storedPath } from './folder.ts';
import { existingLibrary, refuseOtherIds } from './manage.ts';

interface ReceivedFile {
  path: string;
  originalname: string;
}

/**
 * Keeps uploaded files together in a folder of their batch; the next indexing run finds them. A file replaces an
 * earlier one of its name, but none of the same upload.
 */
export function addFiles(
  libraryId: string,
  files: ReceivedFile[],
  givenBatch?: string | null,
): LibraryUpload {
  refuseOtherIds(libraryId);
  if (files.length === 0) throw new Refusal(400, t('api.library.noFiles'));
  existingLibrary(libraryId);
  const batchId = givenBatch || newBatchId();
  if (!isLibraryId(batchId)) throw new Refusal(400, t('api.library.invalidBatch'));
  const folder = join(rawDir(libraryId), batchId);
  mkdirSync(folder, { recursive: true });
  const taken = new Set<string>();
  const stored = files.map(({ path, originalname }) => {
    const name = shortName(cleanFileName(originalname));
    // Many disks take names for the same that differ in upper and lower case alone.
    const filename = taken.has(name.toLowerCase()) ? freeName(folder, name) : name;
    taken.add(filename.toLowerCase());
    moveFile(path, join(folder, filename));
    takeInFile(libraryId, storedPath(join(folder, filename)));
    return {
      filename,
      success: true as const,
      path: join(folder, filename),
      relativePath: join('raw', batchId, filename),
    };
  });
  broadcast('library_file_uploaded', { libraryId, batchId, files: stored.map(({ filename }) => filename) });
  return { batchId, files: stored };
}

/** The day, and what tells the uploads of one day apart. */
const newBatchId = (): string => `${new Date().toISOString().slice(0, 10)}_${randomUUID().slice(0, 8)}`;
