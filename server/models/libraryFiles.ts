import { queryGet, queryRun } from './db.ts';

/** What is known of the files of libraries beside what was found in them; they are named as entries name them. */

/** Notes from where a file was copied, or null for one that came in another way. It belongs to the library again. */
export function takeInFile(libraryId: string, path: string, origin: string | null = null): void {
  queryRun(
    `INSERT INTO library_files (library_id, source_path, origin) VALUES (?, ?, ?)
     ON CONFLICT DO UPDATE SET is_left_out = 0, origin = COALESCE(excluded.origin, origin)`,
    [libraryId, path, origin],
  );
}

/** From now on no run indexes the file. */
export function leaveOutFile(libraryId: string, path: string): void {
  queryRun(
    `INSERT INTO library_files (library_id, source_path, is_left_out) VALUES (?, ?, 1)
     ON CONFLICT DO UPDATE SET is_left_out = 1`,
    [libraryId, path],
  );
}

export const isLeftOut = (libraryId: string, path: string): boolean =>
  queryGet('SELECT 1 FROM library_files WHERE library_id = ? AND source_path = ? AND is_left_out = 1', [
    libraryId,
    path,
  ]) !== null;

export const copyFrom = (libraryId: string, origin: string): string | null =>
  queryGet<{ source_path: string }>(
    'SELECT source_path FROM library_files WHERE library_id = ? AND origin = ?',
    [libraryId, origin],
  )?.source_path ?? null;

export const originOf = (libraryId: string, path: string): string | null =>
  queryGet<{ origin: string | null }>(
    'SELECT origin FROM library_files WHERE library_id = ? AND source_path = ?',
    [libraryId, path],
  )?.origin ?? null;
