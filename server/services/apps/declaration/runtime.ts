/*
 * Checks the whole declaration of an app's programs by its form alone. It gives up early only when
 * there is no object or no filled list of processes. Otherwise the outside resources come first,
 * then each process with its readiness and packages, and last the primary one, which is looked up
 * among all processes. Everything found goes to `report`, under the path of the field concerned.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { KINDS, PROFILES, RUNTIME_ID } from '../../../shared/rules/appForms.ts';
import type { Report } from '../faults.ts';
import { validateExternal } from './external.ts';
import { validatePackages } from './packages.ts';
import { validateReadiness } from './readiness.ts';

const RESTARTS = ['never', 'bounded'];
const CAPABILITIES = ['addons', 'child-process', 'network'];

/** Checks how an app declares its programs, and reports every fault that it finds. */
export function validateRuntime(runtime: unknown, report: Report): void {
  if (!isRecord(runtime)) {
    report('manifest.runtime', 'object');
    return;
  }
  const { processes, external, primary } = runtime;
  if (!Array.isArray(processes) || processes.length === 0) {
    report('manifest.runtime.processes', 'filledList');
    return;
  }
  validateExternal(external, report);
  // Gathers the ids that a package may name as `external`. Entries of another form are dropped
  // here because `validateExternal` has already told them.
  const projects = (Array.isArray(external) ? external : [])
    .filter(resource => isRecord(resource) && resource.kind === 'project')
    .map(project => project.id);
  const ids = new Set<unknown>();
  for (const [index, process] of processes.entries()) {
    const at = `manifest.runtime.processes[${index}]`;
    if (!isRecord(process)) {
      report(at, 'object');
      continue;
    }
    if (!isRuntimeId(process.id)) report(`${at}.id`, 'id');
    // Processes without an id don't count as repeats of each other; each is told only that its id
    // is wrong.
    if (process.id !== undefined && ids.has(process.id)) report(`${at}.id`, 'repeatedId', { id: process.id });
    ids.add(process.id);
    validateProcess(process, at, report);
    validatePackages(process, projects, at, report);
  }
  // With no `primary` declared, this could match a process that has no id either, which is why the
  // next line also asks for `primary` itself.
  const serving = processes.find(process => isRecord(process) && process.id === primary);
  if (!serving || !primary) report('manifest.runtime.primary', 'primaryMissing');
  else if (serving.kind !== 'service') report('manifest.runtime.primary', 'primaryNoService');
}

function validateProcess(process: Record<string, unknown>, at: string, report: Report): void {
  const { kind, required, profile, restart, port, capabilities } = process;
  if (!isOneOf(KINDS, kind)) report(`${at}.kind`, 'oneOf', { choices: KINDS.join(' | ') });
  if (required !== undefined && typeof required !== 'boolean') report(`${at}.required`, 'flag');
  if (!isOneOf(PROFILES, profile)) report(`${at}.profile`, 'oneOf', { choices: PROFILES.join(' | ') });
  if (restart !== undefined && !isOneOf(RESTARTS, restart)) {
    report(`${at}.restart`, 'oneOf', { choices: RESTARTS.join(' | ') });
  }
  // `bounded` is for workers only, while `never` may stand with each kind.
  if (restart === 'bounded' && kind !== 'worker') report(`${at}.restart`, 'boundedNoWorker');
  // A port is declared by a name in the form of an id, not by a number: 3000 is reported. `false`
  // passes like a port left out.
  if (port !== undefined && port !== false && !isRuntimeId(port)) report(`${at}.port`, 'port');
  validateReadiness(process, at, report);
  if (capabilities === undefined) return;
  // Anything but a list becomes an empty one, so that the search for single capabilities below
  // can't fail on it.
  const asked = Array.isArray(capabilities) ? capabilities : [];
  if (!Array.isArray(capabilities) || !asked.every(capability => CAPABILITIES.includes(capability))) {
    report(`${at}.capabilities`, 'capabilities');
  }
  // A Python program may ask for `network`, but `addons` or `child-process` is reported for every
  // profile other than `node`.
  if (profile !== 'node' && (asked.includes('addons') || asked.includes('child-process'))) {
    report(`${at}.capabilities`, 'capabilitiesOfNode');
  }
}

const isRuntimeId = (value: unknown): boolean => typeof value === 'string' && RUNTIME_ID.test(value);
const isOneOf = (choices: readonly string[], value: unknown): boolean => choices.includes(value as string);
