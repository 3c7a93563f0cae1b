import { basename, dirname, join } from 'node:path';

const { readdirSync } = process.getBuiltinModule('node:fs');
const NAMING_ONE = [
  'existsSync',
  'statSync',
  'lstatSync',
  'readFileSync',
  'realpathSync',
  'renameSync',
  'unlinkSync',
  'stat',
  'rm',
  'rename',
];

/**
 * `node:fs` or its promises, in a `vi.mock`, as on the disks of most Macs and Windows computers: a file is found whatever
 * the case of its name, and keeps the name that it was given.
 */
export function caseless<Functions extends object>(fs: Functions): Functions {
  const functions = Object.entries(fs).filter(([name]) => NAMING_ONE.includes(name));
  const wrapped = functions.map(([name, run]) => {
    const runCaseless = (path: string, ...rest: unknown[]) => run(entryAt(path), ...rest);
    return [name, Object.assign(runCaseless, { native: runCaseless })];
  });
  return { ...fs, ...Object.fromEntries(wrapped) };
}

function entryAt(path: string): string {
  if (typeof path !== 'string') return path;
  const name = namesIn(dirname(path)).find(name => name.toLowerCase() === basename(path).toLowerCase());
  return name ? join(dirname(path), name) : path;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
