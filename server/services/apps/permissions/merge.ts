/*
 * Lays new choices over stored ones and gives back a new record, without looking at what the app
 * declares. Callers that need that limit check before or reconcile after, as change.ts does.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppGrants, FsScope } from '../../../shared/records/appPermissions.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from '../../../shared/rules/appPermissions.ts';
import { isMode, listOf, OWN_FOLDER } from './effective.ts';

/** What is stored, with the choices of `grant` put over it; what isn't a choice changes nothing. */
export function mergeGrants(stored: unknown, grant: unknown): AppGrants {
  const merged: AppGrants = isRecord(stored) ? { ...stored } : {};
  if (!isRecord(grant)) return merged;
  for (const id of SWITCHED_PERMISSIONS) {
    if (typeof grant[id] === 'boolean') merged[id] = grant[id];
  }
  for (const { id } of BROWSER_PERMISSIONS) {
    // True is short for 'allow'; false is no mode, and so leaves the stored choice as it was.
    if (grant[id] === true) merged[id] = 'allow';
    else if (isMode(grant[id])) merged[id] = grant[id];
  }
  for (const id of LOCAL_PERMISSION_IDS) {
    if (grant[id] === true || grant[id] === 'allow') merged[id] = 'allow';
    else if (grant[id] === 'ask') merged[id] = 'ask';
  }
  const { runtimeExternal, agents, fs } = grant as AppGrants;
  if (Array.isArray(runtimeExternal)) {
    // This list replaces the stored one, while folders are added to theirs.
    merged.runtimeExternal = [...new Set(runtimeExternal.filter(id => typeof id === 'string'))];
  }
  // Null is a choice too: the app's own agents alone.
  if (agents !== undefined) merged.agents = agents;
  // The app's own folder is put in first, as effectiveGrants adds it only while no folder is
  // stored.
  if (Array.isArray(fs)) merged.fs = mergeScopes(Array.isArray(merged.fs) ? merged.fs : [OWN_FOLDER], fs);
  return merged;
}

/** A folder that was opened for writing stays so. */
function mergeScopes(stored: FsScope[], added: FsScope[]): FsScope[] {
  // Copies, because `access` is set on them below, which would otherwise change the stored record
  // or the shared OWN_FOLDER.
  const scopes = stored.map(scope => ({ ...scope }));
  for (const scope of listOf(added)) {
    const { path, access } = isRecord(scope) ? scope : {};
    if (typeof path !== 'string') continue;
    const known = scopes.find(entry => entry.path === path);
    if (!known) scopes.push({ path, access: access === 'read-write' ? 'read-write' : 'read' });
    else if (access === 'read-write') known.access = 'read-write';
  }
  return scopes;
}
