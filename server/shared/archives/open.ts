import type { Entry, ZipFile } from 'yauzl';
import { messageOf } from '../messageOf.ts';
import { Refusal } from '../refusal.ts';
import {
  cleanPath,
  duplicate,
  keyOf,
  refuseRuntimeData,
  refuseSpecialFile,
  specialFile,
  tooLarge,
} from './rules.ts';

export interface ArchiveLimits {
  /** All content together, once it is unpacked; without it or with 0, the usual limit holds. */
  maxBytes?: number;
  maxFiles?: number;
}

export interface ArchiveRules extends ArchiveLimits {
  /**
   * For archives that hold whatever files a user has: leaves out what others are refused for, knows no limits, and takes
   * `runtime-data`.
   */
  isLenient?: boolean;
}

/** An entry as the archive's directory lists it: whether that is true, its content tells. */
export interface ArchiveEntry {
  /** Without a slash at its end. */
  path: string;
  type: 'File' | 'Directory';
  bytes: number;
  /** The file type and rights of Unix; 0 in archives that were made on Windows. */
  mode: number;
}

export interface OpenArchive {
  zip: ZipFile;
  /** With each what the reader needs to find its content. */
  entries: (ArchiveEntry & { source: Entry })[];
  bytes: number;
  [Symbol.dispose]: () => void;
}

const MAX_BYTES = 2 * 1024 ** 3;
const MAX_FILES = 50_000;

/** Reads the directory of an archive, and refuses it if an entry isn't fit to be unpacked. Nothing is written. */
export async function openArchive(file: string, rules: ArchiveRules = {}): Promise<OpenArchive> {
  const { openPromise, getFileNameLowLevel } = await import('yauzl');
  const zip = await openPromise(file, {
    autoClose: false,
    // Otherwise it refuses names and sizes in words of its own.
    decodeStrings: false,
    validateEntrySizes: false,
  }).catch(unreadable);
  try {
    const directory = new Directory(zip.entryCount, rules);
    const listed = zip.eachEntry();
    for (;;) {
      const { value: source, done } = await listed.next().catch(unreadable);
      if (done) break;
      const { generalPurposeBitFlag, fileNameRaw, extraFields } = source;
      directory.add(getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true), source);
    }
    const { entries, bytes } = directory;
    return { zip, entries, bytes, [Symbol.dispose]: () => zip.close() };
  } catch (error) {
    zip.close();
    throw error;
  }
}

/** The entries that were found fit. */
class Directory {
  readonly entries: OpenArchive['entries'] = [];
  bytes = 0;
  readonly #paths = new Set<string>();
  readonly #count: number;
  readonly #rules: ArchiveRules;

  constructor(count: number, rules: ArchiveRules) {
    this.#count = count;
    this.#rules = rules;
  }

  add(name: string, source: Entry): void {
    const { isLenient } = this.#rules;
    try {
      const entry = this.#check(name, source);
      this.#paths.add(keyOf(entry.path));
      this.entries.push({ ...entry, source });
      this.bytes += entry.bytes;
    } catch (error) {
      if (!isLenient) throw error;
    }
    if (!isLenient && this.#isTooLarge()) throw tooLarge();
  }

  #check(name: string, { externalFileAttributes, uncompressedSize: bytes }: Entry): ArchiveEntry {
    const path = cleanPath(name);
    const mode = externalFileAttributes >>> 16;
    if (this.#paths.has(keyOf(path))) throw duplicate(path);
    if (!this.#rules.isLenient) refuseRuntimeData(path);
    refuseSpecialFile(path, mode);
    const isFolder = name.endsWith('/');
    if (isFolder && bytes > 0) throw specialFile(path);
    return { path, type: isFolder ? 'Directory' : 'File', bytes, mode };
  }

  #isTooLarge(): boolean {
    const { maxBytes, maxFiles } = this.#rules;
    return this.#count > (maxFiles || MAX_FILES) || this.bytes > (maxBytes || MAX_BYTES);
  }
}

/** Refuses to make an archive that nobody could unpack with the usual limits, or to read more of one than fits. */
export function refuseTooLarge(members: { bytes: number }[], maxBytes = MAX_BYTES): void {
  const total = members.reduce((sum, { bytes }) => sum + bytes, 0);
  if (members.length > MAX_FILES || total > maxBytes) throw tooLarge();
}

function unreadable(error: unknown): never {
  throw new Refusal(500, messageOf(error), { code: 'ARCHIVE_UNREADABLE', cause: error });
}
