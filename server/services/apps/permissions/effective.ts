import { isRecord } from '../../../shared/isRecord.ts';
import type {
  AppGrants,
  AppPermissions,
  EffectiveGrants,
  FsScope,
} from '../../../shared/records/appPermissions.ts';
import type { PermissionMode } from '../../../shared/records/config.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  PERMISSION_MODES,
  SWITCHED_PERMISSIONS,
  type SwitchedPermission,
} from '../../../shared/rules/appPermissions.ts';

/** An app as far as its permissions go. */
export type Asking = Pick<Job, 'appMeta'>;

/** What the app asks for, */
export const declaredOf = ({ appMeta }: Asking): AppPermissions =>
  isRecord(appMeta?.permissions) ? appMeta.permissions : {};
/** and what its user has chosen. */
export const grantedOf = ({ appMeta }: Asking): AppGrants =>
  isRecord(appMeta?.granted) ? appMeta.granted : {};

/** What the app may do now. */
export function effectiveGrants(job: Asking): EffectiveGrants {
  const [declared, granted] = [declaredOf(job), grantedOf(job)];
  const switches = SWITCHED_PERMISSIONS.map(id => [id, declared[id] === true && granted[id] === true]);
  const asked = (ids: readonly string[], modeOf: (id: string) => PermissionMode) =>
    Object.fromEntries(ids.filter(id => declared[id] === true).map(id => [id, modeOf(id)]));
  const external = listOf(declared.runtimeExternal);
  return {
    ...asked(
      BROWSER_PERMISSIONS.map(({ id }) => id),
      id => webPermissionMode(job, id),
    ),
    ...asked(LOCAL_PERMISSION_IDS, id => (granted[id] === 'ask' ? 'ask' : 'allow')),
    fs: grantedScopes(declared, granted),
    ...(Object.fromEntries(switches) as Record<SwitchedPermission, boolean>),
    agents: chosenAgents(declared, granted),
    runtimeExternal: listOf(granted.runtimeExternal).filter(id => external.includes(id)),
  };
}

/** What an app that wasn't asked about may open. */
export const OWN_FOLDER: FsScope = { path: 'workspace', access: 'read-write' };

function grantedScopes(declared: AppPermissions, granted: AppGrants): FsScope[] {
  const stored = listOf(granted.fs);
  return stored.length > 0 ? stored.flatMap(scope => boundScope(scope, declared)) : [{ ...OWN_FOLDER }];
}

/** A scope as far as the app asks for it; its own folder is always its own. */
export function boundScope(scope: FsScope, declared: AppPermissions): FsScope[] {
  const { path, access } = isRecord(scope) ? scope : {};
  if (typeof path !== 'string') return [];
  if (path === 'workspace') return [{ path, access: access === 'read' ? 'read' : 'read-write' }];
  const asked = scopesOf(declared).find(entry => entry.path === path);
  const canWrite = access === 'read-write' && asked?.access === 'read-write';
  return asked ? [{ path, access: canWrite ? 'read-write' : 'read' }] : [];
}

export const scopesOf = ({ fs }: AppPermissions): FsScope[] =>
  listOf(fs).filter(scope => isRecord(scope) && typeof scope.path === 'string');

/** Undefined: the agents of its own workflows. */
function chosenAgents(declared: AppPermissions, granted: AppGrants): '*' | string[] | undefined {
  const chosen = granted.agents;
  if (declared.agents === '*') return chosen === '*' || Array.isArray(chosen) ? chosen : undefined;
  const asked = listOf(declared.agents);
  return Array.isArray(declared.agents) && Array.isArray(chosen)
    ? chosen.filter(id => asked.includes(id))
    : undefined;
}

/** Whether a web page of the app may do something; what it doesn't ask for it may not. */
export function webPermissionMode(job: Asking, id: string): PermissionMode {
  if (!isDeclared(job, id)) return 'deny';
  const mode = grantedOf(job)[id];
  return isMode(mode) ? mode : 'allow';
}

export function listWebPermissions(job: Asking) {
  return BROWSER_PERMISSIONS.map(({ id, group }) => ({
    id,
    group,
    declared: isDeclared(job, id),
    mode: webPermissionMode(job, id),
  }));
}

export const isWebPermission = (id: unknown): boolean => BROWSER_PERMISSIONS.some(entry => entry.id === id);
const isDeclared = (job: Asking, id: string): boolean => isWebPermission(id) && declaredOf(job)[id] === true;
export const isMode = (value: unknown): value is PermissionMode =>
  PERMISSION_MODES.includes(value as PermissionMode);

/** Stored settings may hold anything. */
export const listOf = <Item>(value: Item[] | string | null | undefined): Item[] =>
  Array.isArray(value) ? value : [];
