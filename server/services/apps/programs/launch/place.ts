/*
 * Settles where a declared program lies on this machine, and turns the relative paths of its
 * declaration into real ones. `findPlace` comes first: it answers with either a root folder or a
 * command, and the other two work on that answer. Whatever can't be settled is thrown through the
 * `refusal` that the caller hands in.
 */
import { existsSync, realpathSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { findExecutable } from '../../../../shared/programs/findExecutable.ts';
import type { AppPackage, AppRuntime } from '../../../../shared/records/appRuntime.ts';
import {
  type AppSettings,
  externalBinding,
  externalGranted,
  inside,
  safeRelative,
} from '../../declaration/index.ts';
import type { RefusalOf } from './index.ts';

/** Where a program lies on this machine. */
export interface ProgramPlace {
  /** Its files; a command of the machine has none. */
  root?: string;
  /** Where a command of the machine was found. */
  command?: string;
}

export function findPlace(
  declared: AppPackage,
  { job, runtime, folder }: { job: AppSettings; runtime: AppRuntime; folder: string },
  refusal: RefusalOf,
): ProgramPlace {
  const { executable = '', root = 'runtime' } = declared;
  // An outside project goes before a system command, and that before the app's own folder.
  if (declared.external) {
    const isMeant = ({ id, kind }: { id: string; kind: string }) =>
      id === declared.external && kind === 'project';
    const project = runtime.external?.find(isMeant);
    if (!externalGranted(job, project)) throw refusal('EXTERNAL_PROJECT_GRANT_REQUIRED', 'projectNotGranted');
    const bound = externalBinding(job, project);
    if (!bound || !existsSync(bound)) throw refusal('EXTERNAL_PROJECT_UNAVAILABLE', 'projectUnavailable');
    // Links are resolved here because `findFile` compares real paths with this root; a root that
    // is itself a link would make its own files seem to lie outside.
    return { root: realpathSync(bound) };
  }
  if (declared.system === true) {
    const command = findExecutable(executable);
    if (command) return { command };
    throw refusal('SYSTEM_COMMAND_MISSING', 'commandMissing', { path: executable }, { retryable: false });
  }
  const place = resolve(folder, root);
  if (!existsSync(place)) throw refusal('PACKAGE_FILE_MISSING', 'packageMissing', { path: root });
  return { root: realpathSync(place) };
}

/** A file of the program; links don't lead out of its folder. */
export function findFile({ root }: ProgramPlace, path: string | undefined, refusal: RefusalOf): string {
  const file = root && path && resolve(root, path);
  // The path is checked as written and again with its links resolved. With root /a/p, `../q`
  // becomes /a/q and fails before the disk is asked; a link in /a/p that leads to /a/q fails at
  // the last check.
  const isThere = file && inside(file, root) && existsSync(file) && inside(realpathSync(file), root);
  if (!isThere) throw refusal('PACKAGE_FILE_MISSING', 'fileMissing', { path });
  return file;
}

/** In which folder the program runs. */
export function workingFolder(
  place: ProgramPlace,
  cwd: string | undefined,
  usual: string | undefined,
  refusal: RefusalOf,
): string {
  if (cwd === undefined) return usual ?? place.root ?? dirname(place.command!);
  if (!safeRelative(cwd)) throw refusal('INVALID_CWD', 'unsafeFolder');
  // A command of the machine has no root, so naming a `cwd` for it ends in a refusal here.
  const folder = findFile(place, cwd, refusal);
  if (!statSync(folder).isDirectory()) throw refusal('INVALID_CWD', 'noFolder', { path: cwd });
  return folder;
}
