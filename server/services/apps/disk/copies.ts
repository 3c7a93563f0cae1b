import { constants, cpSync, lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { statOf } from './fileFacts.ts';

/** The links that an installation makes there are of no use elsewhere. */
const isCommands = (path: string): boolean => /[\\/]node_modules[\\/]\.bin$/.test(path);

/** How much there is, up to a limit, and the first thing that can't be taken along. */
export function measure(path: string, maxFiles: number, maxBytes: number) {
  const found = { files: 0, bytes: 0, link: '', special: '' };
  const walk = (place: string) => {
    if (isCommands(place) || found.link || found.special) return;
    if (found.files > maxFiles || found.bytes > maxBytes) return;
    const stats = lstatSync(place);
    if (stats.isSymbolicLink()) found.link = place;
    else if (stats.isDirectory()) for (const name of readdirSync(place)) walk(join(place, name));
    else if (!stats.isFile()) found.special = place;
    else {
      found.files += 1;
      found.bytes += stats.size;
    }
  };
  walk(path);
  return found;
}

/**
 * What to copy, below a file or folder, so that a folder at the target keeps what the source lacks. An empty path stands
 * for the whole.
 */
export function planCopies(source: string, target: string | null): string[] {
  const paths: string[] = [];
  const walk = (path: string) => {
    const place = join(source, path);
    if (isCommands(place)) return;
    const isBoth = target && statOf(place)?.isDirectory() && statOf(join(target, path))?.isDirectory();
    if (isBoth) for (const name of readdirSync(place)) walk(join(path, name));
    else paths.push(path);
  };
  walk('');
  return paths;
}

/** With its rights and times. */
export function copy(source: string, target: string): void {
  cpSync(source, target, {
    recursive: true,
    preserveTimestamps: true,
    mode: constants.COPYFILE_FICLONE,
    filter: path => !isCommands(path),
  });
}
