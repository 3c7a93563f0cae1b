import { join, relative, sep } from 'node:path';
import type { EntryRow } from '../../../models/libraries.ts';
import { filePath, libraryDir, storedPath } from '../libraries/folder.ts';

/** Where the files of a library are, as they came and as earlier releases have extracted them. */
type Part = 'raw' | 'extracted';

// Rows name a file by its path within the data directory, packages by that within the library.

/** An entry as packages carry it; null for one whose file isn't in the library. */
export function packageEntry(libraryId: string, entry: EntryRow): EntryRow | null {
  const source_path = packagePath(libraryId, entry.source_path, 'raw');
  const extracted_path = packagePath(libraryId, entry.extracted_path, 'extracted');
  return source_path === null ? null : { ...entry, source_path, extracted_path };
}

/** The entry of a package as it is stored here; null for one whose file can't be in the library. */
export function restoreEntry(libraryId: string, entry: EntryRow): EntryRow | null {
  const source_path = restorePath(libraryId, entry.source_path, 'raw');
  const extracted_path = restorePath(libraryId, entry.extracted_path, 'extracted');
  return source_path === null ? null : { ...entry, library_id: libraryId, source_path, extracted_path };
}

export function packagePath(libraryId: string, stored: string | null, part: Part): string | null {
  return stored
    ? pathWithin(relative(libraryDir(libraryId), filePath(stored)).split(sep).join('/'), part)
    : null;
}

export function restorePath(libraryId: string, packaged: unknown, part: Part): string | null {
  const path = pathWithin(packaged, part) ?? pathWithin(endOfWholePath(libraryId, packaged), part);
  return path && storedPath(join(libraryDir(libraryId), path));
}

/** The path if it is one below this part of a library, with slashes for all separators. */
function pathWithin(value: unknown, part: Part): string | null {
  if (typeof value !== 'string') return null;
  const segments = value.split(/[\\/]/);
  const isSafe = segments.every(segment => !['', '.', '..'].includes(segment));
  return isSafe && segments[0] === part ? segments.join('/') : null;
}

/** Packages of earlier releases name files by their whole paths on the computer that they come from. */
function endOfWholePath(libraryId: string, value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const segments = value.split(/[\\/]/);
  const start = segments.findIndex(
    (segment, index) =>
      segment === 'libraries' && segments[index + 1] === libraryId && index + 2 < segments.length,
  );
  return start < 0 ? null : segments.slice(start + 2).join('/');
}
