import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { Readable } from 'node:stream';
import type { Job } from '../../../shared/records/jobs.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { replaceByStream } from '../../../storage/streamedFile.ts';
import { checkFs, findPlace } from '../permissions/index.ts';
import { fault, tellDiskFaults } from './faults.ts';

const MAX_TEXT_BYTES = 10 * 1024 ** 2;
const MAX_UPLOAD_BYTES = 1024 ** 3;
const MAX_ENTRIES = 1000;

export interface FileWish {
  op?: unknown;
  path?: unknown;
  content?: unknown;
  /** `base64`: the content stands for bytes. */
  encoding?: unknown;
}

/** What the page of an app does with files, all of which it names by their paths. */
export function useFiles(app: Job, wish: FileWish): Promise<object> {
  return tellDiskFaults(async () => {
    switch (wish.op) {
      case 'read':
        return { content: await readText(app, wish.path) };
      case 'write':
        await write(app, wish);
        return { ok: true };
      case 'list':
        return { entries: await list(app, wish.path ?? '.') };
      default:
        throw fault('INVALID_ARGUMENT', 'unknownFileOperation', { op: wish.op });
    }
  });
}

async function readText(app: Job, path: unknown): Promise<string> {
  const file = checkFs(app, path);
  const stats = await stat(file);
  if (!stats.isFile()) throw fault('INVALID_ARGUMENT', 'notAFile');
  if (stats.size > MAX_TEXT_BYTES) throw fault('INVALID_ARGUMENT', 'fileTooLarge');
  return readFile(file, 'utf8');
}

async function write(app: Job, { path, content, encoding }: FileWish): Promise<void> {
  if (typeof content !== 'string') throw fault('INVALID_ARGUMENT', 'contentText');
  const bytes = Buffer.from(content, encoding === 'base64' ? 'base64' : 'utf8');
  if (bytes.length > MAX_TEXT_BYTES) throw fault('INVALID_ARGUMENT', 'contentTooLarge');
  await replaceByStream(
    checkFs(app, path, true),
    (async function* () {
      yield bytes;
    })(),
  );
}

async function list(app: Job, path: unknown) {
  const folder = checkFs(app, path);
  const entries = await readdir(folder, { withFileTypes: true });
  return Promise.all(
    entries.slice(0, MAX_ENTRIES).map(async entry => {
      const path = join(folder, entry.name);
      // Nothing is told of what a link leads to outside the app's folders, or of what is gone by now.
      const find = async () => stat(entry.isSymbolicLink() ? checkFs(app, path) : path);
      const stats = await find().catch(() => null);
      const isFolder = stats?.isDirectory() ?? false;
      const size = isFolder ? null : (stats?.size ?? 0);
      return { name: entry.name, type: isFolder ? 'dir' : 'file', size };
    }),
  );
}

/** Stores what is uploaded; answers how many bytes that were. A broken upload leaves everything as it was. */
export async function storeUpload(app: Job, path: unknown, upload: Readable, declaredBytes = 0) {
  const file = checkFs(app, path, true);
  const tooLarge = () => fault('INVALID_ARGUMENT', 'uploadTooLarge');
  if (declaredBytes > MAX_UPLOAD_BYTES) throw tooLarge();
  let size = 0;
  async function* counted() {
    // Whoever is refused in the middle still gets an answer over this connection.
    for await (const piece of upload.iterator({ destroyOnReturn: false })) {
      size += piece.length;
      if (size > MAX_UPLOAD_BYTES) throw tooLarge();
      yield piece;
    }
  }
  return tellDiskFaults(async () => {
    await replaceByStream(file, counted()).catch(error => {
      throw upload.readableAborted ? new Refusal(400, 'The upload broke off', { cause: error }) : error;
    });
    return size;
  });
}

/** The file that is shown to the page as it is, such as a picture; hidden ones aren't. */
export async function findShownFile(app: Job, path: unknown): Promise<string> {
  const { file, folder } = findPlace(app, path);
  const isHidden = relative(folder, file)
    .split(sep)
    .some(name => name.startsWith('.'));
  const stats = isHidden ? null : await stat(file).catch(() => null);
  if (!stats?.isFile()) throw new Refusal(404, 'file not found', { code: 'NOT_FOUND' });
  return file;
}
