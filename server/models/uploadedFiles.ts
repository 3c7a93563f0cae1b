import { queryAll, queryRun } from './db.ts';

/** Remembers what an uploaded file was called; the path begins in the data directory. */
export function keepFileName(path: string, name: string): void {
  queryRun('INSERT OR REPLACE INTO uploaded_files (path, name) VALUES (?, ?)', [path, name]);
}

/** By path; those that are known. */
export function fileNames(paths: string[]): Record<string, string> {
  const files = queryAll<{ path: string; name: string }>(
    'SELECT path, name FROM uploaded_files WHERE path IN (SELECT value FROM json_each(?))',
    [JSON.stringify(paths)],
  );
  return Object.fromEntries(files.map(({ path, name }) => [path, name]));
}
