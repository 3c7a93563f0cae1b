import { isRecord } from '../../../shared/isRecord.ts';
import type { AppGrants, AppPermissions, FsScope } from '../../../shared/records/appPermissions.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from '../../../shared/rules/appPermissions.ts';
import { boundScope, isMode, listOf, scopesOf } from './effective.ts';

interface ReconcileOptions {
  /** What an app newly asks for outside of it is allowed at once. */
  grantExternal?: boolean;
}

/**
 * The choices of the user after the app was changed: what it no longer asks for goes, what it newly asks for is allowed,
 * and what was left out before stays out.
 */
export function reconcileGrants(
  declaration: unknown,
  existing: unknown,
  previous: unknown = null,
  { grantExternal = true }: ReconcileOptions = {},
): AppGrants {
  const declared: AppPermissions = isRecord(declaration) ? declaration : {};
  const stored: AppGrants = isRecord(existing) ? existing : {};
  const before: AppPermissions = isRecord(previous) ? previous : {};
  const granted: AppGrants = {};
  for (const id of SWITCHED_PERMISSIONS) {
    if (declared[id] === true) granted[id] = typeof stored[id] === 'boolean' ? stored[id] : true;
  }
  for (const { id } of BROWSER_PERMISSIONS) {
    if (declared[id] === true) granted[id] = isMode(stored[id]) ? stored[id] : 'allow';
  }
  for (const id of LOCAL_PERMISSION_IDS) {
    if (declared[id] === true) granted[id] = stored[id] === 'ask' ? 'ask' : 'allow';
  }
  const agents = reconcileAgents(declared, stored, before);
  if (agents !== undefined) granted.agents = agents;
  const fs = reconcileScopes(declared, stored, before);
  if (fs) granted.fs = fs;

  const [asked, askedBefore] = [listOf(declared.runtimeExternal), listOf(before.runtimeExternal)];
  const kept = listOf(stored.runtimeExternal).filter(id => asked.includes(id) && askedBefore.includes(id));
  const added = grantExternal ? asked.filter(id => !askedBefore.includes(id)) : [];
  const external = [...new Set([...kept, ...added])];
  if (external.length > 0) granted.runtimeExternal = external;
  return granted;
}

function reconcileAgents(
  { agents: declared }: AppPermissions,
  { agents: stored }: AppGrants,
  before: AppPermissions,
): AppGrants['agents'] {
  if (declared !== '*' && !Array.isArray(declared)) return undefined;
  // The user wants the app's own agents alone.
  if (stored === null) return null;
  if (declared === '*') return Array.isArray(stored) ? stored : '*';
  const askedBefore = listOf(before.agents);
  const kept = Array.isArray(stored) ? stored.filter(id => declared.includes(id)) : [...declared];
  return [...kept, ...declared.filter(id => !askedBefore.includes(id) && !kept.includes(id))];
}

function reconcileScopes(
  declared: AppPermissions,
  { fs: stored }: AppGrants,
  before: AppPermissions,
): FsScope[] | null {
  const asked = scopesOf(declared).map(
    ({ path, access }): FsScope => ({ path, access: access === 'read-write' ? 'read-write' : 'read' }),
  );
  if (!Array.isArray(stored)) return asked.length > 0 ? asked : null;
  const kept = stored.flatMap(scope => boundScope(scope, declared));
  const isKnown = ({ path }: FsScope) => [...scopesOf(before), ...kept].some(scope => scope.path === path);
  return [...kept, ...asked.filter(scope => !isKnown(scope))];
}
