/*
 * Turns two stored forms of a runtime into one, so that callers need to know only the list of
 * processes. A declaration with such a list has each process completed by itself; one without it
 * is read as a single Node service named main. Results are built from clones or new objects, which
 * keeps the stored declaration untouched. The primary process is found by completing the
 * declaration first, so the defaults decide there too.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type {
  AppPackage,
  AppProcess,
  AppRuntime,
  Artifact,
  ExternalResource,
  Readiness,
} from '../../../shared/records/appRuntime.ts';
import { currentPlatform } from '../declaration/platform.ts';

const PATIENCE_MS = 30_000;

type Fields = Record<string, unknown>;

/**
 * The programs of an app with all defaults filled in; null when it has none. What has a wrong shape stays as it is, for
 * the validator to name.
 */
export function normalizeRuntime(runtime: unknown, platform = currentPlatform()): AppRuntime | null {
  if (runtime === undefined || runtime === null) return null;
  // A value that is no record, such as a string, is read like {} and so becomes the single
  // service.
  const declared = isRecord(runtime) ? runtime : {};
  if (!Array.isArray(declared.processes)) return readSingleService(declared, platform);
  // Null becomes an empty record and gets the defaults; a string or number passes through
  // unchanged.
  const processes = declared.processes.map(process => completeProcess(process ?? {}));
  const firstService = processes.find(process => process.kind === 'service');
  // An empty primary counts as none. With a one-shot job followed by a service web the result is
  // web; without a service it is null.
  return {
    primary: (declared.primary || firstService?.id || null) as string | null,
    processes,
    ...(Array.isArray(declared.external) && {
      external: structuredClone(declared.external) as ExternalResource[],
    }),
  };
}

/** The program that answers for the app. */
export function primaryProcess(runtime: unknown): AppProcess | null {
  const declared = normalizeRuntime(runtime);
  // Null also when primary names an id that no process has.
  return (declared?.primary && declared.processes.find(({ id }) => id === declared.primary)) || null;
}

function completeProcess(declared: unknown): AppProcess {
  if (!isRecord(declared)) return declared as AppProcess;
  const process: Fields = structuredClone(declared);
  const isService = process.kind === 'service';
  // Defaults come after the spread, so they replace what was declared. The port uses ??, which
  // lets false stand, and processes other than services get no default port.
  return {
    ...process,
    ...(isService && { port: process.port ?? 'http' }),
    packages: completePackages(process.packages ?? {}),
    restart: process.restart || 'never',
    capabilities: Array.isArray(process.capabilities) ? process.capabilities : [],
    readiness: process.readiness ?? defaultReadiness(process.kind),
  } as AppProcess;
}

function completePackages(packages: unknown): AppProcess['packages'] {
  if (!isRecord(packages)) return packages as AppProcess['packages'];
  return Object.fromEntries(
    Object.entries(packages).map(([platform, declared]) => {
      if (!isRecord(declared)) return [platform, declared as AppPackage];
      const { root = 'runtime', args, artifacts } = declared;
      const completed = { ...declared, root, args: Array.isArray(args) ? args : [] };
      // A missing list of artifacts stays missing; any other value that is no list becomes an
      // empty one.
      const hasWrongList = artifacts !== undefined && !Array.isArray(artifacts);
      return [platform, { ...completed, ...(hasWrongList && { artifacts: [] }) } as AppPackage];
    }),
  );
}

function defaultReadiness(kind: unknown): Readiness {
  if (kind === 'service') return { type: 'http', path: '/health', timeoutMs: PATIENCE_MS };
  if (kind === 'resource') return { type: 'none' };
  // An unknown or missing kind ends up here as spawn.
  return { type: kind === 'one-shot' ? 'exit' : 'spawn', timeoutMs: PATIENCE_MS };
}

/** The older form knows one program, which runs on Node. */
function readSingleService(declared: Fields, currentKey: string): AppRuntime {
  const { platforms, native } = declared;
  // Entries without a path are dropped here, as inRuntime needs a string.
  const files = (Array.isArray(native) ? native : []).filter(
    (file): file is Artifact & { platform: string } => isRecord(file) && typeof file.path === 'string',
  );
  // Without platforms, or with an empty list, the package is made for the current platform alone.
  const keys = Array.isArray(platforms) && platforms.length > 0 ? platforms.map(String) : [currentKey];
  const entry = inRuntime(String(declared.main || 'runtime/server.js'));
  const packages = keys.map((key): [string, AppPackage] => {
    // Each platform gets the files that name it, while the entry is the same for all.
    const artifacts = files
      .filter(({ platform }) => platform === key)
      .map(({ path, sha256, mode }) => ({ path: inRuntime(path), sha256, ...(mode && { mode }) }));
    return [key, { root: 'runtime', entry, args: [], ...(artifacts.length > 0 && { artifacts }) }];
  });
  return {
    primary: 'main',
    processes: [
      {
        id: 'main',
        kind: 'service',
        profile: 'node',
        packages: Object.fromEntries(packages),
        port: 'http',
        readiness: {
          type: 'http',
          path: (declared.healthPath || '/health') as string,
          timeoutMs: (declared.startupTimeoutMs || PATIENCE_MS) as number,
        },
        restart: 'never',
        capabilities: Array.isArray(native) && native.length > 0 ? ['addons'] : [],
      },
    ],
  };
}

/**
 * Paths are relative to the root runtime, so runtime/lib/a.node becomes lib/a.node; a path without
 * that start stays as it is.
 */
const inRuntime = (path: string): string => path.replace(/^runtime\//, '');
