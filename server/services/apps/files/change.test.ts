/*
 * Runs changes to app files against real folders and a real database, and stops them at different
 * points. A test fills an app with `makeApp`, prepares and installs a `FileChange`, then ends it
 * with `close` or with `settleFileChanges`, which stands for the next start of the backend. What
 * `contentOf` finds afterwards must be one whole state, old or new. The tests share one database,
 * and settling goes through the pending changes of every app in it.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { unixTest } from '../../../../testing/unixTest.ts';
import { listFileChanges, storeFileChange } from '../../../models/appFileChanges.ts';
import { initDb, runTransaction } from '../../../models/db.ts';
import { APP_DATA_ROOT } from '../../../storage/appWorkspace.ts';
import { FileChange, settleFileChanges, startChange } from './change.ts';

beforeAll(() => initDb());

/**
 * Gives each app a folder of its own, so that settling a change left open by one test can't touch
 * the files of another. With no files given, the folder isn't even made.
 */
let count = 0;
function makeApp(files: Record<string, string>): string {
  const folder = join(APP_DATA_ROOT, `app-${++count}`);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

/** All files and folders, with the texts of the files. */
const contentOf = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true }).map(entry => {
      // Staging folders would be listed too, so an exact comparison also proves that they are
      // gone.
      const path = join(entry.parentPath, entry.name);
      return [
        path.slice(folder.length + 1).replaceAll(sep, '/'),
        entry.isFile() ? readFileSync(path, 'utf8') : null,
      ];
    }),
  );

/**
 * Null stands for a folder. `ui` is missing here, so undoing must remove that folder and not just
 * `ui/app.json` in it.
 */
const OLD = { runtime: null, 'runtime/a.sh': 'old', 'runtime/b.js': 'old' };
const NEW = { runtime: null, 'runtime/a.sh': 'new', ui: null, 'ui/app.json': 'new' };

async function prepare(folder: string): Promise<FileChange> {
  const change = new FileChange(folder);
  await change.write('runtime/a.sh', 'new');
  await change.write('ui/app.json', 'new');
  change.remove('runtime/b.js');
  return change;
}

// Each case takes the change one step further before the backend "ends". Only a committed `keep`
// leads to the new files.
test.each<[string, object, (change: FileChange) => unknown]>([
  ['the files were prepared', OLD, () => {}],
  ['they were in place', OLD, change => change.install()],
  [
    'what belongs to them was stored',
    NEW,
    async change => {
      await change.install();
      runTransaction(() => change.keep());
    },
  ],
  [
    'storing it failed',
    OLD,
    async change => {
      // The error rolls back the record that `keep` has just stored, so the change still counts as
      // not kept and `close` restores the old files.
      await change.install();
      const store = () => {
        change.keep();
        throw new Error('The disk is full');
      };
      expect(() => runTransaction(store)).toThrow('full');
      // The backend lives, and puts it in order by itself.
      await change.close();
    },
  ],
])('a backend that ends after %s leaves one of both states', async (_name, expected, proceed) => {
  const folder = makeApp({ 'runtime/a.sh': 'old', 'runtime/b.js': 'old' });
  // Rights must survive both ways: the old file is moved back with its own, and a new one gets
  // those of the file it replaces.
  chmodSync(join(folder, 'runtime/a.sh'), 0o755);
  await proceed(await prepare(folder));
  await settleFileChanges();
  expect(contentOf(folder)).toEqual(expected);
  if (sep === '/') expect(statSync(join(folder, 'runtime/a.sh')).mode & 0o777).toBe(0o755);
});

// As the folder doesn't exist, the change notes the empty path as added, which means the whole
// app. That also covers `ui-vendor`, which `takeOver` copies straight into place without staging.
test('nothing is left of an app that did not come to be', async () => {
  const folder = join(APP_DATA_ROOT, 'new');
  const original = makeApp({ 'ui-vendor/index.html': 'page' });
  const change = new FileChange(folder);
  await change.takeOver('ui-vendor', original);
  await change.write('ui/app.json', '{}');
  await change.install();
  expect(contentOf(folder)).toMatchObject({ 'ui-vendor/index.html': 'page', 'ui/app.json': '{}' });
  await change.close();
  expect(existsSync(folder)).toBe(false);
});

