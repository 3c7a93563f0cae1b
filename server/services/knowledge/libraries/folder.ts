import { realpathSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { DATA_DIR, LIBRARIES_DIR } from '../../../config.ts';

/** The files of a library as they came, and what earlier releases have extracted of them. */
type Part = 'raw' | 'extracted';

/** Whether an id from outside can be that of a library, and so the name of its folder. */
export const isLibraryId = (id: string): boolean => /^[\w.-]+$/.test(id) && id !== '.' && !id.includes('..');

export function refuseUnsafe(id: string): void {
  if (!isLibraryId(id)) throw new Error(`非法 library_id: ${id}`);
}

export const libraryDir = (id: string): string => join(LIBRARIES_DIR, id);
export const rawDir = (id: string): string => join(LIBRARIES_DIR, id, 'raw');
export const rawFile = (id: string, name: string): string => join(rawDir(id), name);

/** How rows name a file: by its path within the data directory, which may be moved. */
export const storedPath = (file: string): string => relative(DATA_DIR, file).split(sep).join('/');

/** A text that is searched for in the paths of rows, which may be the whole path of a file. */
export const asStored = (text: string): string =>
  isAbsolute(text.trim()) && isWithin(DATA_DIR, text.trim()) ? storedPath(text.trim()) : text;

/** Where a file is that a row names. */
export const filePath = (stored: string): string => resolve(DATA_DIR, stored);

/**
 * The file that a row names, if it lies within this part of its library, links followed. Rows of earlier releases can
 * name any other file: none of these is shown or deleted.
 */
export function ownFile(libraryId: string, stored: string | null, part: Part): string | null {
  if (!stored) return null;
  const folder = join(libraryDir(libraryId), part);
  const file = filePath(stored);
  if (!isWithin(folder, file)) return null;
  try {
    const real = realpathSync(file);
    return isWithin(realpathSync(folder), real) ? real : null;
  } catch {
    return null;
  }
}

export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
