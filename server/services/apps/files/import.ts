/*
 * Checks which parts of an agent's workspace may enter an app, then copies them file by file into
 * places handed out by the `FileChange`. All mappings are checked and all sources measured before
 * the first copy, so these refusals come before anything is placed. `checkSize` measures the app's
 * own top folders instead, where merged files add to those already there.
 */
import { existsSync, realpathSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import { inside, safeRelative } from '../declaration/index.ts';
import { slowDisk } from '../disk/index.ts';
import type { FileChange } from './change.ts';
import { refuseFiles } from './refusals.ts';

const MAX_FILES = 20_000;
const MAX_BYTES = 1024 ** 3;

export interface ImportOptions {
  /** The folder of the agent, out of which nothing is taken. */
  workspaceRoot?: string;
  /** `replace` empties each destination first; by default files that the source lacks stay. */
  mode?: unknown;
}

export interface ImportedFiles {
  mode: 'merge' | 'replace';
  files: number;
  bytes: number;
  destinations: string[];
}

/** Prepares copies of whole files and folders of an agent, whatever is in them, for an app. */
export async function importPaths(
  change: FileChange,
  app: string,
  mappings: unknown,
  { workspaceRoot, mode = 'merge' }: ImportOptions,
): Promise<ImportedFiles> {
  if (!Array.isArray(mappings) || mappings.length === 0) throw refuseFiles('noMappings');
  if (!workspaceRoot) throw refuseFiles('noWorkspace');
  // Links are resolved here because `readMapping` compares real paths with this boundary.
  const boundary = realpathSync(workspaceRoot);
  if (mode !== 'merge' && mode !== 'replace') throw refuseFiles('importMode');
  const wishes = mappings.map(mapping => readMapping(mapping, boundary));
  const destinations = wishes.map(({ destination }) => destination);
  // Equal destinations are refused too. `runtime/a` and `runtime/a/b` collide; `runtime/a` and
  // `runtime/ab` don't, thanks to the slash.
  const isNested = destinations.some((path, index) =>
    destinations.some((other, at) => at !== index && (path === other || path.startsWith(`${other}/`))),
  );
  if (isNested) throw refuseFiles('nested');

  const total = { files: 0, bytes: 0 };
  for (const { source } of wishes) {
    const { files, bytes } = await measure(source);
    total.files += files;
    total.bytes += bytes;
  }
  // Sources that pass `measure` singly can still be too much together: two of 15,000 files make
  // 30,000.
  if (total.files > MAX_FILES || total.bytes > MAX_BYTES) throw refuseFiles('tooMuch');
  for (const { source, destination } of wishes) {
    const target = mode === 'merge' ? join(app, destination) : null;
    // Where both have a folder, each side keeps what the other lacks.
    for (const path of await slowDisk.planCopies(source, target)) {
      await slowDisk.copy(join(source, path), await change.placeFor(join(destination, path)));
    }
  }
  return { mode, ...total, destinations };
}

/** Refuses an app that has become too large. */
export async function checkSize(app: string, destinations: string[]): Promise<void> {
  // `runtime/a` and `runtime/b` share one root, which is measured once, with its limits to itself.
  const roots = new Set(destinations.map(path => path.split('/')[0]!));
  for (const root of roots) await measure(join(app, root));
}

async function measure(folder: string): Promise<{ files: number; bytes: number }> {
  const { link, special, files, bytes } = await slowDisk.measure(folder, MAX_FILES, MAX_BYTES);
  if (link) throw refuseFiles('link', link);
  if (special) throw refuseFiles('special', special);
  if (files > MAX_FILES || bytes > MAX_BYTES) throw refuseFiles('treeTooLarge');
  return { files, bytes };
}

function readMapping(mapping: unknown, boundary: string): { source: string; destination: string } {
  // A mapping that is no record gives undefined members and ends in a refusal, not in a TypeError.
  const { source, destination } = isRecord(mapping) ? mapping : {};
  const name = String(source ?? '');
  const path = resolve(boundary, name);
  if (!inside(path, boundary) || !existsSync(path)) throw refuseFiles('sourceOutside', name);
  // A link inside the workspace may point out of it, so the real path counts as well.
  // `realpathSync` throws for a missing path, hence `existsSync` comes first.
  if (!inside(realpathSync(path), boundary)) throw refuseFiles('realSourceOutside', name);
  // The slash is required: `runtime/lib` can pass, a bare `runtime` can't.
  if (!safeRelative(destination) || !/^(?:runtime|ui-vendor)\//.test(destination)) {
    throw refuseFiles('destination', String(destination ?? ''));
  }
  return { source: path, destination };
}