unixTest('a script that was written in the editor can be started', async () => {
  const folder = makeApp({});
  const change = new FileChange(folder);
  await change.write('runtime/run.sh', '#!/bin/sh\n');
  await change.write('runtime/notes.txt', 'Run it');
  await change.install();
  // `0o100` is the owner's right to execute; only the text that starts with `#!` gets it.
  const canStart = (name: string) => (statSync(join(folder, 'runtime', name)).mode & 0o100) > 0;
  expect(['run.sh', 'notes.txt'].map(canStart)).toEqual([true, false]);
});

test('a text takes the place of a folder of texts, and of no other', async () => {
  const folder = makeApp({
    'runtime/api/a.js': 'old',
    'runtime/api.js': 'old',
    'runtime/lib/data.bin': 'old',
  });
  const change = new FileChange(folder);
  // `write` lets a text replace a folder only if each file in it was removed before. `runtime/lib`
  // still holds `data.bin`, so it is refused before anything is prepared for it.
  for (const path of ['runtime/api/a.js', 'runtime/api.js']) change.remove(path);
  await change.write('runtime/api', 'new');
  // The reverse case: the old file `runtime/api.js` has to move away before a folder of that name
  // can be made.
  await change.write('runtime/api.js/index.js', 'new');
  await expect(change.write('runtime/lib', 'new')).rejects.toThrow('runtime/lib');
  await change.install();
  const texts = contentOf(folder);
  expect(texts).toMatchObject({ 'runtime/api': 'new', 'runtime/api.js/index.js': 'new' });
  await change.close();
  const before = { 'runtime/api/a.js': 'old', 'runtime/api.js': 'old', 'runtime/lib/data.bin': 'old' };
  expect(contentOf(folder)).toMatchObject(before);
});

test.each([
  ['at once', { 'runtime/web': 'a file' }],
  ['at a later start', { 'runtime/web': null, 'runtime/web/server.js': 'later' }],
])('a change that could not be made is undone %s, and takes nothing along', async (when, expected) => {
  const folder = makeApp({ 'runtime/web': 'a file' });
  const change = new FileChange(folder);
  await change.write('runtime/web/server.js', 'new');
  // `runtime/web` is a file, so the folder for `server.js` can't be made and the new file stays in
  // staging.
  await expect(change.install()).rejects.toThrow(join('runtime', 'web'));
  if (when === 'at once') expect(await change.close()).toBeNull();
  else {
    // Another `server.js` appears at the path that the change noted as added. Since its own file
    // still waits in staging, settling must leave this one alone.
    rmSync(join(folder, 'runtime/web'));
    mkdirSync(join(folder, 'runtime/web'));
    writeFileSync(join(folder, 'runtime/web/server.js'), 'later');
    await settleFileChanges();
  }
  expect(listFileChanges().filter(({ folder: name }) => name === basename(folder))).toEqual([]);
  expect(contentOf(folder)).toEqual({ runtime: null, ...expected });
});

test('what is left of an earlier change is undone before the next one, and not after it', async () => {
  const folder = makeApp({ 'runtime/a.js': 'half of a change' });
  // Claims `runtime/a.js` as added and not kept, so settling it deletes whatever lies at that
  // path.
  const earlier = { id: 'earlier', added: ['runtime/a.js'], replaced: [], isKept: false };
  storeFileChange({ ...earlier, folder: basename(folder) });
  const change = await startChange(folder);
  await change.write('runtime/a.js', 'new');
  await change.install();
  runTransaction(() => change.keep());
  await change.close();
  // Would delete the new `a.js` if `startChange` had left the earlier record in place.
  await settleFileChanges();
  expect(contentOf(folder)).toMatchObject({ 'runtime/a.js': 'new' });
});
