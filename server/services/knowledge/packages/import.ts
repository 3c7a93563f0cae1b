import { existsSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { LIBRARIES_DIR } from '../../../config.ts';
import { broadcast } from '../../../events/sse.ts';
import {
  entriesElsewhere,
  getLibraryRow,
  type LibraryRow,
  listEntryRows,
} from '../../../models/libraries.ts';
import { openArchive, unpack } from '../../../shared/archives/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { libraryDir } from '../libraries/folder.ts';
import { embedTexts } from '../libraries/healing/index.ts';
import { autoIndexAloud } from '../libraries/indexing/index.ts';
import { findDueFiles } from '../libraries/indexing/libraries.ts';
import { inTurn } from '../libraries/indexing/runs.ts';
import { joinNeighbours } from '../libraries/neighbours.ts';
import { putInPlace, takeChunks } from './install.ts';
import { MANIFEST, ROWS, readManifest, readRows, refuseTooLarge, textsOf, vectorsOf } from './read.ts';
import { leftStages, Stage } from './stage.ts';

interface ImportOptions {
  /** What becomes of a library that is there already: "overwrite" replaces it; otherwise the package is refused. */
  conflict?: string | null;
}

export interface ImportedLibrary {
  id: string;
  name: string;
  overwritten: boolean;
}

/** Takes in a library from a package. Whoever calls keeps the file, and removes it. */
export async function importLibraryFromFile(
  file: string,
  { conflict }: ImportOptions = {},
): Promise<ImportedLibrary> {
  const overwritten = conflict === 'overwrite';
  const stage = new Stage();
  let isDone = false;
  try {
    const folder = stage.path('package');
    using archive = await openArchive(file, { isLenient: true });
    refuseTooLarge(archive);
    // The rest may take minutes, for a library that is refused then.
    await unpack(archive, folder, path => path === MANIFEST);
    const manifest = await readManifest(folder);
    const { id } = manifest;
    if (!overwritten) refuseExisting(manifest);
    await refuseLargerThanDisk(archive.bytes);
    const own = `libraries/${id}`;
    await unpack(
      archive,
      folder,
      path => [ROWS, vectorsOf(id), textsOf(id), own].includes(path) || path.startsWith(`${own}/`),
    );
    const { library, entries } = await readRows(folder, manifest);
    await inTurn(id, async signal => {
      if (!overwritten) refuseExisting(manifest);
      refuseTakenEntries(
        id,
        entries.map(entry => entry.id),
      );
      const isNew = getLibraryRow(id) === null;
      putInPlace(stage, library, entries);
      await takeChunks(folder, id, signal);
      isDone = true;
      tell(library, isNew);
    });
    console.log(`[LibraryTemplate] 导入完成: ${id}（${overwritten ? '覆盖' : '新建'}）`);
    void complete(id);
    return { id, name: library.name, overwritten };
  } finally {
    // What was cut off behind the point of no return, the next start finishes.
    if (isDone || !stage.progress?.isStored) await stage.remove().catch(() => {});
  }
}

/** Finishes the imports that were cut off by the end of the backend, and removes what others have left. */
export async function finishImports(): Promise<void> {
  for (const stage of await leftStages()) {
    const { progress } = stage;
    if (!progress) {
      void stage.remove().catch(() => {});
      continue;
    }
    try {
      await finish(stage, progress);
    } catch (error) {
      console.warn('[LibraryTemplate] An import could not be finished:', (error as Error).message);
    }
  }
}

async function finish(stage: Stage, { libraryId, isStored }: NonNullable<Stage['progress']>): Promise<void> {
  const folder = stage.path('package');
  if (!isStored) {
    const { library, entries } = await readRows(folder, await readManifest(folder));
    putInPlace(stage, library, entries);
  }
  // Others wait for their turn meanwhile, but the start doesn't.
  inTurn(libraryId, signal => takeChunks(folder, libraryId, signal))
    .then(() => stage.remove())
    .then(() => complete(libraryId))
    .catch(error => console.warn('[LibraryTemplate]', error.message));
}

/**
 * Joins the graph, reads the files of which the package had nothing, and makes vectors of the texts that came without.
 * Nobody waits for this.
 */
export async function complete(id: string): Promise<void> {
  if (!getLibraryRow(id)) return;
  try {
    const entries = listEntryRows(id).map(entry => entry.id);
    await inTurn(id, signal => joinNeighbours(id, entries, signal));
    broadcast('library_graph_updated', { libraryId: id });
    const { due } = await findDueFiles(id);
    if (due.length > 0) await autoIndexAloud(id);
    if (await inTurn(id, signal => embedTexts(id, signal)))
      broadcast('library_graph_updated', { libraryId: id });
  } catch (error) {
    console.warn(`[LibraryTemplate] ${id}:`, (error as Error).message);
  }
}

function refuseExisting({ id, name }: Pick<LibraryRow, 'id' | 'name'>): void {
  const existing = getLibraryRow(id);
  if (!existing && !existsSync(libraryDir(id))) return;
  const details = { existingId: id, existingName: existing?.name || name };
  throw new Refusal(409, 'Library already exists', { code: 'LIB_EXISTS', details });
}

/** An entry belongs to one library: the other one would lose it. */
export function refuseTakenEntries(id: string, entryIds: string[]): void {
  if (entriesElsewhere(id, entryIds).length === 0) return;
  throw new Refusal(400, '无效的 .vnxlib 包：条目 id 已属于其他图谱', { code: 'LIB_ENTRY_TAKEN' });
}

async function refuseLargerThanDisk(bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(LIBRARIES_DIR);
  if (bytes > bavail * bsize) {
    throw new Refusal(507, 'The disk has no room for this library', { code: 'DISK_FULL' });
  }
}

export function tell({ id, name }: LibraryRow, isNew: boolean): void {
  if (isNew) broadcast('library_created', { id, name });
  else broadcast('library_updated', { id });
  broadcast('library_graph_updated', { libraryId: id });
}
