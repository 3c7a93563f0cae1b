/*
 * Works out anew what is granted when the declaration of an app changes, and returns a record
 * without changing those passed in. It compares three things: what is asked now, what was asked
 * before, and what the user has chosen or refused. Something asked before but not stored was left
 * out by the user and stays out; something not asked before is new and allowed, unless it was
 * refused.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type {
  AppGrants,
  AppPermissions,
  AppRefusals,
  FsScope,
} from '../../../shared/records/appPermissions.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from '../../../shared/rules/appPermissions.ts';
import { boundScope, isMode, listOf, scopesOf } from './effective.ts';
import { lessRefused } from './refused.ts';

interface ReconcileOptions {
  /** What an app newly asks for outside of it is allowed at once. */
  grantExternal?: boolean;
  /** What the user has refused, also when the app didn't ask for it any more. */
  refused?: AppRefusals;
}

/**
 * The choices of the user after the app was changed: what it no longer asks for goes, what it newly asks for is allowed,
 * and what was refused before stays out.
 */
export function reconcileGrants(
  declaration: unknown,
  existing: unknown,
  previous: unknown = null,
  { grantExternal = true, refused = {} }: ReconcileOptions = {},
): AppGrants {
  const declared: AppPermissions = isRecord(declaration) ? declaration : {};
  const { agents: refusedAgents, fs: refusedFolders, runtimeExternal: refusedResources, ...simple } = refused;
  // Stored choices win over old refusals, which only fill the gaps: network refused, dropped by
  // the app and asked for again stays off.
  const stored: AppGrants = { ...simple, ...(isRecord(existing) && existing) };
  const before: AppPermissions = isRecord(previous) ? previous : {};
  const granted: AppGrants = {};
  for (const id of SWITCHED_PERMISSIONS) {
    // A missing answer turns the switch on here, while effectiveGrants reads it as off. Callers
    // that must not widen anything have to store false first.
    if (declared[id] === true) granted[id] = typeof stored[id] === 'boolean' ? stored[id] : true;
  }
  for (const { id } of BROWSER_PERMISSIONS) {
    if (declared[id] === true) granted[id] = isMode(stored[id]) ? stored[id] : 'allow';
  }
  for (const id of LOCAL_PERMISSION_IDS) {
    if (declared[id] === true) granted[id] = stored[id] === 'ask' ? 'ask' : 'allow';
  }
  const agents = reconcileAgents(declared, stored, before, refusedAgents);
  if (agents !== undefined) granted.agents = agents;
  const fs = reconcileScopes(declared, stored, before, { fs: refusedFolders });
  if (fs) granted.fs = fs;

  const [asked, askedBefore] = [listOf(declared.runtimeExternal), listOf(before.runtimeExternal)];
  // With api asked before, api and notes asked now and nothing stored, only notes is granted.
  const kept = listOf(stored.runtimeExternal).filter(id => asked.includes(id) && askedBefore.includes(id));
  const isNew = (id: string) => !askedBefore.includes(id) && !listOf(refusedResources).includes(id);
  const added = grantExternal ? asked.filter(isNew) : [];
  const external = [...new Set([...kept, ...added])];
  if (external.length > 0) granted.runtimeExternal = external;
  return granted;
}

function reconcileAgents(
  { agents: declared }: AppPermissions,
  { agents: stored }: AppGrants,
  before: AppPermissions,
  refused: AppRefusals['agents'] = [],
): AppGrants['agents'] {
  if (declared !== '*' && !Array.isArray(declared)) return undefined;
  // The user wants the app's own agents alone.
  if (stored === null) return null;
  // Nobody can be taken out of all agents.
  if (refused === '*' || (refused.length > 0 && declared === '*')) {
    if (!Array.isArray(stored)) return stored === '*' && declared === '*' ? '*' : null;
    return declared === '*' ? stored : stored.filter(id => declared.includes(id));
  }
  if (declared === '*') return Array.isArray(stored) ? stored : '*';
  const askedBefore = listOf(before.agents);
  const isNew = (id: string) => !askedBefore.includes(id) && !refused.includes(id);
  // Without a stored list there is no telling what was left out, so all but the refused are
  // allowed, also those asked for before.
  if (!Array.isArray(stored)) return declared.filter(id => !refused.includes(id));
  const kept = stored.filter(id => declared.includes(id));
  // Stored a and gone, asked before a and b, asked now a, b and c: a is kept and c is added.
  return [...kept, ...declared.filter(id => isNew(id) && !kept.includes(id))];
}

function reconcileScopes(
  declared: AppPermissions,
  { fs: stored }: AppGrants,
  before: AppPermissions,
  refused: AppRefusals,
): FsScope[] | null {
  const asked = scopesOf(declared).map(
    ({ path, access }): FsScope => ({ path, access: access === 'read-write' ? 'read-write' : 'read' }),
  );
  const allowed = (scopes: FsScope[]) => scopes.flatMap(scope => lessRefused(scope, refused));
  // Null leaves `fs` out of the record, and effectiveGrants then falls back to the app's own
  // folder.
  if (!Array.isArray(stored)) return asked.length > 0 ? allowed(asked) : null;
  // Kept folders are bound by the declaration alone; refusals apply to the added ones.
  const kept = stored.flatMap(scope => boundScope(scope, declared));
  // Compared by path only, so a folder kept for reading stays that way when the app now asks to
  // write there.
  const isKnown = ({ path }: FsScope) => [...scopesOf(before), ...kept].some(scope => scope.path === path);
  return [...kept, ...allowed(asked.filter(scope => !isKnown(scope)))];
}
