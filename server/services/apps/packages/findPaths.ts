import { DATA_DIR } from '../../../config.ts';

const WINDOWS = String.raw`[A-Za-z]:(?:\\[^\s"'${'`'}<>|*?\\]+){2,}`;
const ROOTS = 'Users|home|Volumes|opt|tmp|var|usr/local|etc|Applications|mnt|data|workspace|Project|Projects';
const REST = String.raw`[^\s"'${'`'}<>|*?]+`;
/** Not in the middle of another path, but for an address such as `file:///home/me/list.csv`. */
const POSIX = String.raw`(?:(?<![\w./~-])|(?<=\bfile://))/(?:${ROOTS})/${REST}`;
const WINDOWS_ADDRESS = String.raw`(?<=\bfile:///)[A-Za-z]:/${REST}`;
const PATHS = new RegExp(`${WINDOWS}|${POSIX}|${WINDOWS_ADDRESS}`, 'g');

const SHORTEST = 8;

/** The absolute paths that a text names, but for those of the workbench itself. */
export function findPaths(text: string): string[] {
  const found = Array.from(text.matchAll(PATHS), ([path]) => path)
    .map(path =>
      path.split(/[，。；、！？：]/)[0]!.replace(/(?<![.,;，。；、)\]}"'“”‘’])[.,;，。；、)\]}"'“”‘’]+$/, ''),
    )
    .filter(path => path.length >= SHORTEST && !path.startsWith(DATA_DIR));
  return [...new Set(found)];
}
