import { hashFile } from '../hashFile.ts';
import { type ArchiveEntry, type ArchiveLimits, type OpenArchive, openArchive } from './open.ts';

export interface ArchiveInspection {
  /** In the order of the archive's directory. */
  entries: ArchiveEntry[];
  /** All content together, once it is unpacked. */
  bytes: number;
  /** Of the whole file, in hexadecimal digits. */
  sha256: string;
}

/** What is in an archive from outside, without unpacking it; refuses one that isn't fit for that. */
export async function inspectArchive(file: string, limits?: ArchiveLimits): Promise<ArchiveInspection> {
  using archive = await openArchive(file, limits);
  return describe(file, archive);
}

export async function describe(file: string, { entries, bytes }: OpenArchive): Promise<ArchiveInspection> {
  return { entries: entries.map(({ source, ...entry }) => entry), bytes, sha256: await hashFile(file) };
}
