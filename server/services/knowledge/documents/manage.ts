import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { lastSaveOf, setLastSave } from '../../../models/documents.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import type { Doc, DocEntry, DocTree } from '../../../shared/records/docs.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { cleanFileName } from '../../../shared/rules/files/fileName.ts';
import { textVersion } from '../../../shared/rules/text/textVersion.ts';
import { placeFile } from '../../../storage/placeFile.ts';
import {
  type DocDir,
  findDocument,
  folderDir,
  isDocument,
  isInDocument,
  makeDocument,
  moveDir,
  readContent,
  readTree,
  removeDocument,
  titleOf,
  writeContent,
} from './files.ts';
import { ASSETS, cleanAgentFolderPath, cleanFolderPath } from './folderPath.ts';
import {
  deleteDocVectors,
  indexLater,
  logIndexFailure,
  updateDocPath,
  updateFolderPathPrefix,
} from './searchIndex.ts';

export const getDocTree = readTree;

export async function listDocs(): Promise<DocEntry[]> {
  const entries = ({ docs, folders }: DocTree): DocEntry[] => [...docs, ...folders.flatMap(entries)];
  return entries(await readTree()).sort((a, b) => a.id.localeCompare(b.id));
}

export const getDoc = (id: string, window = ''): Doc => ({
  ...withText(existingDoc(id)),
  lastSave: lastSaveOf(id, window),
});

/** Those of the named documents that there are. */
export const getDocs = (ids: string[]): Doc[] =>
  ids
    .map(findDocument)
    .filter(doc => doc !== null)
    .map(withText);

function withText(doc: DocDir): Doc {
  const { id, folder } = doc;
  const content = readContent(doc);
  return { id, title: titleOf(content, id), content, folder };
}

/** Without content, the document begins with its title. */
export function createDoc(input: { title?: unknown; content?: unknown; folder?: unknown }): DocEntry {
  const title = typeof input.title === 'string' ? input.title.trim() : '';
  if (!title) throw new Refusal(400, 'Title is required');
  const folder = folderForDoc(input.folder);
  const id = randomUUID();
  const given = typeof input.content === 'string' ? input.content.trim() : '';
  const content = given || `# ${title}`;
  makeDocument(id, folder, content);
  indexLater(id, content);
  broadcast('doc_created', { id, title, folder });
  return { id, title, folder };
}

/**
 * Moves a document, replaces its content, or both; answers the folder in which it then is. Whoever names the version
 * that the new content `replaces` never goes over what somebody else has written meanwhile. A `window` of the page can ask
 * later which `save` was its last.
 */
export function updateDoc(
  id: string,
  change: {
    content?: unknown;
    folder?: unknown;
    replaces?: string | null;
    window?: string | null;
    save?: number | null;
  },
): string {
  const doc = existingDoc(id);
  let { dir, folder } = doc;
  if (change.replaces && change.replaces !== textVersion(readContent(doc))) {
    throw new Refusal(409, 'The document has been changed meanwhile', { code: 'DOC_CHANGED' });
  }
  if (change.folder !== undefined) {
    const target = folderForDoc(change.folder);
    if (target !== folder) {
      const targetDir = join(folderDir(target), id);
      if (existsSync(targetDir)) throw new Refusal(409, 'Target already exists');
      moveDir(dir, targetDir);
      [dir, folder] = [targetDir, target];
      updateDocPath(id, folder).catch(logIndexFailure);
    }
  }
  if (change.content !== undefined) {
    const content = typeof change.content === 'string' ? change.content : '';
    writeContent(dir, content);
    const { window, save } = change;
    if (window && save) keepTrying(() => setLastSave(id, window, save));
    indexLater(id, content);
  }
  broadcast('doc_updated', { id, folder });
  return folder;
}

export function deleteDoc(id: string): void {
  removeDocument(existingDoc(id));
  deleteDocVectors(id).catch(error =>
    console.warn(`[Docs] 删除文档 ${id} 向量失败:`, (error as Error).message),
  );
  broadcast('doc_deleted', { id });
}

export function createFolder(input: unknown): string {
  const path = folderPath(input);
  const dir = folderDir(path);
  if (isDocument(dir)) throw new Refusal(409, 'A document with this name exists');
  mkdirSync(dir, { recursive: true });
  broadcast('docs_tree_changed', { op: 'mkdir', path });
  return path;
}

