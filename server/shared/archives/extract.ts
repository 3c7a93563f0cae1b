import { createWriteStream } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { crc32, createInflateRaw } from 'node:zlib';
import { type ArchiveInspection, describe } from './inspect.ts';
import { type ArchiveLimits, type OpenArchive, openArchive } from './open.ts';
import { damaged, duplicate, safePackagePath } from './rules.ts';

const OWNER_ONLY = 0o700;
const DEFLATED = 8;

/** Unpacks an archive from outside into a new folder. Of one that is refused or damaged, nothing stays. */
export async function extractZip(
  file: string,
  folder: string,
  limits?: ArchiveLimits,
): Promise<ArchiveInspection> {
  using archive = await openArchive(file, limits);
  const inspection = await describe(file, archive);
  await unpack(archive, folder);
  return inspection;
}

/** Writes the entries of these paths below a folder, or removes it. */
export async function unpack(
  { zip, entries }: OpenArchive,
  folder: string,
  isWanted = (_path: string) => true,
): Promise<void> {
  const made = new Set<string>();
  const make = async (path: string) => {
    if (made.has(path)) return;
    await mkdir(path, { recursive: true, mode: OWNER_ONLY });
    made.add(path);
  };
  try {
    await make(folder);
    for (const entry of entries.filter(({ path }) => isWanted(path))) {
      const target = safePackagePath(folder, ...entry.path.split('/'));
      try {
        await make(entry.type === 'Directory' ? target : dirname(target));
        if (entry.type === 'File') await writeEntry(zip, entry, target);
      } catch (error) {
        // A name that is both a file and a folder, or that this file system takes for another one.
        const isTaken = /^(EEXIST|ENOTDIR|EISDIR)$/.test((error as NodeJS.ErrnoException).code ?? '');
        throw isTaken ? duplicate(entry.path) : error;
      }
    }
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

async function writeEntry(
  zip: OpenArchive['zip'],
  { path, bytes, mode: storedMode, source }: OpenArchive['entries'][number],
  target: string,
): Promise<void> {
  if (!source.canDecodeFileData()) throw damaged(path, '包内文件无法解压');
  // Without the bits by which a program gets the rights of its owner.
  const mode = storedMode & 0o777 || 0o600;
  const content = await zip
    .openReadStreamPromise(source, { decodeFileData: false })
    .catch(() => Promise.reject(damaged(path, '包内文件已损坏')));
  const steps = [
    ...(source.compressionMethod === DEFLATED ? [createInflateRaw()] : []),
    checked(path, bytes, source.crc32),
    createWriteStream(target, { flags: 'wx', mode }),
  ];
  await pipeline([content, ...steps]).catch(error => {
    throw error.code?.startsWith('Z_') ? damaged(path, '包内文件已损坏') : error;
  });
  await chmod(target, mode);
}

/** Passes on what the directory has promised. A lie ends with the first byte too many, before it fills the disk. */
function checked(path: string, bytes: number, checksum: number): Transform {
  let count = 0;
  let sum = 0;
  return new Transform({
    transform(part: Buffer, _encoding, done) {
      count += part.length;
      sum = crc32(part, sum);
      done(count > bytes ? damaged(path, '包内文件展开大小与目录声明不符') : null, part);
    },
    flush(done) {
      if (count < bytes) done(damaged(path, '包内文件展开大小不符'));
      else done(sum === checksum ? null : damaged(path, '包内文件已损坏'));
    },
  });
}
