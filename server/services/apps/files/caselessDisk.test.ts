/*
 * Checks that a rename which changes only upper and lower case works on a disk that ignores case,
 * both when it is kept and when it is undone.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { initDb, runTransaction } from '../../../models/db.ts';
import { APP_DATA_ROOT } from '../../../storage/appWorkspace.ts';
import { FileChange } from './change.ts';

// `FileChange` asks `node:fs` whether a file exists and changes files through `node:fs/promises`,
// so both are replaced; otherwise they could disagree on whether two spellings name one file.
vi.mock('node:fs', async load => {
  const { caseless } = await import('../../../../testing/caselessDisk.ts');
  return caseless(await load<object>());
});
vi.mock('node:fs/promises', async load => {
  const { caseless } = await import('../../../../testing/caselessDisk.ts');
  return caseless(await load<object>());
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
  // Both spellings count as replaced here, but once `Main.js` has moved to the staging folder,
  // `main.js` is gone too and is skipped.
  await change.install();
  if (isKept) runTransaction(() => change.keep());
  expect(await change.close()).toBeNull();
  const names = readdirSync(programs);
  expect(Object.fromEntries(names.map(name => [name, readFileSync(join(programs, name), 'utf8')]))).toEqual(
    expected,
  );
});
