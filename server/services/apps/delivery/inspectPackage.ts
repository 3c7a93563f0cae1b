/*
 * Reads a package's entries, size and hash, then unpacks its manifest alone into a temporary
 * folder and validates that in import mode. It returns the figures only if the manifest is valid;
 * otherwise it throws, with the first error found.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { currentLocale, t } from '../../../i18n/index.ts';
import { inspectArchive, openArchive, unpack } from '../../../shared/archives/index.ts';
import type { RuntimeAvailability } from '../../../shared/records/appRuntime.ts';
import { disk } from '../disk/index.ts';

const MAX_MANIFEST_BYTES = 1024 ** 2;

export interface PackageInspection {
  entryCount: number;
  bytes: number;
  sha256: string;
  formatVersion: number;
  availability: RuntimeAvailability;
}

/** Reads a package as whoever gets it will. */
export async function inspectPackage(file: string): Promise<PackageInspection> {
  const { entries, bytes, sha256 } = await inspectArchive(file);
  const entry = entries.find(({ path, type }) => path === 'manifest.json' && type === 'File');
  // The listed size is checked before unpacking, so a manifest above 1,048,576 bytes is neither
  // written to disk nor parsed.
  if (!entry || entry.bytes > MAX_MANIFEST_BYTES) throw new Error(t('appVerification.noManifest'));
  const folder = await mkdtemp(join(tmpdir(), 'vnxapp-manifest-'));
  try {
    // The archive is closed when the try block is left, which comes before the folder is removed
    // in `finally`.
    using archive = await openArchive(file);
    await unpack(archive, folder, path => path === entry.path);
    const manifest = JSON.parse(await readFile(join(folder, entry.path), 'utf8'));
    const { errors, availability } = await disk.validate(manifest, { importMode: true }, currentLocale());
    if (errors[0]) throw new Error(errors[0]);
    return { entryCount: entries.length, bytes, sha256, formatVersion: manifest.formatVersion, availability };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
