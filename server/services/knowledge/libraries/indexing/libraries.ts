import { readRecord } from '../../../../models/jsonColumns.ts';
import { isLeftOut } from '../../../../models/libraryFiles.ts';
import type { EntryMetadata, IndexRun } from '../../../../shared/records/libraries.ts';
import { vectorStore } from '../../store/index.ts';
import { rawFile, refuseUnsafe, storedPath } from '../folder.ts';
import { deleteInPortions } from './chunks.ts';
import { isDue, listRawFiles, type RawFile } from './rawFiles.ts';
import { entriesByFile, isSupported, type RunOptions, run } from './run.ts';
import { inTurn } from './runs.ts';

/** Indexes these files, named by their paths below the folder of uploaded files. */
export function indexFiles(libraryId: string, files: string[], batchLabel = ''): Promise<IndexRun> {
  refuseUnsafe(libraryId);
  return inTurn(libraryId, signal => run(libraryId, files, { batchLabel, signal }));
}

/** Indexes what is new or was changed. */
export function autoIndexLibrary(libraryId: string): Promise<IndexRun> {
  refuseUnsafe(libraryId);
  return inTurn(libraryId, signal => indexChanges(libraryId, { signal }));
}

/** Forgets all that was found in a library, and indexes every file anew. */
export function rebuildLibraryIndex(libraryId: string): Promise<IndexRun> {
  refuseUnsafe(libraryId);
  return inTurn(libraryId, async signal => {
    const files = await listRawFiles(libraryId);
    await deleteInPortions(limit => vectorStore.deleteChunksByLibrary(libraryId, limit));
    const names = files
      .map(({ name }) => name)
      .filter(name => isSupported(name) && !isLeftOut(libraryId, storedPath(rawFile(libraryId, name))));
    return { ...(await run(libraryId, names, { signal })), total: files.length };
  });
}

/** What `autoIndexLibrary` does once it is its turn. */
export async function indexChanges(libraryId: string, options: RunOptions): Promise<IndexRun> {
  const { files, due } = await findDueFiles(libraryId);
  if (files.length === 0) return { indexed: 0, message: '没有待索引的文件' };
  const names = due.map(({ name }) => name);
  const result = await run(libraryId, names, options);
  const skipped = files.length - due.length;
  const unread = result.failed ? `，${result.failed.length} 个文件无法读取` : '';
  options.report?.(
    100,
    `索引完成，共 ${result.indexed} 个文件（跳过 ${skipped} 个未变更或无需索引文件）${unread}`,
  );
  return { ...result, total: files.length, skipped };
}

/** All files of a library, and those of them that an indexing run has to read. */
export async function findDueFiles(libraryId: string): Promise<{ files: RawFile[]; due: RawFile[] }> {
  const files = await listRawFiles(libraryId);
  const entries = entriesByFile(libraryId);
  const states = await vectorStore.entryStates(libraryId);
  const due = files.filter(file => {
    const path = rawFile(libraryId, file.name);
    if (isLeftOut(libraryId, storedPath(path))) return false;
    const entry = entries.get(path);
    const metadata = entry && (readRecord<EntryMetadata>(entry.metadata_json) ?? {});
    return isDue(file, metadata, entry && states.get(entry.id));
  });
  return { files, due };
}
