/*
 * Does what must come before programs are launched: it checks the declaration against this
 * machine, finds the paths of resources, picks free ports and makes data folders. A bad
 * declaration or a repeated port name is thrown and ends the start, while a resource that can't be
 * found only yields an empty path. The functions keep no state between them; callers store the
 * results.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { join, resolve } from 'node:path';
import { currentLocale } from '../../../i18n/index.ts';
import { findExecutable } from '../../../shared/programs/findExecutable.ts';
import type { AppPackage, AppRuntime, RuntimeAvailability } from '../../../shared/records/appRuntime.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { type AppSettings, currentPlatform, externalBinding, externalProblem } from '../declaration/index.ts';
import { disk } from '../disk/index.ts';
import { failure, ProgramFailure } from './failure.ts';
import type { NamedPort } from './launch/index.ts';

/** Refuses to start what isn't declared well, or can't run here. */
export async function checkForLaunch(
  { id, appMeta }: Job,
  runtime: AppRuntime,
): Promise<RuntimeAvailability> {
  const found = await disk.checkPrograms(runtime, workspaceDir(id), { job: { appMeta } }, currentLocale());
  for (const [code, faults] of [
    ['INVALID_RUNTIME', found.declared],
    ['INVALID_RUNTIME_FILES', found.files],
  ] as const) {
    // The first fault becomes the message, and the whole list goes along as details. Faults of the
    // declaration are reported before those of the files.
    if (faults.length > 0) throw new ProgramFailure(code, faults[0]!, { details: faults });
  }
  const here = found.availability[currentPlatform()];
  const issues = here?.issues ?? [];
  // One issue is enough to refuse, whatever the status says. A status of unavailable without an
  // issue gets the general failure below.
  if (issues.length === 0 && here?.status !== 'unavailable') return found.availability;
  const [first] = issues;
  const facts = { retryable: false, details: issues };
  throw first
    ? new ProgramFailure(first.code, first.message, facts)
    : failure('RUNTIME_UNAVAILABLE', 'unavailable', {}, facts);
}

/** Where the files are that all programs of the app use; an empty path for one that isn't there. */
export function findResources(job: Job, { processes, external }: AppRuntime): Map<string, string> {
  const here = currentPlatform();
  const resources = new Map<string, string>();
  for (const { id, kind, packages } of processes) {
    const declared = packages?.[here];
    // A resource without a package for this platform gets no entry at all, so readers of the map
    // must reckon with a missing id as well as an empty path.
    if (kind === 'resource' && declared) resources.set(id, findResource(job, declared, external));
  }
  return resources;
}

function findResource(
  job: AppSettings & Pick<Job, 'id'>,
  declared: AppPackage,
  external: AppRuntime['external'],
): string {
  const { root = 'runtime', executable, interpreter, entry } = declared;
  if (declared.system === true) return findExecutable(executable ?? '') ?? '';
  const project = external?.find(({ id }) => id === declared.external);
  // This comes before the binding is read, so a project with a problem never gives away its path.
  if (declared.external && externalProblem(job, project)) return '';
  const folder = declared.external ? externalBinding(job, project) : resolve(workspaceDir(job.id), root);
  // The first name that is declared wins: with interpreter `bin/run` and entry `main.js`, the path
  // ends in `bin/run`.
  const name = executable ?? interpreter ?? entry;
  return folder && name && existsSync(folder) ? join(folder, name) : '';
}

/** A port of its own for each name. They are free now: whoever starts is to take his at once. */
export async function reservePorts({ processes }: AppRuntime): Promise<Map<string, NamedPort>> {
  const names = processes.flatMap(({ kind, port }) =>
    port && (kind === 'service' || kind === 'worker') ? [port] : [],
  );
  // Finds a name that occurred earlier: in web, api, web the last has index 2 but is first found
  // at 0. Without this, the map would keep one port for both programs.
  const repeated = names.find((name, index) => names.indexOf(name) < index);
  if (repeated) throw failure('DUPLICATE_PORT', 'repeatedPort', { name: repeated });
  // Port 0 lets the system choose. All servers stay open until each has its port, so no two names
  // can get the same one.
  const servers = names.map(() => createServer().listen(0, '127.0.0.1'));
  try {
    await Promise.all(servers.map(server => once(server, 'listening')));
    const ports = servers.map(server => (server.address() as AddressInfo).port);
    return new Map(names.map((name, index) => [name, portAt(ports[index]!)]));
  } finally {
    // Runs after a failure too. A server that never listened reports that to the same callback, so
    // the promise settles instead of throwing.
    await Promise.all(servers.map(server => new Promise(closed => server.close(closed))));
  }
}

const portAt = (port: number): NamedPort => ({ port, baseUrl: `http://127.0.0.1:${port}` });

/** The folder that all programs share, and that of one of them. */
export function makeDataFolder(folder: string, componentId?: string): string {
  const path = componentId ? join(folder, 'components', componentId) : folder;
  // The mode counts only when the folder is created; one that exists keeps its own. The real path
  // can be read only after this.
  mkdirSync(path, { recursive: true, mode: componentId ? 0o700 : undefined });
  return realpathSync(path);
}
