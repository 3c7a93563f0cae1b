import { randomBytes } from 'node:crypto';
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isNoSuchFile } from '../shared/isNoSuchFile.ts';
import { refuseStrangeName } from '../shared/refuseStrangeName.ts';
import { isHeld, onceFree, renameSync } from '../shared/rename.ts';

type JsonRoot = object | unknown[];

/**
 * The content of a JSON file of settings or state. A missing or damaged file reads as empty; a damaged one
 * stays where it is, and `writeJsonFile` sets it aside before the first new content is written.
 */
export function readJsonFile<T extends JsonRoot>(file: string, empty: () => T): T {
  const found = inspect(file);
  return found.state === 'sound' && sameShape(found.value, empty()) ? (found.value as T) : empty();
}

/** Whether a file is there whose content can't be read now. */
export function isDamagedJsonFile(file: string): boolean {
  return inspect(file).state === 'damaged';
}

/** Replaces a JSON file whole or not at all, and never overwrites a damaged one. */
export function writeJsonFile(
  file: string,
  value: JsonRoot,
  { isCompact = false, ...options }: { ownerOnly?: boolean; isCompact?: boolean } = {},
): void {
  const found = inspect(file);
  if (found.state === 'damaged' || (found.state === 'sound' && !sameShape(found.value, value)))
    setAside(file);
  replaceFile(file, JSON.stringify(value, null, isCompact ? undefined : 2), options);
}

interface NewFile {
  file: string;
  content: string | Uint8Array;
  ownerOnly?: boolean;
  /** The exact rights of the new file. */
  mode?: number;
}

/** Writes a temporary file in the same folder, which it makes if need be, and renames it over the old one. */
export function replaceFile(
  file: string,
  content: string | Uint8Array,
  options: Pick<NewFile, 'ownerOnly' | 'mode'> = {},
): void {
  replaceFiles([{ file, content, ...options }]);
}

/** The same for files that belong together: none is touched before the new content of all is on the disk. */
export function replaceFiles(files: NewFile[]): void {
  const written: { temporary: string; file: string }[] = [];
  try {
    for (const { file, content, ownerOnly = false, mode } of files) {
      refuseStrangeName(file);
      const temporary = temporaryFor(file);
      mkdirSync(dirname(file), { recursive: true });
      written.push({ temporary, file });
      const handle = openSync(temporary, 'wx', ownerOnly ? 0o600 : mode);
      try {
        if (mode !== undefined) fchmodSync(handle, mode);
        writeFileSync(handle, content);
        fsyncSync(handle);
      } finally {
        closeSync(handle);
      }
    }
    for (const { temporary, file } of written) renameSync(temporary, file);
  } catch (error) {
    for (const { temporary } of written) rmSync(temporary, { force: true });
    throw error;
  }
}

/** A free name beside a file, for what is to take its place. */
export const temporaryFor = (file: string): string =>
  join(dirname(file), `.${basename(file).slice(0, 50)}.${randomBytes(6).toString('hex')}.tmp`);

/** Removes the temporary files of writes that a killed process left unfinished. */
export function removeUnfinishedFiles(folder: string): void {
  try {
    for (const name of readdirSync(folder)) {
      if (/^\..+\.[0-9a-f]{12}\.tmp$/.test(name)) rmSync(join(folder, name));
    }
  } catch (error) {
    if (!isNoSuchFile(error)) console.warn('[Storage]', (error as Error).message);
  }
}

/** Errors of the moment, after which the file may be as sound as before. */
const PASSING_ERRORS = ['EMFILE', 'ENFILE', 'ENOMEM', 'EIO', 'EBUSY'];

type Inspection = { state: 'missing' } | { state: 'damaged' } | { state: 'sound'; value: JsonRoot };

function inspect(file: string): Inspection {
  try {
    const value: unknown = JSON.parse(onceFree(() => readFileSync(file, 'utf8')).replace(/^\uFEFF/, ''));
    return typeof value === 'object' && value !== null ? { state: 'sound', value } : { state: 'damaged' };
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? '';
    // Reading on as empty would end with the empty state in place of a sound file.
    if (PASSING_ERRORS.includes(code) || isHeld(error)) throw error;
    return { state: code === 'ENOENT' ? 'missing' : 'damaged' };
  }
}

function sameShape(a: JsonRoot, b: JsonRoot): boolean {
  return Array.isArray(a) === Array.isArray(b);
}

const ASIDE = '.damaged-';

/** Whether a name is that of a damaged file which was kept when new content took its place. */
export const isSetAside = (name: string): boolean => name.includes(ASIDE);

function setAside(file: string): void {
  const stamp = new Date().toISOString().replaceAll(':', '-');
  const kept = file + ASIDE + stamp;
  renameSync(file, kept);
  console.warn(`[Storage] ${basename(file)} could not be read; the original is kept as ${basename(kept)}`);
}
