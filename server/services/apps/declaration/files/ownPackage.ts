/*
 * Compares what a package declares with the files that the app really brings. The root is settled
 * first, since all other paths are joined to it; then come the start files, the dependencies for
 * the profile, and the listed artifacts. Findings take two ways: `add` notes what is missing or
 * can't be run on a platform, and `report` tells a fault in the package itself.
 */
import { join, resolve } from 'node:path';
import { t } from '../../../../i18n/index.ts';
import { canRun } from '../../../../shared/programs/findExecutable.ts';
import type { AppPackage, RuntimeIssueCode } from '../../../../shared/records/appRuntime.ts';
import { digestOf, statOf } from '../../disk/fileFacts.ts';
import type { Report } from '../../faults.ts';
import { inside, safeRelative, safeRoot } from '../paths.ts';
import { checkNodeDependencies, checkPythonLock } from './dependencies.ts';

export interface PackagePlace {
  /** It holds `runtime/`. */
  folder: string;
  platform: string;
  profile: string;
  /** Names the package in what is reported. */
  at: string;
  /** Notes what keeps the app from running on that platform. */
  add: (code: RuntimeIssueCode, message: string) => void;
  report: Report;
}

/** Checks a program that lies among the app's own files. */
export function checkOwnPackage(declared: AppPackage, place: PackagePlace): void {
  const { folder, profile, at, report } = place;
  const { root: name = 'runtime', executable } = declared;
  const root = resolve(folder, String(name));
  // The declared name is checked as written and again once resolved; `runtime/web` passes both.
  // Nothing below is read from disk before this holds.
  if (!safeRoot(name) || !inside(root, join(folder, 'runtime'))) {
    report(at, 'rootOutside');
    return;
  }
  checkPaths(declared, root, place);
  // A missing root gets no report of its own: the declared start files then show up as missing.
  if (statOf(root)) {
    if (profile === 'node') checkNodeDependencies(root, at, report);
    if (profile === 'python') checkPythonLock(root, at, report);
  }
  const artifacts = Array.isArray(declared.artifacts) ? declared.artifacts : [];
  // A Rust executable must also be listed as an artifact, so that its digest is compared below.
  if (profile === 'rust' && executable && !artifacts.some(file => file?.path === executable)) {
    report(at, 'rustArtifact');
  }
  for (const artifact of artifacts) checkArtifact(artifact ?? {}, root, place);
}

function checkPaths(declared: AppPackage, root: string, { platform, at, add }: PackagePlace): void {
  const { entry, interpreter, executable, cwd } = declared;
  // Only this one needs the right to run: the executable if there is one, else the interpreter. An
  // `entry` is merely a file that must exist.
  const program = executable ?? interpreter;
  // Windows has no such right to look at, so it is left out both when the package is meant for
  // Windows and when the check runs there.
  const obeysRights = platform !== 'win-x64' && process.platform !== 'win32';
  for (const path of [entry, interpreter, executable]) {
    if (path === undefined) continue;
    if (!safeRelative(path) || !statOf(join(root, path))?.isFile()) {
      add('PACKAGE_FILE_MISSING', `${at}: ${t('appFaults.fileMissing', { path })}`);
    } else if (obeysRights && path === program && !canRun(join(root, path))) {
      add('PACKAGE_NOT_EXECUTABLE', `${at}: ${t('appFaults.notExecutable', { path })}`);
    }
  }
  if (cwd !== undefined && !(safeRelative(cwd) && statOf(join(root, cwd))?.isDirectory())) {
    add('PACKAGE_CWD_MISSING', `${at}: ${t('appFaults.folderMissing', { path: cwd })}`);
  }
}

function checkArtifact(
  { path, sha256, mode }: Partial<{ path: string; sha256: string; mode: string }>,
  root: string,
  { at, add, report }: PackagePlace,
): void {
  // The rules of the declaration name a path that leads elsewhere.
  if (!safeRelative(path)) return;
  const file = join(root, path);
  const stats = statOf(file);
  if (!stats?.isFile()) {
    add('PACKAGE_ARTIFACT_MISSING', `${at}: ${t('appFaults.artifactMissing', { path })}`);
    return;
  }
  // A digest that isn't declared differs as well, and is reported.
  if (digestOf(file, stats) !== sha256) report(`${at}.artifacts`, 'artifactDigest', { path });
  // The third digit from the end is the owner's, and it is odd when it includes the right to run:
  // `0755` has 7 and passes, `644` has 6 and doesn't.
  const canOwnerRun = /[1357]..$/.test(String(mode));
  if (mode && process.platform !== 'win32' && !canOwnerRun)
    report(`${at}.artifacts`, 'artifactMode', { path });
}
