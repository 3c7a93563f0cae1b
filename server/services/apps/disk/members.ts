import { lstatSync, readdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { inside } from '../declaration/paths.ts';
import { statOf, unlessGone } from './fileFacts.ts';

/** What packages take of a file or folder. */
export interface PackedFile {
  /** Below the source; empty for the source itself. */
  path: string;
  /** None for a folder in which there is nothing. */
  file?: string;
  bytes: number;
}

/**
 * Links go along as what they name, if that lies in the source too. What couldn't be unpacked elsewhere stays here, as
 * does what programs have written.
 */
export function listMembers(source: string): PackedFile[] {
  const root = realpathSync(source);
  const members: PackedFile[] = [];
  const walk = (place: string, path: string, above: string[]): void => {
    // The app's programs and pages may remove files at any time.
    const stats = unlessGone(() => lstatSync(place));
    if (!stats) return;
    if (stats.isSymbolicLink()) {
      const named = unlessGone(() => realpathSync(place));
      if (named && inside(named, root) && !above.includes(named)) walk(named, path, above);
    } else if (stats.isDirectory()) {
      const names = (unlessGone(() => readdirSync(place)) ?? []).filter(canTravel).sort();
      if (names.length === 0) members.push({ path: `${path}/`, bytes: 0 });
      for (const name of names) walk(join(place, name), path ? `${path}/${name}` : name, [...above, place]);
    } else if (stats.isFile()) members.push({ path, file: place, bytes: stats.size });
  };
  walk(root, '', []);
  return members;
}

/** When one of its files was changed for the last time, in milliseconds. */
export const lastChange = (folder: string): number =>
  listMembers(folder).reduce((last, { file }) => Math.max(last, (file && statOf(file)?.ctimeMs) || 0), 0);

/** Whoever looks into a folder on a Mac leaves a `.DS_Store` there. */
const canTravel = (name: string): boolean =>
  !['runtime-data', '.DS_Store'].includes(name) && !name.includes('\\');

/** How many bytes its files have; what can't be read counts as nothing. */
export function sizeOf(path: string): number {
  try {
    const stats = lstatSync(path);
    if (!stats.isDirectory()) return stats.isFile() ? stats.size : 0;
    return readdirSync(path).reduce((sum, name) => sum + sizeOf(join(path, name)), 0);
  } catch {
    return 0;
  }
}
