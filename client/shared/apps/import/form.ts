import type { ImportPreview } from '../../../../server/shared/records/appPackages.ts';
import type { FsScope } from '../../../../server/shared/records/appPermissions.ts';
import type { ExternalResource } from '../../../../server/shared/records/appRuntime.ts';
import type { AppInput } from '../../../../server/shared/records/apps.ts';
import type { PermissionMode } from '../../../../server/shared/records/config.ts';
import {
  SWITCHED_PERMISSIONS,
  type SwitchedPermission,
} from '../../../../server/shared/rules/appPermissions.ts';
import { MASK } from '../../../../server/shared/rules/mask.ts';
import { askedAgents, askedByPages, askedLocally } from '../permissions.ts';

export type ItemChoice = 'skip' | 'overwrite' | 'copy';
type AgentChoice = { action: 'import' | 'rebind'; target: string };

/** What the user decides about a package, before anything of it is taken in. */
export interface ImportForm {
  /** It is the app that was deleted here, and goes on with its data. */
  keepsData: boolean;
  /** What becomes of the app that is here. */
  conflict: 'overwrite' | 'copy';
  /** The same for what comes with it, by kind and name: `skill:photo-angles`. */
  itemConflicts: Record<string, ItemChoice>;
  agentChoices: Record<string, AgentChoice>;
  inputDefaults: Record<string, unknown>;
  /** Where outside resources are on this computer, */
  runtimeBindings: Record<string, string>;
  /** and which of them the app may use. */
  external: string[];
  /** What is on or off. */
  allowed: Record<SwitchedPermission | 'agents', boolean>;
  folders: (FsScope & { isAllowed: boolean })[];
  modes: Record<string, PermissionMode>;
  /** Its programs start as soon as it is here. */
  startsPrograms: boolean;
}

export function importForm(preview: ImportPreview): ImportForm {
  const { nameConflicts, permissions, app, installed } = preview;
  const conflicts = [
    ...nameConflicts.skills.map(name => `skill:${name}`),
    ...nameConflicts.mcpServers.map(name => `mcp:${name}`),
    ...nameConflicts.libraries.map(id => `library:${id}`),
    ...nameConflicts.docs.map(id => `doc:${id}`),
  ];
  const withModes = [...askedByPages(permissions).map(({ id }) => id), ...askedLocally(permissions)];
  // What the user has refused the app that is here stays refused, and what was filled in stays.
  const refused = installed?.refused ?? {};
  const granted = (id: string) =>
    installed?.permissions?.[id] === true ? installed.granted[id] : refused[id];
  const isAllowed = (id: string) => permissions?.[id] === true && granted(id) !== false;
  const isIn = (scopes: FsScope[] | undefined, path: string) =>
    Array.isArray(scopes) && scopes.some(scope => scope.path === path);
  const isOpen = (path: string) =>
    !isIn(installed?.permissions?.fs, path) || isIn(installed?.granted.fs, path);
  const refusedAt = (path: string) => refused.fs?.find(scope => scope.path === path)?.access;
  const filledIn = ({ key, default: value }: AppInput) =>
    installed?.inputs.find(input => input.key === key)?.default ?? value;
  const agentFor = (id: string): AgentChoice => {
    const target = installed?.agentsInstead[id];
    const isHere = preview.localAgents.some(agent => agent.id === target);
    return target && isHere ? { action: 'rebind', target } : { action: 'import', target: '' };
  };
  return {
    conflict: 'copy',
    keepsData: false,
    itemConflicts: Object.fromEntries(conflicts.map(key => [key, 'skip'])),
    agentChoices: Object.fromEntries(preview.agents.map(({ id }) => [id, agentFor(id)])),
    inputDefaults: Object.fromEntries(
      (app.inputs ?? []).filter(hasDefault).map(each => [each.key, filledIn(each)]),
    ),
    runtimeBindings: { ...addressesOf(preview), ...installed?.runtimeBindings },
    external: [],
    allowed: {
      ...(Object.fromEntries(SWITCHED_PERMISSIONS.map(id => [id, isAllowed(id)])) as Record<
        SwitchedPermission,
        boolean
      >),
      agents:
        askedAgents(permissions) !== null &&
        (installed?.permissions?.agents !== '*' || installed.granted.agents === '*') &&
        // Nobody can be taken out of all agents.
        !(permissions?.agents === '*' ? refused.agents?.length : areAgentsRefused(preview)),
    },
    folders: (Array.isArray(permissions?.fs) ? permissions.fs : [])
      .filter(({ path }) => path !== 'workspace')
      .map(({ path, access }) => ({
        path,
        access: refusedAt(path) === 'read-write' ? 'read' : access,
        isAllowed: isOpen(path) && refusedAt(path) !== 'read',
      })),
    modes: Object.fromEntries(withModes.map(id => [id, (granted(id) as PermissionMode) ?? 'allow'])),
    startsPrograms: installed?.awaitsStart !== true,
  };
}

/** Whether the app may speak with none but its own agents. */
export const areAgentsRefused = ({ installed }: ImportPreview): boolean => installed?.refused?.agents === '*';

/**
 * The new version of an app goes on to use what its user has allowed the old one, as long as that is still in the same
 * place. An app beside it is asked about like any other.
 */
