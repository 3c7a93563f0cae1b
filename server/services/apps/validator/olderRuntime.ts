/*
 * Checks apps that declare a single Node program, in two passes. `checkOlderRuntime` looks at the
 * declaration alone, `checkOlderFiles` at what lies on the disk, where each native file has to
 * match a declared digest. Faults are reported and not thrown, so the second pass can meet values
 * that the first found wrong, and tests again what it relies on.
 */
import { join } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { RUNTIME_PLATFORMS } from '../../../shared/rules/appForms.ts';
import {
  checkRuntimeFolder,
  currentPlatform,
  dependenciesOf,
  safeRelative,
  safeRuntimePath,
} from '../declaration/index.ts';
import { digestOf, statOf } from '../disk/fileFacts.ts';
import type { Report } from '../faults.ts';
import type { ManifestOptions } from './index.ts';
import { isPagePath, recordsOf } from './values.ts';

type Fields = Record<string, unknown>;
type Machine = Pick<ManifestOptions, 'platform' | 'arch' | 'requireCurrentPlatform'>;

const isPlatform = (value: unknown): boolean => RUNTIME_PLATFORMS.some(key => key === value);

/** Checks the declaration of an app from when each had one program at most. */
export function checkOlderRuntime(runtime: unknown, machine: Machine, report: Report): void {
  if (!isRecord(runtime)) {
    report('manifest.runtime', 'object');
    return;
  }
  const { kind, main, healthPath, startupTimeoutMs: timeout, platforms, native } = runtime;
  const keys = Array.isArray(platforms) ? platforms : [];
  const here = currentPlatform(machine.platform, machine.arch);
  if (kind !== 'node') report('manifest.runtime.kind', 'olderKind');
  if (!safeRuntimePath(main) || !main.endsWith('.js')) report('manifest.runtime.main', 'olderMain');
  if (!isPagePath(healthPath)) report('manifest.runtime.healthPath', 'olderHealthPath');
  // Both ends are allowed: 1000 and 120000 pass, 999 doesn't. Text such as '5000' fails too, as it
  // is no integer.
  if (!Number.isInteger(timeout) || Number(timeout) < 1000 || Number(timeout) > 120_000) {
    report('manifest.runtime.startupTimeoutMs', 'olderTimeout');
  }
  // `every` is true for an empty list, hence the test of the length. A duplicate shows in the set:
  // three entries with one repeated leave 2, which is less than 3.
  if (keys.length === 0 || !keys.every(isPlatform) || new Set(keys).size < keys.length) {
    report('manifest.runtime.platforms', 'olderPlatforms', { choices: RUNTIME_PLATFORMS.join(' | ') });
  }
  if (native !== undefined && !Array.isArray(native)) report('manifest.runtime.native', 'list');
  for (const [index, file] of (Array.isArray(native) ? native : []).entries()) {
    const { path, platform, sha256 } = isRecord(file) ? file : {};
    // Capital letters are refused; the digest is later compared as plain text, where case matters.
    const isKnown = isText(sha256) && /^[0-9a-f]{64}$/.test(sha256);
    if (!safeRuntimePath(path) || !isPlatform(platform) || !isKnown) {
      report(`manifest.runtime.native[${index}]`, 'olderNative');
    }
  }
  // `platforms` is tested again because a fault above doesn't end the check, and a value that is
  // no list may have no `includes`.
  if (machine.requireCurrentPlatform && Array.isArray(platforms) && !platforms.includes(here)) {
    report('manifest.runtime.platforms', 'olderNotHere', { platform: here });
  }
}

/** Checks the files of such an app. */
export function checkOlderFiles(
  { main, native }: Fields,
  folder: string,
  machine: Machine,
  report: Report,
): void {
  // Nothing is reported here, as the check of the declaration has already named a bad path.
  if (!safeRuntimePath(main)) return;
  if (!statOf(join(folder, main))?.isFile()) {
    report('manifest.runtime.main', 'olderMainMissing', { path: main });
    return;
  }
  const files = checkRuntimeFolder(join(folder, 'runtime'), report, true);
  checkDependencies(join(folder, 'runtime'), report);
  const here = currentPlatform(machine.platform, machine.arch);
  // Picks native code by the end of its name: `addon.node` and `libfoo.so.6` match,
  // `addon.node.txt` doesn't.
  for (const name of files.filter(name => /\.(?:node|dll|dylib|so(?:\.\d+)?)$/.test(name))) {
    // A path may be declared more than once, and one fitting digest is enough. Names are relative
    // to the app's folder, or they would match no declared path.
    const declared = recordsOf(native).filter(({ path }) => path === name);
    const file = join(folder, name);
    if (declared.length === 0) report(name, 'olderUndeclared');
    else if (!declared.some(({ sha256 }) => sha256 === digestOf(file, statOf(file)!)))
      report(name, 'olderDigest');
    else if (machine.requireCurrentPlatform && !declared.some(({ platform }) => platform === here)) {
      report(name, 'olderOtherPlatform');
    }
  }
}

function checkDependencies(programs: string, report: Report): void {
  if (!statOf(join(programs, 'package.json'))) return;
  const at = 'runtime/package.json';
  // A `package.json` that can't be read becomes a fault of the app, where an exception would end
  // the whole validation and lose the other findings.
  try {
    for (const name of dependenciesOf(programs)) {
      // The name comes from the package, so it is tested before it becomes part of a path.
      const isThere = safeRelative(name) && statOf(join(programs, 'node_modules', name, 'package.json'));
      if (!isThere) report(at, 'dependencyMissing', { name });
    }
  } catch (error) {
    report(at, 'noJson', { reason: messageOf(error) });
  }
}
