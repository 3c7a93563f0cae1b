import type {
  AppPackage,
  AppProcess,
  ExternalApi,
  ExternalProject,
  ExternalResource,
} from '../../../server/shared/records/appRuntime.ts';
import type { AppCheck } from '../../../server/shared/records/apps.ts';
import { SAMPLE_SERVER } from './sampleServer.ts';

/** The programs of an app, and what belongs to them. */
export interface RuntimeDraft {
  isOn: boolean;
  primary: string;
  processes: AppProcess[];
  external: ExternalResource[];
  /** Where the outside resources are on this computer, by their id. */
  bindings: Record<string, string>;
  /** Those that the app may use. */
  authorised: string[];
  /** The keys that the user has typed for them, by the inputs that hold them, */
  keys: Record<string, string>;
  /** and the inputs that hold one already, which nobody is shown. */
  storedKeys: string[];
  checks: AppCheck[];
  /** The programs' own files, by their paths. */
  files: Record<string, string>;
}

export const newRuntime = (): RuntimeDraft => ({
  isOn: false,
  primary: 'web',
  processes: [],
  external: [],
  bindings: {},
  authorised: [],
  keys: {},
  storedKeys: [],
  checks: [],
  files: {},
});

/** How a program of a profile is usually started. */
export function newPackage(profile: AppProcess['profile']): AppPackage {
  const common = { root: 'runtime', args: [], env: {} };
  if (profile === 'node') return { ...common, entry: 'server.js' };
  if (profile === 'python')
    return { ...common, entry: 'main.py', interpreter: 'bin/python', runtimeVersion: '' };
  return { ...common, executable: '' };
}

const newService = (id: string, platform: string): AppProcess => ({
  id,
  kind: 'service',
  profile: 'node',
  port: 'http',
  restart: 'never',
  capabilities: [],
  required: true,
  readiness: { type: 'http', path: '/health', timeoutMs: 30_000 },
  packages: { [platform]: newPackage('node') },
});

/** "process-3" for the third, or the next that is free. */
function freeId(kind: string, taken: { id: string }[]): string {
  let n = taken.length + 1;
  while (taken.some(({ id }) => id === `${kind}-${n}`)) n += 1;
  return `${kind}-${n}`;
}

export function addProcess(runtime: RuntimeDraft, platform: string): void {
  runtime.processes.push({
    ...newService(freeId('process', runtime.processes), platform),
    kind: 'worker',
    port: false,
    readiness: { type: 'spawn', timeoutMs: 30_000 },
  });
  addSample(runtime, runtime.processes.at(-1)!, platform);
}

/** The program that a new way to start it names, so that there is one. */
export function addSample(runtime: RuntimeDraft, { profile, packages }: AppProcess, platform: string): void {
  const { root, entry } = packages[platform] ?? {};
  if (profile === 'node' && entry) runtime.files[`${root || 'runtime'}/${entry}`] ??= SAMPLE_SERVER;
}

export const servicesOf = ({ processes }: RuntimeDraft): string[] =>
  processes.filter(({ kind }) => kind === 'service').map(({ id }) => id);

/** Programs need one, and one of the services answers for the app. */
export function completeRuntime(runtime: RuntimeDraft, platform: string): void {
  if (!runtime.isOn) return;
  if (runtime.processes.length === 0) {
    runtime.processes.push(newService('web', platform));
    addSample(runtime, runtime.processes[0]!, platform);
  }
  const services = servicesOf(runtime);
  if (!services.includes(runtime.primary)) runtime.primary = services[0] ?? '';
}

/** What names a program goes along with its new name. */
export function renameProcess(runtime: RuntimeDraft, process: AppProcess, id: string): void {
  const before = process.id;
  process.id = id;
  if (runtime.processes.some(other => other.id === before)) return;
  if (runtime.primary === before) runtime.primary = id;
  for (const check of runtime.checks) if (check.component === before) check.component = id;
}

export function addExternal(runtime: RuntimeDraft, kind: ExternalResource['kind']): void {
  const id = freeId('external', runtime.external);
  const api: ExternalApi = { id, kind: 'api', required: true, url: '', credentialInput: '' };
  const project: ExternalProject = {
    ...{ id, required: true },
    kind: 'project',
    path: templateOf(id),
    access: 'read',
  };
  runtime.external.push(kind === 'api' ? api : project);
}

/** Whether somebody has said where it is: the user for this computer, or its author for everybody. */
export function isPlaced({ bindings }: RuntimeDraft, resource: ExternalResource): boolean {
  const own = resource.kind === 'api' ? resource.url : resource.path;
  return Boolean(bindings[resource.id]) || /^(https?:|\/)/.test(own ?? '');
}

/** Whether the programs wait for the user to say where something is. */
export const lacksPlace = (runtime: RuntimeDraft): boolean =>
  runtime.isOn && runtime.external.some(resource => !isPlaced(runtime, resource));

const templateOf = (id: string): string => `{{external.${id}}}`;

export function renameExternal(runtime: RuntimeDraft, resource: ExternalResource, id: string): void {
  const before = resource.id;
  resource.id = id;
  if (runtime.external.some(other => other.id === before)) return;
  if (resource.kind === 'project' && resource.path === templateOf(before)) resource.path = templateOf(id);
  const { [before]: binding, ...others } = runtime.bindings;
  runtime.bindings = binding === undefined ? others : { ...others, [id]: binding };
  runtime.authorised = runtime.authorised.map(own => (own === before ? id : own));
  for (const { packages } of runtime.processes) {
    for (const config of Object.values(packages)) if (config?.external === before) config.external = id;
  }
}

export function removeExternal(runtime: RuntimeDraft, { id }: ExternalResource): void {
  runtime.external = runtime.external.filter(other => other.id !== id);
  runtime.authorised = runtime.authorised.filter(own => own !== id);
  delete runtime.bindings[id];
}

/** The user needn't know that a key has a name of its own. */
export function typeKey(runtime: RuntimeDraft, resource: ExternalApi, key: string): void {
  const { id, credentialInput } = resource;
  const name = credentialInput?.trim() || `${id.replaceAll('-', '_').toUpperCase()}_KEY`;
  resource.credentialInput = name;
  if (key) runtime.keys[name] = key;
  else delete runtime.keys[name];
}

export function renameKey({ keys }: RuntimeDraft, resource: ExternalApi, name: string): void {
  const { [resource.credentialInput?.trim() ?? '']: typed } = keys;
  resource.credentialInput = name.trim();
  if (typed && resource.credentialInput) keys[resource.credentialInput] = typed;
}

/** Keys that were saved aren't shown any more. */
export function hideKeys(
  { keys, storedKeys }: Pick<RuntimeDraft, 'keys' | 'storedKeys'>,
  saved: Record<string, string>,
): void {
  for (const [name, key] of Object.entries(saved)) {
    if (!storedKeys.includes(name)) storedKeys.push(name);
    if (keys[name] === key) delete keys[name];
  }
}

export function addCheck(runtime: RuntimeDraft, kind: AppCheck['kind']): void {
  const own = {
    http: { component: runtime.primary, path: '/check', expect: { includes: '' } },
    process: {
      component: runtime.processes.find(process => process.kind === 'one-shot')?.id ?? '',
      expect: { exitCode: 0 },
    },
    ui: { selector: '', expect: { present: true } },
  }[kind];
  runtime.checks.push({ id: freeId('check', runtime.checks), kind, ...own });
}

/** A path below `runtime/` that no library lies at. */
export const isRuntimeFile = (path: string): boolean =>
  /^runtime\/[\w./-]+$/.test(path) && !path.includes('..') && !path.includes('node_modules');
