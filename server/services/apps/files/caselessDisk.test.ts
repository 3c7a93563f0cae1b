import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { initDb, runTransaction } from '../../../models/db.ts';
import { APP_DATA_ROOT } from '../../../storage/appWorkspace.ts';
import { FileChange } from './change.ts';

/** The path of the entry that has this name on a disk that ignores upper and lower case. */
const { entryAt } = vi.hoisted(() => ({
  entryAt: (path: string): string => {
    const names = existing(dirname(path));
    const name = names.find(name => name.toLowerCase() === basename(path).toLowerCase());
    return name ? join(dirname(path), name) : path;
  },
}));
function existing(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
vi.mock('node:fs', async load => {
  const real = await load<typeof import('node:fs')>();
  return { ...real, existsSync: (path: string) => real.existsSync(entryAt(path)) };
});
vi.mock('node:fs/promises', async load => {
  const real = await load<typeof import('node:fs/promises')>();
  return {
    ...real,
    stat: (path: string) => real.stat(entryAt(path)),
    rm: (path: string, options: object) => real.rm(entryAt(path), options),
    rename: (from: string, to: string) => real.rename(entryAt(from), to),
  };
});

test.each([
  [true, { 'main.js': 'new' }],
  [false, { 'Main.js': 'old' }],
])('a file is renamed by upper and lower case alone, and back: %s', async (isKept, expected) => {
  initDb();
  const folder = join(APP_DATA_ROOT, `renamed-${isKept}`);
  const programs = join(folder, 'runtime');
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, 'Main.js'), 'old');
  const change = new FileChange(folder);
  change.remove('runtime/Main.js');
  await change.write('runtime/main.js', 'new');
  await change.install();
  if (isKept) runTransaction(() => change.keep());
  expect(await change.close()).toBeNull();
  const names = readdirSync(programs);
  expect(Object.fromEntries(names.map(name => [name, readFileSync(join(programs, name), 'utf8')]))).toEqual(
    expected,
  );
});
