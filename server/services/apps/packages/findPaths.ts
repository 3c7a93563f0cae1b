import { DATA_DIR } from '../../../config.ts';

const WINDOWS = String.raw`[A-Za-z]:(?:\\[^\s"'${'`'}<>|*?\\]+){2,}`;
const ROOTS = 'Users|home|Volumes|opt|tmp|var|usr/local|etc|Applications|mnt|data|workspace|Project|Projects';
/** Not in the middle of another path. */
const POSIX = String.raw`(?<![\w./~-])/(?:${ROOTS})/[^\s"'${'`'}<>|*?]+`;
const PATHS = new RegExp(`${WINDOWS}|${POSIX}`, 'g');

const SHORTEST = 8;

/** The absolute paths that a text names, but for those of the workbench itself. */
export function findPaths(text: string): string[] {
  const found = Array.from(text.matchAll(PATHS), ([path]) => path)
    .map(path => path.split(/[，。；、！？：]/)[0]!.replace(/[.,;，。；、)\]}"'“”‘’]+$/, ''))
    .filter(path => path.length >= SHORTEST && !path.startsWith(DATA_DIR));
  return [...new Set(found)];
}
