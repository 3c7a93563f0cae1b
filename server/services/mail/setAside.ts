import { linkSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { renameSync } from '../../shared/rename.ts';

const MARK = '.damaged-';

/** The name under which a damaged file is kept from now on. */
export const asideName = (file: string, now = new Date()): string =>
  file + MARK + now.toISOString().replace(/\D/g, '').slice(0, 17);

/** Keeps a damaged file under another name; until it is replaced, it may also stay where it is. */
export function setAside(file: string, aside = asideName(file)): void {
  try {
    linkSync(file, aside);
  } catch {
    // Not every disk has links.
    renameSync(file, aside);
  }
}

/** The paths of what was set aside in a folder, the latest last. */
export function listAside(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter(name => name.includes(MARK) && !/-(wal|shm)$/.test(name))
      .sort()
      .map(name => join(folder, name));
  } catch {
    return [];
  }
}
