/*
 * Checks that the packages a program needs can be found beside it, by reading files and never
 * running a package manager. For Node it starts at the program's own `package.json`, finds each
 * dependency on disk and follows that one's dependencies in turn. For Python it looks only at how
 * versions are pinned or locked, not at what is installed.
 */
import { readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { isRecord } from '../../../../shared/isRecord.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { statOf } from '../../disk/fileFacts.ts';
import type { Report } from '../../faults.ts';
import { safeRelative } from '../paths.ts';

/** Reports what a program needs and doesn't bring: nothing is ever installed on the user's machine. */
export function checkNodeDependencies(root: string, at: string, report: Report): void {
  if (!exists(root, 'package.json')) return;
  // Holds the folders already followed. Packages may need each other in a circle, and without this
  // `follow` would never end.
  const seen = new Set<string>();
  const follow = (folder: string, name: string) => {
    let needed: string[];
    try {
      needed = dependenciesOf(folder);
    } catch (error) {
      report(at, 'unreadableFile', { path: name, reason: messageOf(error) });
      return;
    }
    if (folder === root && needed.length > 0 && !exists(root, 'package-lock.json')) report(at, 'nodeLock');
    for (const dependency of needed) {
      const module = findModule(dependency, folder, root);
      if (!module) report(at, 'dependencyMissing', { name: dependency });
      else if (!seen.has(module)) {
        seen.add(module);
        follow(module, `${dependency}/package.json`);
      }
    }
  };
  follow(root, 'package.json');
}

/** What a package needs to run. */
export function dependenciesOf(folder: string): string[] {
  // A file that holds just `null` counts as one without dependencies. A missing or malformed file
  // throws, which `follow` catches and reports.
  const { dependencies } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) ?? {};
  return isRecord(dependencies) ? Object.keys(dependencies) : [];
}

/** Looks where Node looks, but not above the program. */
function findModule(name: string, from: string, root: string): string | null {
  if (!safeRelative(name)) return null;
  const module = join(from, 'node_modules', ...name.split('/'));
  if (exists(module, 'package.json')) return module;
  // `from` must be `root` or lie below it, or the climb would miss its end. From
  // `root/node_modules/a`, the search for `b` tries that folder, then `root/node_modules`, then
  // `root`, and stops there.
  return relative(root, from) === '' ? null : findModule(name, dirname(from), root);
}

/** Reports what may be another version by the time it is installed. */
export function checkPythonLock(root: string, at: string, report: Report): void {
  if (exists(root, 'requirements.txt')) {
    const lines = readFileSync(join(root, 'requirements.txt'), 'utf8').split('\n');
    for (const line of lines.map(line => line.trim())) {
      // Blank lines, comments and options such as `-r` are passed over. `flask==3.0.0` passes,
      // while `flask>=3` is reported.
      if (line && !/^[#-]/.test(line) && !line.includes('==')) report(at, 'pythonPin', { line });
    }
  } else if (exists(root, 'pyproject.toml')) {
    const locks = ['uv.lock', 'poetry.lock', 'pdm.lock'];
    if (!locks.some(lock => exists(root, lock))) report(at, 'pythonLock');
  }
}

const exists = (folder: string, file: string): boolean => Boolean(statOf(join(folder, file)));
