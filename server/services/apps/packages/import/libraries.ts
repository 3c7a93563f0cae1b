import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { LIBRARIES_DIR } from '../../../../config.ts';
import { getLibraryRow } from '../../../../models/libraries.ts';
import { readPackedLibrary } from '../../../knowledge/index.ts';
import { slowDisk } from '../../disk/index.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';

export type InstalledLibrary = Awaited<ReturnType<typeof readPackedLibrary>>;

const folderOf = (id: string): string => join(LIBRARIES_DIR, id);

export const isLibraryHere = (id: string): boolean => getLibraryRow(id) !== null || existsSync(folderOf(id));

/** The libraries of a package that take the place of one that is here, or that are new. */
export const wantedLibraries = (source: AppPackage, wantsOverwrite: (item: string) => boolean): string[] =>
  source.list('libraries').filter(id => !isLibraryHere(id) || wantsOverwrite(`library:${id}`));

/** Puts their files in place; their rows are for the caller to store. */
export async function installLibraries(
  source: AppPackage,
  ids: string[],
  recovery: ImportRecovery,
): Promise<InstalledLibrary[]> {
  const installed: InstalledLibrary[] = [];
  for (const id of ids) {
    installed.push(await readPackedLibrary(source.folder, id));
    await recovery.replace(folderOf(id), async staging => {
      await slowDisk.copy(source.path('libraries', id), staging);
      mkdirSync(join(staging, 'raw'), { recursive: true });
    });
  }
  return installed;
}
