import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { broadcast } from '../../../events/sse.ts';
import { rename } from '../../../shared/rename.ts';
import { docTitle } from '../../../shared/rules/text/docTitle.ts';
import { folderDir, isDocument, loadContent } from './files.ts';
import { ASSETS, CONTENT_FILE } from './folderPath.ts';
import { indexLater } from './searchIndex.ts';

/** A document with its attachments, as it comes from elsewhere or goes there. */
export interface WholeDocument {
  title: string;
  content: string;
  assets: { filename: string; content: Buffer }[];
}

/** One that lies in no folder; null when there is none. */
export async function readWholeDocument(id: string): Promise<WholeDocument | null> {
  const dir = folderDir(id);
  if (!isDocument(dir)) return null;
  const content = await loadContent(dir);
  const files = await readdir(join(dir, ASSETS), { withFileTypes: true }).catch(() => []);
  const names = files.filter(entry => entry.isFile()).map(({ name }) => name);
  const assets = names.map(async filename => ({
    filename,
    content: await readFile(join(dir, ASSETS, filename)),
  }));
  return { title: docTitle(content, '') || id, content, assets: await Promise.all(assets) };
}

/** Makes a document of it, all or nothing; answers its id. */
export async function addWholeDocument({ title, content, assets }: WholeDocument): Promise<string> {
  const id = randomUUID();
  // Among attachments nobody looks for documents.
  const draft = join(folderDir(ASSETS), `new-${id}`);
  try {
    await mkdir(join(draft, ASSETS), { recursive: true });
    await writeFile(join(draft, CONTENT_FILE), content);
    for (const asset of assets) {
      if (canNameAsset(asset.filename)) await writeFile(join(draft, ASSETS, asset.filename), asset.content);
    }
    await rename(draft, folderDir(id));
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
  indexLater(id, content);
  broadcast('doc_created', { id, title, folder: '' });
  return id;
}

const canNameAsset = (name: string): boolean => name === basename(name) && !['', '.', '..'].includes(name);
