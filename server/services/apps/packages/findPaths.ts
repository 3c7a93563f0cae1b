import { DATA_DIR } from '../../../config.ts';

/** Where a path ends, also in a Chinese sentence. */
const END = String.raw`\s"'${'`'}<>|*?，。；、！？：`;
const WINDOWS = String.raw`[A-Za-z]:(?:\\[^${END}\\]+){2,}`;
const ROOTS = 'Users|home|Volumes|opt|tmp|var|usr/local|etc|Applications|mnt|data|workspace|Project|Projects';
const REST = `[^${END}]+`;
/** Not in the middle of another path, but for an address such as `file:///home/me/list.csv`. */
const POSIX = String.raw`(?:(?<![\w./~-])|(?<=\bfile://))/(?:${ROOTS})/${REST}`;
const WINDOWS_ADDRESS = String.raw`(?<=\bfile:///)[A-Za-z]:/${REST}`;
const PATHS = new RegExp(`${WINDOWS}|${POSIX}|${WINDOWS_ADDRESS}`, 'g');

const SHORTEST = 8;

/** The text with something else for each absolute path that it names, but for those of the workbench itself. */
export const replacePaths = (text: string, replace: (path: string) => string): string =>
  text.replace(PATHS, found => {
    const path = found.replace(/(?<![.,;)\]}“”‘’])[.,;)\]}“”‘’]+$/, '');
    const isOther = path.length >= SHORTEST && !path.startsWith(DATA_DIR);
    return isOther ? replace(path) + found.slice(path.length) : found;
  });

export function findPaths(text: string): string[] {
  const found = new Set<string>();
  replacePaths(text, path => {
    found.add(path);
    return path;
  });
  return [...found];
}
