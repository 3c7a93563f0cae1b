import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { runTransaction } from '../../../models/db.ts';
import { type EntryRow, type LibraryRow, listEntryRows, replaceLibrary } from '../../../models/libraries.ts';
import { renameSync } from '../../../shared/rename.ts';
import { libraryDir } from '../libraries/folder.ts';
import { deleteInPortions, idsOfWaitingChunks, letWait } from '../libraries/indexing/chunks.ts';
import { vectorStore } from '../store/index.ts';
import { textsOf, vectorsOf } from './read.ts';
import type { Stage } from './stage.ts';

const EXCHANGED_AT_ONCE = 100;

/**
 * Puts the rows and the files of an unpacked package in the place of those that the library has: all or nothing, also if
 * the backend is killed meanwhile, as the next start does the same again.
 */
export function putInPlace(stage: Stage, library: LibraryRow, entries: EntryRow[]): void {
  const { id: libraryId } = library;
  const place = libraryDir(libraryId);
  const packaged = stage.path('package', 'libraries', libraryId);
  const replaced = stage.path('replaced');
  if (!stage.progress) {
    mkdirSync(join(packaged, 'raw'), { recursive: true });
    stage.note({ libraryId, isStored: false });
  }
  try {
    runTransaction(() => {
      replaceLibrary(library, entries);
      if (existsSync(packaged)) {
        if (existsSync(place)) renameSync(place, replaced);
        renameSync(packaged, place);
      }
    });
  } catch (error) {
    if (!existsSync(packaged)) renameSync(place, packaged);
    if (existsSync(replaced)) renameSync(replaced, place);
    throw error;
  }
  stage.note({ libraryId, isStored: true });
}

/**
 * Puts the chunks of an unpacked package in the place of those that the library has. Without them, files are found again
 * when they have been read.
 */
export async function takeChunks(folder: string, libraryId: string, signal: AbortSignal): Promise<void> {
  const ids = listEntryRows(libraryId).map(({ id }) => id);
  const run = randomUUID();
  const waitingIds = new Map(ids.map(id => [id, `${run}/${id}`]));
  let isAny = false;
  {
    using _waiting = letWait(waitingIds.values());
    try {
      for (const part of [vectorsOf(libraryId), textsOf(libraryId)]) {
        const file = join(folder, part);
        if (!existsSync(file)) continue;
        const hasVectors = part === vectorsOf(libraryId);
        const count = await vectorStore.importChunks(libraryId, waitingIds, file, hasVectors);
        isAny ||= count > 0;
      }
    } catch (error) {
      signal.throwIfAborted();
      // What is there may be a part of a file.
      isAny = false;
      console.warn('[LibraryTemplate] 向量导入失败:', (error as Error).message);
    }
    const pairs = isAny ? [...waitingIds] : [];
    for (let start = 0; start < pairs.length; start += EXCHANGED_AT_ONCE) {
      signal.throwIfAborted();
      await vectorStore.exchangeWaiting(new Map(pairs.slice(start, start + EXCHANGED_AT_ONCE)));
    }
  }
  await deleteInPortions(limit => {
    signal.throwIfAborted();
    const kept = [...(isAny ? ids : []), ...idsOfWaitingChunks()];
    return vectorStore.deleteOtherChunks(libraryId, kept, limit);
  });
}