export function chooseConflict(
  { installed, runtime }: ImportPreview,
  form: ImportForm,
  conflict: ImportForm['conflict'],
): void {
  const known = (runtime?.external ?? []).filter(resource =>
    installed?.external.some(
      ({ resource: before, place }) =>
        before.id === resource.id &&
        before.kind === resource.kind &&
        place === placeOf(resource, form) &&
        (isWritten(before) || !isWritten(resource)),
    ),
  );
  const others = form.external.filter(id => !known.some(resource => resource.id === id));
  form.conflict = conflict;
  form.external = conflict === 'overwrite' ? [...others, ...known.map(({ id }) => id)] : others;
}

/** The package may name the addresses of its APIs. */
function addressesOf({ runtime }: ImportPreview): Record<string, string> {
  const named = (runtime?.external ?? []).flatMap(resource =>
    resource.kind === 'api' && /^https?:/.test(resource.url ?? '') ? [[resource.id, resource.url!]] : [],
  );
  return Object.fromEntries(named);
}

const hasDefault = (input: AppInput): boolean => Object.hasOwn(input, 'default');

export const asksForPermissions = ({ permissions, ui, runtime }: ImportPreview): boolean =>
  Boolean(permissions || ui || runtime);

interface LocalInput extends AppInput {
  isSecret: boolean;
  /** The app that is here has a key, which stays unless another one is typed. */
  isKept: boolean;
}

/** The inputs that are filled in for this computer. */
export function localInputs(
  { app, runtime, installed, idConflict }: ImportPreview,
  form?: Pick<ImportForm, 'conflict'>,
): LocalInput[] {
  // An app beside the one that is here may be anybody's: whoever wants it to have the same key types that.
  const stored = idConflict && form?.conflict === 'copy' ? [] : (installed?.credentials ?? []);
  const keys = (runtime?.external ?? []).map(resource => resource.kind === 'api' && resource.credentialInput);
  return (app.inputs ?? [])
    .map(input => {
      const isSecret = keys.includes(input.key);
      return { ...input, isSecret, isKept: isSecret && stored.includes(input.key) };
    })
    .filter(input => input.isSecret || hasDefault(input));
}

/** An agent that is to be replaced by one of this computer, without a word about which. */
export const lacksAgent = ({ agentChoices }: ImportForm): boolean =>
  Object.values(agentChoices).some(({ action, target }) => action === 'rebind' && !target);

/** The form as the backend wants it. */
export const choicesOf = (preview: ImportPreview, form: ImportForm) => ({
  conflict: form.conflict,
  ...(preview.formerData && { keepsData: form.keepsData }),
  itemConflicts: form.itemConflicts,
  agentChoices: form.agentChoices,
  inputDefaults: { ...form.inputDefaults, ...keptKeys(preview, form) },
  runtimeBindings: chosenPlaces(preview, form),
  verify: preview.runtime ? form.startsPrograms : true,
  ...(asksForPermissions(preview) && { grantedPermissions: grantsOf(preview, form) }),
});

/** An address that is left as the package names it may be another one in its next version. */
function chosenPlaces(preview: ImportPreview, { runtimeBindings }: ImportForm): Record<string, string> {
  const named = addressesOf(preview);
  return Object.fromEntries(Object.entries(runtimeBindings).filter(([id, place]) => place !== named[id]));
}

const keptKeys = (preview: ImportPreview, form: ImportForm) =>
  Object.fromEntries(
    localInputs(preview, form)
      .filter(({ key, isKept }) => isKept && !form.inputDefaults[key])
      .map(({ key }) => [key, MASK]),
  );

/** What was refused is said, too: whatever is left out would be allowed as soon as the app changes. */
function grantsOf({ permissions, runtime, installed }: ImportPreview, form: ImportForm) {
  const { browser, agents: isAllowed, ...reach } = form.allowed;
  const asked = askedAgents(permissions);
  const refused = installed?.refused?.agents ?? [];
  const agents = Array.isArray(asked) && refused !== '*' ? asked.filter(id => !refused.includes(id)) : asked;
  return {
    fs: [
      { path: 'workspace', access: 'read-write' },
      ...form.folders
        .filter(({ isAllowed }) => isAllowed)
        .map(({ path, access }) => ({ path, access: access === 'read-write' ? access : 'read' })),
    ],
    ...reach,
    ...(agents && { agents: isAllowed ? agents : null }),
    ...(permissions?.browser === true && { browser }),
    ...form.modes,
    runtimeExternal: (runtime?.external ?? [])
      .filter(resource => form.external.includes(resource.id) && isPlace(resource, form))
      .map(({ id }) => id),
  };
}

/** What the programs need that the user has not allowed them yet. */
export function notAllowedYet({ external }: { external: ExternalResource[] }, form: ImportForm): string[] {
  const needed = external.filter(({ required }) => required === true);
  return (needed.length > 0 ? needed : external)
    .filter(resource => !isPlace(resource, form) || !form.external.includes(resource.id))
    .map(({ id }) => id);
}

/** Whether the user has named a place where an outside resource can be; nothing else is stored. */
export const isPlace = (resource: ExternalResource, form: ImportForm): boolean =>
  (resource.kind === 'api' ? /^https?:\/\// : /^(\/|[a-z]:[\\/]|\\\\)/i).test(placeOf(resource, form));

/** Its package may leave it to one of the inputs of the app. */
function placeOf(resource: ExternalResource, { runtimeBindings, inputDefaults }: ImportForm): string {
  const named = resource.kind === 'api' ? resource.url : resource.path;
  const [, input = ''] = /^\{\{input\.(.+)\}\}$/.exec(named ?? '') ?? [];
  return runtimeBindings[resource.id]?.trim() || String(inputDefaults[input] ?? '').trim();
}

const isWritten = (resource: ExternalResource): boolean =>
  resource.kind === 'project' && resource.access === 'read-write';
