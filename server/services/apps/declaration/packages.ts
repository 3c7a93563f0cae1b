/*
 * Judges the form of the packages that a program declares, one for each platform, without touching
 * the disk. Each package goes through four checks: where its files are, how it is started, which
 * program it names for its profile, and which artifacts it lists. They don't depend on each
 * other's result, so a package with several faults gets them all reported in one run.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled, isText } from '../../../shared/isText.ts';
import { RUNTIME_PLATFORMS } from '../../../shared/rules/appForms.ts';
import type { Report } from '../faults.ts';
import { safeRelative, safeRoot } from './paths.ts';

type Fields = Record<string, unknown>;

/** Checks what a program declares for each platform; `projects` are the ids of the folders that it may run from. */
export function validatePackages(process: Fields, projects: unknown[], at: string, report: Report): void {
  const { packages, profile } = process;
  if (!isRecord(packages) || Object.keys(packages).length === 0) {
    report(`${at}.packages`, 'noPackage');
    return;
  }
  for (const [platform, declared] of Object.entries(packages)) {
    const place = `${at}.packages.${platform}`;
    // An unknown platform is told, and its package is still checked like the others.
    if (!RUNTIME_PLATFORMS.some(key => key === platform)) report(place, 'platform');
    if (!isRecord(declared)) {
      report(place, 'object');
      continue;
    }
    checkPlace(declared, profile, projects, place, report);
    checkStart(declared, place, report);
    checkProgram(declared, profile, place, report);
    checkArtifacts(declared.artifacts, place, report);
  }
}

/** Where its files are. */
function checkPlace(
  declared: Fields,
  profile: unknown,
  projects: unknown[],
  at: string,
  report: Report,
): void {
  const { external, system, root = 'runtime', cwd } = declared;
  // `projects` has only ids of resources of the kind `project`, so naming an API here is a fault
  // too.
  if (external && !projects.includes(external)) report(`${at}.external`, 'unknownProject');
  if (external && system === true) report(at, 'externalAndSystem');
  if (system !== undefined && typeof system !== 'boolean') report(`${at}.system`, 'flag');
  if (system === true && profile !== 'generic') report(`${at}.system`, 'systemOfGeneric');
  // The root matters only for files that the app brings itself. Left out, it is `runtime`, which
  // passes.
  if (!external && system !== true && !safeRoot(root)) report(`${at}.root`, 'root');
  if (cwd !== undefined && !safeRelative(cwd)) report(`${at}.cwd`, 'cwd');
  if (cwd !== undefined && system === true) report(`${at}.cwd`, 'cwdOfSystem');
}

/** With what it is started. */
function checkStart({ args = null, env }: Fields, at: string, report: Report): void {
  // `args` may be left out or be null; both mean that there are none.
  if (args !== null && !(Array.isArray(args) && args.every(isText))) report(`${at}.args`, 'texts');
  if (env === undefined) return;
  if (!isRecord(env) || !Object.values(env).every(isText)) {
    report(`${at}.env`, 'textMembers');
    return;
  }
  // These names are set for the program from outside, so an app may not declare them. Each one is
  // reported under its own name.
  for (const name of Object.keys(env).filter(isOwnVariable)) report(`${at}.env.${name}`, 'ownVariable');
}

/** What the workbench itself tells the programs that it starts. */
export const isOwnVariable = (name: string): boolean =>
  name === 'PORT' || name === 'ELECTRON_RUN_AS_NODE' || name.startsWith('VNXAPP_');

function checkProgram(declared: Fields, profile: unknown, at: string, report: Report): void {
  const { entry, interpreter, runtimeVersion, executable, system } = declared;
  if (profile === 'node') {
    // One matching ending is enough, and the same call makes sure that the path stays below the
    // root: `server.mjs` passes, `../server.mjs` doesn't.
    if (!['.js', '.cjs', '.mjs'].some(ending => safeRelative(entry, ending)))
      report(`${at}.entry`, 'nodeEntry');
  } else if (profile === 'python') {
    if (!safeRelative(entry, '.py')) report(`${at}.entry`, 'pythonEntry');
    if (!safeRelative(interpreter)) report(`${at}.interpreter`, 'interpreter');
    if (!isFilled(runtimeVersion)) report(`${at}.runtimeVersion`, 'runtimeVersion');
  } else {
    // A system command may be a bare name or an absolute path, so only empty text and control
    // characters are refused. `/usr/bin/git` passes with `system: true`, but without it the path
    // must be relative.
    const isCommand = isText(executable) && executable !== '' && !/[\u0000-\u001f]/.test(executable);
    if (system === true ? !isCommand : !safeRelative(executable)) report(`${at}.executable`, 'executable');
  }
}

function checkArtifacts(artifacts: unknown, at: string, report: Report): void {
  if (artifacts === undefined) return;
  if (!Array.isArray(artifacts)) {
    report(`${at}.artifacts`, 'list');
    return;
  }
  for (const [index, artifact] of artifacts.entries()) {
    if (!isArtifact(artifact)) report(`${at}.artifacts[${index}]`, 'artifact');
  }
}

/**
 * The digest must be 64 hex digits in lower case. The mode is octal text, so `755` and `0755`
 * pass, while the number 755 and `0o755` don't.
 */
const isArtifact = (file: unknown): boolean =>
  isRecord(file) &&
  safeRelative(file.path) &&
  isText(file.sha256) &&
  /^[0-9a-f]{64}$/.test(file.sha256) &&
  (file.mode === undefined || (isText(file.mode) && /^0?[0-7]{3,4}$/.test(file.mode)));
