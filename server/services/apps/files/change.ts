import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import {
  type AppFileChange,
  endFileChange,
  listFileChanges,
  storeFileChange,
} from '../../../models/appFileChanges.ts';
import { afterCommit } from '../../../shared/afterCommit.ts';
import { rename } from '../../../shared/rename.ts';
import { APP_DATA_ROOT } from '../../../storage/appWorkspace.ts';
import { removePath } from '../../../storage/removePath.ts';
import { slowDisk } from '../disk/index.ts';
import { refuseFiles } from './refusals.ts';

/**
 * New files for an app, which take the place of the old ones all together or not at all, even if the backend is killed
 * in the middle. First prepare them (`write`, `remove`, `placeFor`), then `install` them. Now the app can be examined as
 * it will be: call `keep` in the transaction that stores what belongs to the files, and in the end `close`, whatever has
 * happened. Unless they were kept, that puts the old ones back.
 */
export class FileChange {
  readonly #folder: string;
  readonly #change: AppFileChange;
  readonly #prepared = new Set<string>();
  readonly #removed = new Set<string>();
  #isBegun = false;

  /** `folder` is that of the app; it is made if need be, and gone again if the files aren't kept. */
  constructor(folder: string) {
    this.#folder = folder;
    const id = randomUUID();
    const added = existsSync(folder) ? [] : [''];
    this.#change = { id, folder: basename(folder), added, replaced: [], isKept: false };
  }

  /** For an app that has no files yet. */
  async makeFolder(): Promise<void> {
    this.#begin();
    await mkdir(this.#folder, { recursive: true });
  }

  /** An existing file keeps its rights. A new script can be started: an editor of texts has no other way to say so. */
  async write(path: string, text: string): Promise<void> {
    const before = await stat(join(this.#folder, path)).catch(() => null);
    if (before?.isDirectory()) await this.#removeFolder(path);
    const file = await this.placeFor(path);
    await writeFile(file, text, { flush: true });
    if (before?.isFile()) await chmod(file, before.mode);
    else if (text.startsWith('#!')) await chmod(file, 0o755);
  }

  /** Where to put what will be at this path of the app: a file or a whole folder. */
  async placeFor(path: string): Promise<string> {
    this.#begin();
    const place = join(stagingOf(this.#change), 'new', path);
    await mkdir(dirname(place), { recursive: true });
    this.#prepared.add(path);
    return place;
  }

  remove(path: string): void {
    this.#removed.add(path);
  }

  /** For a file that takes its place. What nobody has removed in it may have come in another way, and stays. */
  async #removeFolder(path: string): Promise<void> {
    const entries = await readdir(join(this.#folder, path), { recursive: true, withFileTypes: true });
    const files = entries
      .filter(entry => !entry.isDirectory())
      .map(entry => relative(this.#folder, join(entry.parentPath, entry.name)).replaceAll(sep, '/'));
    if (!files.every(file => this.#removed.has(file))) throw refuseFiles('runtimePath', path);
    for (const file of files) this.#removed.delete(file);
  }

  /** Takes over a folder of another app, if it has one. Only for an app that is new, and goes whole if it isn't kept. */
  async takeOver(path: string, other: string): Promise<void> {
    const source = join(other, path);
    if (!existsSync(source)) return;
    this.#begin();
    await slowDisk.copy(source, join(this.#folder, path));
  }

  async install(): Promise<void> {
    const paths = [...this.#removed, ...this.#prepared];
    if (paths.length === 0) return;
    this.#begin();
    const change = this.#change;
    change.replaced = paths.filter(path => existsSync(join(this.#folder, path)));
    const missing = paths.filter(path => !change.replaced.includes(path));
    change.added.push(...new Set(missing.map(path => firstMissing(this.#folder, path))));
    storeFileChange(change);
    const staging = stagingOf(change);
    for (const path of change.replaced) {
      const old = join(this.#folder, path);
      // Two paths that differ in upper and lower case alone may name one file, which has moved with the first.
      if (existsSync(old)) await move(old, join(staging, 'old', path));
    }
    for (const path of this.#prepared) await move(join(staging, 'new', path), join(this.#folder, path));
  }

  keep(): void {
    if (!this.#isBegun) return;
    storeFileChange({ ...this.#change, isKept: true });
    afterCommit(() => {
      this.#change.isKept = true;
    });
  }

  /** Answers what went wrong with it. The next start tries it again. */
  async close(): Promise<Error | null> {
    return this.#isBegun ? trySettling(this.#change) : null;
  }

  /** From now on the next start knows that there is something to put in order. */
  #begin(): void {
    if (!this.#isBegun) storeFileChange(this.#change);
    this.#isBegun = true;
  }
}

/** Begins with what is left of an earlier change of the app: undone later, it would take with it what is new by then. */
export async function startChange(folder: string): Promise<FileChange> {
  await endEarlierChanges(folder);
  return new FileChange(folder);
}

export async function endEarlierChanges(folder: string): Promise<void> {
  for (const change of listFileChanges()) {
    if (change.folder !== basename(folder)) continue;
    const failure = await trySettling(change);
    if (failure && !change.isKept) throw failure;
  }
}

/** Ends the changes in whose middle the backend was killed. */
export async function settleFileChanges(): Promise<void> {
  for (const change of listFileChanges()) await trySettling(change);
}

async function trySettling(change: AppFileChange): Promise<Error | null> {
  try {
    await settle(change);
    return null;
  } catch (error) {
    console.warn('[Apps] Files of a change are left over:', error);
    return error as Error;
  }
}

/** Puts the old files back, unless the new ones are to stay; it may have been begun before. */
async function settle(change: AppFileChange): Promise<void> {
  const folder = join(APP_DATA_ROOT, change.folder);
  const staging = stagingOf(change);
  if (!change.isKept) {
    for (const path of change.added) {
      // A new file that still waits was never in its place: what is there now has come in another way.
      const waiting = await stat(join(staging, 'new', path)).catch(() => null);
      if (!waiting?.isFile()) await removePath(join(folder, path));
    }
    for (const path of change.replaced) {
      const old = join(staging, 'old', path);
      if (!existsSync(old)) continue;
      await removePath(join(folder, path));
      await move(old, join(folder, path));
    }
  }
  await removePath(staging);
  endFileChange(change.id);
}

/** In the app's folder, so that each file is in place with one rename. */
const stagingOf = ({ id, folder }: AppFileChange): string => join(APP_DATA_ROOT, folder, `.runtime-${id}`);

/** The topmost part of a path that isn't there yet. */
function firstMissing(folder: string, path: string): string {
  const parent = dirname(path);
  return parent === '.' || existsSync(join(folder, parent)) ? path : firstMissing(folder, parent);
}

async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  await rename(from, to);
}
