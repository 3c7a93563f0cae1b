/*
 * Gives the tools of agents their access to documents on disk, and keeps open pages and the search
 * index in step. Calls on a given document look it up first and end in a Refusal when there is
 * none. Creating, writing and moving then share one order: files change first, the pages hear of
 * it, and the index follows last, where a failure costs only a warning.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { isOnlyAuthor, setOnlyAuthor } from '../../../models/documents.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import type { AgentDocuments } from '../../../runtime/tools/knowledge/types.ts';
import { Refusal } from '../../../shared/refusal.ts';
import {
  findDocument,
  folderDir,
  isInDocument,
  listDocDirs,
  makeDocument,
  moveDir,
  readContent,
  readTitle,
  readTitles,
  removeDocument,
  titleOf,
  writeContent,
} from './files.ts';
import { cleanAgentFolderPath } from './folderPath.ts';
import { searchKb } from './search.ts';
import { deleteDocVectors, reindexDoc, updateDocPath } from './searchIndex.ts';

/** What the tools of agents do with documents; they speak for themselves where something can't be done. */
export const agentDocuments: AgentDocuments = {
  cleanFolder(path) {
    // One null covers both a path that can't be cleaned and one that lies in a document.
    const folder = cleanAgentFolderPath(path);
    return folder !== null && isInDocument(folder) ? null : folder;
  },
  async list() {
    const docs = listDocDirs();
    // Titles are paired with documents by position, so both lists must keep the same order and
    // length.
    const titles = await readTitles(docs);
    return docs.map((doc, index) => ({ ...doc, title: titles[index]! }));
  },
  find: findDocument,
  titleOf,
  read: id => readContent(existing(id)),
  isOwn: (id, agentId) => isOnlyAuthor(id, agentId, readContent(existing(id))),

  async create({ title, content, folder, agentId }) {
    const id = randomUUID();
    makeDocument(id, folder, content);
    keepTrying(() => setOnlyAuthor(id, agentId, content));
    broadcast('doc_created', { id, title, folder });
    await index(reindexDoc(id, content));
    return id;
  },
  async write(id, content, agentId) {
    const doc = existing(id);
    const { dir, folder } = doc;
    // Asked before the write, because the old text is gone from disk afterwards.
    const isOwn = isOnlyAuthor(id, agentId, readContent(doc));
    writeContent(dir, content);
    // Authorship is renewed for the new text only if it was held before; writing over a document
    // of others doesn't claim it.
    if (isOwn) keepTrying(() => setOnlyAuthor(id, agentId, content));
    broadcast('doc_updated', { id, folder });
    await index(reindexDoc(id, content));
  },
  async move(id, folder) {
    // The directory keeps the id as its name and only its parent changes, so the document is still
    // found by the same id.
    moveDir(existing(id).dir, join(folderDir(folder), id));
    broadcast('docs_tree_changed', { op: 'move', docId: id, folder });
    await index(updateDocPath(id, folder));
  },
  async remove(id) {
    removeDocument(existing(id));
    // The files are gone by now, so a failure here is only logged and the pages still hear of the
    // deletion.
    await deleteDocVectors(id).catch(error =>
      console.warn(`[kb_delete] 删除文档 ${id} 向量失败:`, (error as Error).message),
    );
    broadcast('doc_deleted', { id });
  },
  makeFolder(path) {
    mkdirSync(folderDir(path), { recursive: true });
    broadcast('docs_tree_changed', { op: 'mkdir', path });
  },

  search: async (query, limit) =>
    Promise.all(
      (await searchKb(query, limit)).map(async ({ docId, score, text }) => {
        // The index may still name a document that is gone; its id then stands in for the title.
        const doc = findDocument(docId);
        return { docId, title: doc ? await readTitle(doc) : docId, score, text };
      }),
    ),
};

function existing(id: string) {
  const doc = findDocument(id);
  if (!doc) throw new Refusal(404, `文档不存在: ${id}`);
  return doc;
}

/** What was written is written, whatever becomes of the index. */
async function index(work: Promise<unknown>): Promise<void> {
  await work.catch(error => console.warn('[KbEngine] 索引失败:', (error as Error).message));
}
