import type { ImportPreview } from '../../../server/shared/records/appPackages.ts';
import type { FsScope } from '../../../server/shared/records/appPermissions.ts';
import type { AppInput } from '../../../server/shared/records/apps.ts';
import { BROWSER_PERMISSIONS, LOCAL_PERMISSION_IDS } from '../../../server/shared/rules/appPermissions.ts';

/** What the user decides about an app that comes. */
export interface ImportForm {
  conflict: 'overwrite' | 'copy';
  /** By `skill:name`, `mcp:name`, `library:id` and `doc:id`. */
  itemConflicts: Record<string, 'skip' | 'overwrite' | 'copy'>;
  agentChoices: Record<string, { action: 'import' | 'rebind'; target: string }>;
  inputDefaults: Record<string, unknown>;
  runtimeBindings: Record<string, string>;
  /** The outside resources that it may use. */
  external: string[];
  /** Whether it starts and is tried out at once. */
  verify: boolean;
  grants: ImportGrants;
}

export interface ImportGrants {
  network: boolean;
  knowledge: boolean;
  agentsAll: boolean;
  browser: boolean;
  fs: (FsScope & { allow: boolean })[];
  /** What a web page may do, and what the app does with this computer. */
  modes: Record<string, string>;
}

const declaredIn = (ids: readonly string[], { permissions }: ImportPreview): string[] =>
  ids.filter(id => permissions?.[id] === true);
export const webPermissionsOf = (preview: ImportPreview) =>
  declaredIn(
    BROWSER_PERMISSIONS.map(({ id }) => id),
    preview,
  );
export const localPermissionsOf = (preview: ImportPreview) =>
  declaredIn(LOCAL_PERMISSION_IDS, preview) as (typeof LOCAL_PERMISSION_IDS)[number][];

export function importForm(preview: ImportPreview): ImportForm {
  const { permissions, nameConflicts, agents, app } = preview;
  const conflicts = [
    ...nameConflicts.skills.map(name => `skill:${name}`),
    ...nameConflicts.mcpServers.map(name => `mcp:${name}`),
    ...nameConflicts.libraries.map(id => `library:${id}`),
    ...nameConflicts.docs.map(id => `doc:${id}`),
  ];
  const modes = [...webPermissionsOf(preview), ...localPermissionsOf(preview)];
  const scopes = Array.isArray(permissions?.fs) ? permissions.fs : [];
  return {
    conflict: 'copy',
    itemConflicts: Object.fromEntries(conflicts.map(item => [item, 'skip'])),
    agentChoices: Object.fromEntries(agents.map(({ id }) => [id, { action: 'import', target: '' }])),
    inputDefaults: Object.fromEntries(
      (app.inputs ?? []).filter(hasDefault).map(input => [input.key, input.default]),
    ),
    runtimeBindings: {},
    external: [],
    verify: true,
    grants: {
      network: permissions?.network === true,
      knowledge: permissions?.knowledge === true,
      agentsAll: permissions?.agents === '*',
      browser: permissions?.browser === true,
      fs: scopes.filter(({ path }) => path !== 'workspace').map(scope => ({ ...scope, allow: true })),
      modes: Object.fromEntries(modes.map(id => [id, 'allow'])),
    },
  };
}

const hasDefault = (input: AppInput): boolean => Object.hasOwn(input, 'default');

/** The inputs that hold keys for outside resources. */
export const credentialsOf = ({ runtime }: ImportPreview): Set<string> =>
  new Set(
    runtime?.external.flatMap(resource => ('credentialInput' in resource && resource.credentialInput) || []),
  );

/** Paths and keys of this computer, which no package brings. */
export function localInputsOf(preview: ImportPreview): AppInput[] {
  const credentials = credentialsOf(preview);
  return (preview.app.inputs ?? []).filter(input => hasDefault(input) || credentials.has(input.key));
}

export const asksForPermissions = ({ permissions, ui, runtime }: ImportPreview): boolean =>
  Boolean(permissions || ui || runtime);

/** The form as the backend wants it. */
export function choicesOf(form: ImportForm, preview: ImportPreview) {
  const { grants, external, verify, ...choices } = form;
  return {
    ...choices,
    verify: preview.runtime ? verify : true,
    ...(asksForPermissions(preview) && { grantedPermissions: grantsOf(form, preview) }),
  };
}

/** What the user has refused is sent as refused: what is left out would count as not decided. */
function grantsOf({ grants, external, runtimeBindings }: ImportForm, { permissions }: ImportPreview) {
  const { agentsAll, modes, network, knowledge, browser } = grants;
  const agents = permissions?.agents;
  const allowed = grants.fs.filter(({ allow }) => allow);
  return {
    fs: [
      { path: 'workspace', access: 'read-write' },
      ...allowed.map(({ path, access }) => ({
        path,
        access: access === 'read-write' ? 'read-write' : 'read',
      })),
    ],
    network,
    knowledge,
    ...(agents !== undefined && { agents: agents === '*' && !agentsAll ? null : agents }),
    ...(permissions?.browser === true && { browser }),
    ...modes,
    runtimeExternal: external.filter(id => runtimeBindings[id]),
  };
}
