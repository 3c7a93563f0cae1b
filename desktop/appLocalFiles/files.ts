/*
 * Lists the files of an opened folder page by page and reads them whole. Listing gives each file
 * an id and notes it in `folder.files`; reading accepts only such ids, so a file must have been
 * listed before. Both find the real place through `placeOf` each time, since the folder may have
 * changed in between.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { lstat, open, readdir, realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { LocalFileFault, retold } from './faults.ts';
import { fits, readExtensions, typeOf } from './fileTypes.ts';
import type { OpenFolder } from './folders.ts';
import type { Args } from './operations.ts';

const MAX_FILE_BYTES = 64 * 1024 ** 2;
const PAGE_LENGTH = 100;
const MAX_PAGE_LENGTH = 200;

/** One page of the files in a folder; folders and links in it aren't shown. */
export async function listFiles(folder: OpenFolder, { cursor, limit, extensions }: Args) {
  // Left out, the filter of the folder holds; an explicit null shows all files.
  const wanted = extensions === undefined ? folder.extensions : readExtensions(extensions);
  const start = Number.parseInt(String(cursor ?? '') || '0', 10);
  if (!(start >= 0)) throw new LocalFileFault('cursor');
  // A limit of 0 or no number gives 100, -5 gives 1, and 500 gives 200.
  const length = Math.min(
    Math.max(Number.parseInt(String(limit ?? ''), 10) || PAGE_LENGTH, 1),
    MAX_PAGE_LENGTH,
  );
  const entries = await readdir(folder.root, { withFileTypes: true });
  // The cursor is a position in this list, so the names need a fixed order from one page to the
  // next.
  const names = entries
    .filter(entry => entry.isFile() && fits(entry.name, wanted))
    .map(({ name }) => name)
    .sort((a, b) => a.localeCompare(b));
  // With 250 files and the usual length, the cursor 200 gives the end 300, and no further page.
  // Files that vanish meanwhile can make a page shorter.
  const end = start + length;
  // Turned round, from name to id, so that a file listed again keeps its id.
  const known = new Map([...folder.files].map(([id, name]) => [name, id]));
  const shown = await Promise.all(
    names.slice(start, end).map(name => describe(folder, name, known.get(name))),
  );
  return {
    entries: shown.filter(entry => entry !== null),
    next_cursor: end < names.length ? String(end) : null,
  };
}

/** Null for a file that has gone meanwhile. */
async function describe(folder: OpenFolder, name: string, knownId?: string) {
  const find = async () => stat(await placeOf(folder, name));
  const stats = await find().catch(() => null);
  if (!stats?.isFile()) return null;
  const id = knownId ?? randomUUID();
  folder.files.set(id, name);
  return { id, name, size: stats.size, modifiedAt: Math.trunc(stats.mtimeMs), type: typeOf(name) };
}

/** Where a file of the folder really is; what leads out of it is refused. */
async function placeOf({ root }: OpenFolder, name: string): Promise<string> {
  const path = join(root, name);
  const place = await realpath(path);
  // The first test refuses links that lead elsewhere, the second also those to a neighbour in the
  // same folder.
  if (dirname(place) !== root || !(await lstat(path)).isFile()) throw new LocalFileFault('fileOutside');
  return place;
}

export async function readFile(folder: OpenFolder, { fileId }: Args) {
  const name = folder.files.get(String(fileId));
  if (name === undefined) throw new LocalFileFault('unknownFile');
  try {
    const data = await readWhole(await placeOf(folder, name));
    return { name, size: data.length, type: typeOf(name), data };
  } catch (error) {
    throw retold(error, 'fileUnreadable');
  }
}

async function readWhole(place: string): Promise<Uint8Array> {
  // Windows knows no such links.
  await using file = await open(place, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  const stats = await file.stat();
  if (!stats.isFile() || stats.size > MAX_FILE_BYTES) throw new LocalFileFault('fileUnfit');
  const data = await file.readFile();
  // The file may have grown since its size was taken.
  if (data.length > MAX_FILE_BYTES) throw new LocalFileFault('fileTooLarge');
  return data;
}
