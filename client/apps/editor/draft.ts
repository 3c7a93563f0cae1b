import type { AppContainer, AppWorkflow } from '../../../server/shared/records/appAuthoring.ts';
import type { AppGrants, AppPermissions, FsScope } from '../../../server/shared/records/appPermissions.ts';
import type { AppRuntime } from '../../../server/shared/records/appRuntime.ts';
import type { AppInput, AppUi, PageDocument, WebUi } from '../../../server/shared/records/apps.ts';
import { checksOf, placeChecks } from '../../../server/shared/rules/appChecks.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from '../../../server/shared/rules/appPermissions.ts';
import { MASK } from '../../../server/shared/rules/mask.ts';
import { agentsOf, newPage, renameWorkflows, topicField } from './page.ts';
import { newRuntime, type RuntimeDraft } from './runtime.ts';

/** An app as its author is writing it. */
export interface AppDraft {
  title: string;
  description: string;
  /** `none`: a form. */
  kind: 'none' | 'composed' | 'web';
  web: Omit<WebUi, 'type'>;
  page: PageDocument;
  components: Record<string, string>;
  inputs: AppInput[];
  /** The jobs that a new app works with, in the order in which they were chosen. */
  jobs: string[];
  libraries: string[];
  docs: string[];
  permissions: PermissionDraft;
  runtime: RuntimeDraft;
}

export interface PermissionDraft {
  network: boolean;
  knowledge: boolean;
  allAgents: boolean;
  agents: string[];
  /** Agents may operate the page. */
  browser: boolean;
  /** What pages may ask for. */
  web: string[];
  /** What the app does with this computer, and whether it has to ask each time. */
  local: Record<string, 'allow' | 'ask'>;
  /** Beside the app's own folder. */
  fs: FsScope[];
}

export const newDraft = (fieldLabel: string): AppDraft => ({
  title: '',
  description: '',
  kind: 'composed',
  web: { source: 'remote', entry: '', renderer: 'iframe' },
  page: newPage(),
  components: {},
  inputs: [topicField(fieldLabel)],
  jobs: [],
  libraries: [],
  docs: [],
  permissions: readPermissions({ permissions: null }),
  runtime: newRuntime(),
});

export function draftOf(container: AppContainer): AppDraft {
  const { title, ui, runtime, inputs, uiSchema, components } = container;
  const web = ui?.type === 'web' ? ui : null;
  // The draft is changed in place.
  return structuredClone({
    title,
    description: container.description,
    kind: ui?.type ?? 'none',
    web: {
      source: web?.source ?? (runtime ? 'runtime' : 'remote'),
      entry: web?.entry ?? '',
      renderer: web?.renderer ?? 'iframe',
    },
    page: uiSchema ?? newPage(title),
    components,
    inputs,
    jobs: [],
    libraries: container.containerLibraries,
    docs: container.containerKbDocs,
    permissions: readPermissions(container),
    runtime: {
      isOn: runtime !== null,
      primary: runtime?.primary ?? 'web',
      processes: runtime?.processes ?? [],
      external: runtime?.external ?? [],
      bindings: container.runtimeBindings as Record<string, string>,
      authorised: container.granted.runtimeExternal,
      keys: {},
      storedKeys: inputs.filter(input => input.default === MASK).map(({ key }) => key),
      checks: checksOf(container.verificationDeclaration),
      files: container.runtimeFiles,
    },
  });
}

function readPermissions({
  permissions,
  granted,
}: Pick<AppContainer, 'permissions'> & Partial<AppContainer>): PermissionDraft {
  const declared: AppPermissions = permissions ?? {};
  const isAsked = (id: string) => declared[id] === true;
  return {
    network: isAsked('network'),
    knowledge: isAsked('knowledge'),
    allAgents: declared.agents === '*',
    agents: Array.isArray(declared.agents) ? declared.agents : [],
    browser: isAsked('browser'),
    web: BROWSER_PERMISSIONS.map(({ id }) => id).filter(isAsked),
    local: Object.fromEntries(
      LOCAL_PERMISSION_IDS.filter(isAsked).map(id => [id, granted?.[id] === 'ask' ? 'ask' : 'allow']),
    ),
    fs: (Array.isArray(declared.fs) ? declared.fs : []).filter(({ path }) => path !== 'workspace'),
  };
}

export const isWebview = ({ kind, web }: AppDraft): boolean => kind === 'web' && web.renderer === 'webview';

export function uiOf({ kind, web }: AppDraft): AppUi | null {
  if (kind === 'none') return null;
  if (kind === 'composed') return { type: 'composed', entry: 'ui/app.json' };
  return { type: 'web', ...web, entry: web.entry.trim() };
}

export const needsNetwork = ({ kind, web, permissions, runtime }: AppDraft): boolean =>
  permissions.network ||
  (kind === 'web' && web.source === 'remote') ||
  (runtime.isOn && runtime.external.some(resource => resource.kind === 'api'));

