import type {
  AppGrants,
  AppPermissions,
  AppRefusals,
  FsScope,
} from '../../../shared/records/appPermissions.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from '../../../shared/rules/appPermissions.ts';
import { declaredOf, effectiveGrants, grantedOf, listOf, scopesOf } from './effective.ts';
import { isSamePlace, overlap } from './files.ts';

const SIMPLE = [...SWITCHED_PERMISSIONS, ...BROWSER_PERMISSIONS.map(({ id }) => id), ...LOCAL_PERMISSION_IDS];

/**
 * What the user of an app has refused. About what it asks for now, the choices decide; of all else it is remembered, or an
 * author would get it by leaving it out and asking again.
 */
export function refusedOf(appMeta: AppMeta): AppRefusals | undefined {
  const [declared, granted] = [declaredOf({ appMeta }), grantedOf({ appMeta })];
  const earlier = appMeta.refused ?? {};
  const simple = SIMPLE.map(id => [id, declared[id] === true ? granted[id] : earlier[id]]);
  const isAskedFor = (id: string) => listOf(declared.runtimeExternal).includes(id);
  const lists = {
    agents: refusedAgents(declared, granted, earlier),
    fs: refusedScopes(declared, granted, earlier),
    runtimeExternal: [
      ...listOf(earlier.runtimeExternal).filter(id => !isAskedFor(id)),
      ...listOf(declared.runtimeExternal).filter(id => !listOf(granted.runtimeExternal).includes(id)),
    ],
  };
  const refused = [
    ...simple.filter(([, mode]) => mode === false || mode === 'deny' || mode === 'ask'),
    ...Object.entries(lists).filter(([, list]) => list.length > 0),
  ];
  return refused.length > 0 ? Object.fromEntries(refused) : undefined;
}

/** What its user has refused of what the next version of an app asks for, whatever that calls a folder. */
export function refusedAgain(appMeta: AppMeta, next: AppPermissions): AppRefusals {
  const refused = refusedOf(appMeta) ?? {};
  const open = effectiveGrants({ appMeta }).fs;
  const fs = scopesOf(next).flatMap(({ path, access }): FsScope[] => {
    const isHere = (scope: FsScope) => isSamePlace(scope.path, path);
    const known = open.find(isHere);
    // What was only read until now wasn't refused: the old version may have asked for no more.
    const before = known ? { fs: listOf(refused.fs).filter(isHere) } : refused;
    const [left] = lessRefused({ path, access }, before);
    if (!left) return [{ path, access: 'read' }];
    return left.access === access ? [] : [{ path, access }];
  });
  return { ...refused, fs };
}

function refusedAgents(
  { agents: asked }: AppPermissions,
  { agents: chosen }: AppGrants,
  { agents: earlier = [] }: AppRefusals,
): '*' | string[] {
  if (!asked || chosen === undefined) return earlier;
  if (chosen === null) return '*';
  if (asked === '*') return chosen === '*' ? [] : '*';
  if (earlier === '*' || chosen === '*') return earlier;
  return [...earlier.filter(id => !asked.includes(id)), ...asked.filter(id => !chosen.includes(id))];
}

function refusedScopes(declared: AppPermissions, { fs }: AppGrants, earlier: AppRefusals): FsScope[] {
  const asked = scopesOf(declared);
  if (!Array.isArray(fs)) return listOf(earlier.fs);
  const others = listOf(earlier.fs).filter(({ path }) => !asked.some(scope => isSamePlace(scope.path, path)));
  const now = asked.flatMap(({ path, access }): FsScope[] => {
    // What an earlier refusal has taken from it is no new one.
    if (lessRefused({ path, access }, { fs: others })[0]?.access !== access) return [];
    const chosen = fs.find(scope => scope.path === path);
    if (!chosen) return [{ path, access: 'read' }];
    return access === 'read-write' && chosen.access === 'read' ? [{ path, access }] : [];
  });
  return [...others, ...now];
}

/** What is left of a folder that an app newly asks for, however it is named now. */
export function lessRefused(scope: FsScope, { fs }: AppRefusals): FsScope[] {
  const refused = listOf(fs).filter(({ path }) => overlap(path, scope.path));
  if (refused.some(({ access }) => access === 'read')) return [];
  return [refused.length > 0 ? { ...scope, access: 'read' } : scope];
}