/** Renames a folder or moves it elsewhere, with all that is in it. */
export function moveFolder(input: { from?: unknown; to?: unknown }): string {
  const from = folderPath(input.from);
  const to = folderPath(input.to);
  if (from === to) return to;
  if (to.startsWith(`${from}/`)) throw new Refusal(400, 'Cannot move a folder into itself');
  const dir = existingFolder(from);
  if (isTaken(folderDir(to), dir)) throw new Refusal(409, 'Target already exists');
  moveDir(dir, folderDir(to));
  updateFolderPathPrefix(from, to).catch(logIndexFailure);
  broadcast('docs_tree_changed', { op: 'rename', from, to });
  return to;
}

/** Whether something else has the name that a folder is to get: many disks take "Tents" and "tents" for one. */
function isTaken(target: string, dir: string): boolean {
  const [there, own] = [target, dir].map(path => lstatSync(path, { throwIfNoEntry: false, bigint: true }));
  return there !== undefined && there.ino !== own?.ino;
}

export function deleteFolder(input: unknown): void {
  const path = folderPath(input);
  const dir = existingFolder(path);
  const count = readdirSync(dir).filter(name => name !== '.DS_Store').length;
  if (count > 0) throw new Refusal(400, `文件夹不为空（还有 ${count} 项），请先移出或删除其中的内容`);
  rmSync(dir, { recursive: true });
  broadcast('docs_tree_changed', { op: 'rmdir', path });
}

/** Gives a document an uploaded file; answers the name under which it is kept. */
export function addAsset(id: string, upload: { path: string; originalname: string } | undefined): string {
  const doc = existingDoc(id);
  if (!upload) throw new Refusal(400, 'No file uploaded');
  // Browsers call every pasted picture "image.png": none replaces another.
  return placeFile(upload.path, join(doc.dir, ASSETS), cleanFileName(upload.originalname));
}

export function findAsset(id: string, name: string): string {
  refuseUnsafeId(id);
  if (name !== basename(name) || name.includes('..')) throw new Refusal(400, 'Invalid filename');
  const doc = findDocument(id);
  const file = doc && join(doc.dir, ASSETS, name);
  if (!file || !statSync(file, { throwIfNoEntry: false })?.isFile())
    throw new Refusal(404, 'Asset not found');
  return file;
}

function refuseUnsafeId(id: string): void {
  if (!/^[\w.-]+$/.test(id) || id.includes('..')) throw new Refusal(400, 'Invalid id');
}

/** Where to put a document that comes from elsewhere. Nothing but an earlier state of it gives way. */
export function placeForDoc(
  id: string,
  wanted: string,
  isCopy: boolean,
): { id: string; folder: string; dir: string } {
  const segments = wanted.split(/[\\/]/).filter(name => !['', '.', '..'].includes(name));
  const cleaned = cleanAgentFolderPath(segments.join('/')) ?? '';
  const folder = isInDocument(cleaned) ? '' : cleaned;
  const dirOf = (name: string) => join(folderDir(folder), name);
  const isTaken = existsSync(dirOf(id)) && !isDocument(dirOf(id));
  const own = isCopy || isTaken ? `${id}-${randomUUID().slice(0, 6)}` : id;
  return { id: own, folder, dir: dirOf(own) };
}

function existingDoc(id: string): DocDir {
  refuseUnsafeId(id);
  const doc = findDocument(id);
  if (!doc) throw new Refusal(404, 'Document not found');
  return doc;
}

/** The folder that a document is to lie in. */
function folderForDoc(input: unknown): string {
  const path = cleanFolderPath(input);
  if (path === null || isInDocument(path)) throw new Refusal(400, 'Invalid folder');
  return path;
}

function folderPath(input: unknown): string {
  const path = cleanFolderPath(input);
  if (!path || isInDocument(dirname(path))) throw new Refusal(400, 'Invalid folder path');
  return path;
}

function existingFolder(path: string): string {
  const dir = folderDir(path);
  if (!statSync(dir, { throwIfNoEntry: false })?.isDirectory() || isDocument(dir)) {
    throw new Refusal(404, 'Folder not found');
  }
  return dir;
}