/** What the app asks for; null when that is nothing. */
export function permissionsOf(draft: AppDraft): AppPermissions | null {
  const { permissions, runtime, page, kind } = draft;
  const talksTo = [...new Set([...permissions.agents, ...(kind === 'composed' ? agentsOf(page) : [])])];
  const external = runtime.isOn ? [...new Set(runtime.external.map(({ id }) => id).filter(Boolean))] : [];
  const scopes = permissions.fs.map(({ path, access }) => ({ path: path.trim(), access }));
  const asked = {
    ...(needsNetwork(draft) && { network: true }),
    ...(permissions.knowledge && { knowledge: true }),
    ...(permissions.allAgents ? { agents: '*' as const } : talksTo.length > 0 && { agents: talksTo }),
    ...(isWebview(draft) && {
      ...(permissions.browser && { browser: true }),
      ...Object.fromEntries(permissions.web.map(id => [id, true])),
    }),
    ...Object.fromEntries(Object.keys(permissions.local).map(id => [id, true])),
    ...(external.length > 0 && { runtimeExternal: external }),
    ...(scopes.length > 0 && {
      fs: [{ path: 'workspace', access: 'read-write' as const }, ...scopes.filter(({ path }) => path)],
    }),
  };
  return Object.keys(asked).length > 0 ? asked : null;
}

/** What the author has newly ticked: it is allowed, also where it was refused before. */
function allowedAnew(draft: AppDraft, before: AppPermissions | null): AppGrants {
  const { agents, fs, ...asked } = permissionsOf(draft) ?? {};
  const ids = [...SWITCHED_PERMISSIONS, ...BROWSER_PERMISSIONS.map(({ id }) => id)];
  const isKnown = ({ path, access }: FsScope) =>
    before?.fs?.some(scope => scope.path === path && scope.access === access);
  const scopes = (fs ?? []).filter(scope => scope.path !== 'workspace' && !isKnown(scope));
  return {
    ...Object.fromEntries(ids.filter(id => asked[id] && !before?.[id]).map(id => [id, true])),
    ...(agents === '*' && before?.agents !== '*' && { agents }),
    ...(scopes.length > 0 && { fs: scopes }),
  };
}

export function runtimeOf({ runtime }: AppDraft): AppRuntime | null {
  const { isOn, primary, processes } = runtime;
  // Many APIs need no key.
  const external = runtime.external.map(resource =>
    resource.kind === 'api' && !resource.credentialInput?.trim()
      ? { ...resource, credentialInput: undefined }
      : resource,
  );
  return isOn ? { primary, processes, ...(external.length > 0 && { external }) } : null;
}

/** The keys for outside resources are values of inputs, which the backend keeps to itself. */
export function inputsOf({ inputs, runtime }: AppDraft): AppInput[] {
  const { keys, storedKeys } = runtime;
  const apis = (runtime.isOn ? runtime.external : []).filter(resource => resource.kind === 'api');
  const named = apis.map(api => api.credentialInput?.trim());
  // A field for a key that nothing uses any more would be one for everybody, and go to the agents.
  const all = inputs
    .filter(input => input.default !== MASK || named.includes(input.key))
    .map(input => (keys[input.key] ? { ...input, default: keys[input.key] } : input));
  for (const [at, key] of named.entries()) {
    if (!key || all.some(input => input.key === key)) continue;
    const value = keys[key] ?? (storedKeys.includes(key) ? MASK : '');
    all.push({ key, label: key, type: 'text', required: apis[at]!.required !== false, default: value });
  }
  return all;
}

/** The workflows of a new app have names by their places. */
export const aliasAt = (index: number): string => (index === 0 ? 'default' : `wf-${index + 1}`);

/**
 * Gives a new app a job to work with, or takes one away. Forms and boards stay with their job, although the names of
 * jobs go by their order. When none is left, a form waits for the next one.
 */
export function toggleJob(draft: AppDraft, jobId: string): void {
  const before = draft.jobs;
  const after = before.includes(jobId) ? before.filter(id => id !== jobId) : [...before, jobId];
  const nameOf = (id: string) => {
    const index = after.indexOf(id);
    return index > 0 ? aliasAt(index) : index === 0 ? '' : null;
  };
  if (after.length > 0)
    renameWorkflows(
      draft.page,
      new Map(before.map((id, index) => [index ? aliasAt(index) : '', nameOf(id)])),
    );
  draft.jobs = after;
}

/** The draft as the backend wants it; `before` is the app from which it was made. */
export function payloadOf(
  draft: AppDraft,
  before: Pick<AppContainer, 'permissions'> | null = null,
): Record<string, unknown> {
  const { title, description, kind, page, components, jobs, libraries, docs, permissions, runtime } = draft;
  return {
    title: title.trim(),
    description,
    workflows: jobs.map((jobId, index) => ({ jobId, alias: aliasAt(index) })),
    ui: uiOf(draft),
    inputs: inputsOf(draft),
    permissions: permissionsOf(draft),
    granted: {
      ...(before && allowedAnew(draft, before.permissions)),
      ...{ ...permissions.local, runtimeExternal: runtime.isOn ? runtime.authorised : [] },
    },
    containerLibraries: libraries,
    containerKbDocs: docs,
    verification: runtime.checks.length > 0 ? placeChecks({ checks: runtime.checks }, uiOf(draft)) : null,
    runtime: runtimeOf(draft),
    ...(kind === 'composed' && { uiSchema: page, components }),
    ...(runtime.isOn && { runtimeBindings: runtime.bindings, runtimeFiles: runtime.files }),
  };
}

/** What a copy is made of besides the draft: the route takes the other files from the original. */
export const copyPayload = (draft: AppDraft, copyOf: string, workflows: AppWorkflow[]) => ({
  ...payloadOf(draft),
  workflowSnapshots: workflows,
  copyOf,
});
