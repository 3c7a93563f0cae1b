import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { copyFrom, originOf, takeInFile } from '../../../models/libraryFiles.ts';
import { hashFile } from '../../../shared/hashFile.ts';
import { renameSync } from '../../../shared/rename.ts';
import { freeName } from '../../../storage/placeFile.ts';
import { filePath, isWithin, libraryDir, rawDir, rawFile, refuseUnsafe, storedPath } from './folder.ts';
import { existingLibrary } from './manage.ts';

/**
 * Copies a file into a library; answers the name that it has there. It replaces an earlier copy of the same file, but no
 * other file of its name.
 */
export async function copyIntoLibrary(libraryId: string, file: string): Promise<string> {
  refuseUnsafe(libraryId);
  existingLibrary(libraryId);
  const folder = rawDir(libraryId);
  if (isWithin(folder, file)) {
    takeInFile(libraryId, storedPath(file));
    return relative(folder, file);
  }
  // Half a file is never indexed.
  const copy = join(libraryDir(libraryId), `.${randomUUID()}.tmp`);
  try {
    mkdirSync(folder, { recursive: true });
    await copyFile(file, copy);
    const isKnown = await isCopyOf(libraryId, basename(file), copy);
    const earlier = copyFrom(libraryId, file);
    const target = earlier
      ? filePath(earlier)
      : rawFile(libraryId, isKnown ? basename(file) : freeName(folder, basename(file)));
    renameSync(copy, target);
    takeInFile(libraryId, storedPath(target), file);
    return relative(folder, target);
  } finally {
    await rm(copy, { force: true });
  }
}

/** Earlier releases didn't note from where a file came. */
async function isCopyOf(libraryId: string, name: string, file: string): Promise<boolean> {
  const existing = rawFile(libraryId, name);
  if (!existsSync(existing) || originOf(libraryId, storedPath(existing))) return false;
  return (await hashFile(existing)) === (await hashFile(file));
}
