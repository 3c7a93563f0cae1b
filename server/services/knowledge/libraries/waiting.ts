import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { broadcast } from '../../../events/sse.ts';
import { ownFile, rawDir, rawFile, storedPath } from './folder.ts';
import { findDueFiles } from './indexing/libraries.ts';
import { entriesByFile } from './indexing/run.ts';
import { existingLibrary, refuseOtherIds } from './manage.ts';

/** The uploaded files that no run has come to yet, by their paths below the folder of uploaded files. */
export async function listWaiting(libraryId: string): Promise<string[]> {
  refuseOtherIds(libraryId);
  existingLibrary(libraryId);
  if (!existsSync(rawDir(libraryId))) return [];
  const { due } = await findDueFiles(libraryId);
  const entries = entriesByFile(libraryId);
  return due.map(({ name }) => name).filter(name => !entries.has(rawFile(libraryId, name)));
}

/** Takes back uploaded files that wait; others are left as they are. */
export async function removeWaiting(libraryId: string, names: string[]): Promise<void> {
  const waiting = await listWaiting(libraryId);
  for (const name of waiting.filter(name => names.includes(name))) {
    const file = ownFile(libraryId, storedPath(rawFile(libraryId, name)), 'raw');
    if (file) await rm(file, { force: true });
  }
  broadcast('library_graph_updated', { libraryId });
}
