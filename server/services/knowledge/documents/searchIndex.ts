import { randomUUID } from 'node:crypto';
import { canEmbed } from '../../../runtime/embeddings/index.ts';
import { KB_LIBRARY_ID, vectorStore } from '../store/index.ts';
import { makeTextChunks } from '../textChunks.ts';
import { type DocDir, findDocument, listDocDirs, readContent } from './files.ts';
import { logicalPath } from './folderPath.ts';

/** Documents of earlier releases may have other names; they are found by reading them. */
const canBeIndexed = (id: string): boolean => /^[\w.-]+$/.test(id);

/** The latest indexing of each document; an earlier one that is still at work stores nothing. */
const latestRun = new Map<string, symbol>();

/** Makes a document's content findable. What was found before is replaced in one step, once all is computed. */
export async function reindexDoc(id: string, content: string): Promise<void> {
  if (!canBeIndexed(id)) return;
  const run = Symbol(id);
  latestRun.set(id, run);
  try {
    const chunks = await makeTextChunks(content);
    const doc = findDocument(id);
    if (!doc || latestRun.get(id) !== run) return;
    const now = new Date().toISOString();
    await vectorStore.replaceChunks(
      id,
      chunks.map(chunk => ({
        ...chunk,
        id: randomUUID(),
        library_id: KB_LIBRARY_ID,
        entry_id: id,
        // Meanwhile the document may have been moved.
        source_path: logicalPath(id, doc.folder),
        media_type: 'kb',
        created_at: now,
      })),
    );
    console.log(
      chunks.length > 0
        ? `[KbEngine] 已索引文档 ${id}（${chunks.length} 块）`
        : `[KbEngine] ${id} 无有效分块，仅删除旧向量`,
    );
  } finally {
    if (latestRun.get(id) === run) latestRun.delete(id);
  }
}

/** The answer doesn't wait: whatever fails is made up for at the next start. */
export function indexLater(id: string, content: string): void {
  reindexDoc(id, content).catch(logIndexFailure);
}

export function logIndexFailure(error: Error): void {
  console.warn('[Docs] 知识库索引失败:', error.message);
}

export async function deleteDocVectors(id: string): Promise<void> {
  if (!canBeIndexed(id)) return;
  latestRun.delete(id);
  await vectorStore.deleteChunksByEntry(id);
  console.log(`[KbEngine] 已删除向量 ${id}`);
}

export const updateDocPath = (id: string, folder: string): Promise<void> =>
  vectorStore.updateSourcePath(id, logicalPath(id, folder));

export const updateFolderPathPrefix = (from: string, to: string): Promise<void> =>
  vectorStore.updateSourcePathPrefix(KB_LIBRARY_ID, `kb:${from}/`, `kb:${to}/`);

/** Documents can be deleted by other means too. */
export const forgetDeletedDocs = (): Promise<number> =>
  vectorStore.deleteOrphanKbChunks(listDocDirs().map(({ id }) => id));

/** Indexes what is missing, of an earlier kind, or was changed by other programs. */
export async function backfillKbIndex(): Promise<void> {
  const docs = listDocDirs();
  if (docs.length === 0) return;
  const states = await vectorStore.entryStates(KB_LIBRARY_ID);
  const unreadable = new Set(await vectorStore.unreadableEntries(KB_LIBRARY_ID));
  // Earlier releases have taken whatever other programs had written for UTF-8.
  const isMisread = (doc: DocDir) => unreadable.has(doc.id) && !readContent(doc).includes('\uFFFD');
  let indexed = 0;
  for (const doc of docs) {
    const { id, changedAt } = doc;
    const state = states.get(id);
    const isCurrent =
      state?.indexedAt &&
      changedAt.toISOString() <= state.indexedAt &&
      // Without the models nothing better could come of it.
      (!canEmbed() || (state.stale === 0 && state.holes === 0));
    try {
      if (isCurrent && !isMisread(doc)) continue;
      await reindexDoc(id, readContent(doc));
      indexed++;
    } catch (error) {
      console.warn(`[KbEngine] 补索引失败 ${id}: ${(error as Error).message}`);
    }
  }
  if (indexed > 0) console.log(`[KbEngine] 存量补索引完成：${indexed}/${docs.length} 篇`);
}
