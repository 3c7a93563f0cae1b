/*
 * Weighs what a page asks to be allowed against what its app declares, and stores the consent if
 * the user agrees. The order matters: the user is asked only about declared wishes, and the
 * backend hears only of wishes that the user has accepted. An undeclared wish, a refusal and a
 * document that has ended all answer `granted: false` and don't throw. The record then takes over
 * the grants that the backend returns.
 */
import type { AppPermissions, FsScope } from '../../../../server/shared/records/appPermissions.ts';
import type { AppRecord } from '../../../../server/shared/records/apps.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  PERMISSION_MODES,
  SWITCHED_PERMISSIONS,
} from '../../../../server/shared/rules/appPermissions.ts';
import { api } from '../../../shared/api/index.ts';
import type { Method } from './page.ts';

type Request = Record<string, unknown>;

/** Asks the user to allow what the app's author has declared, and keeps their consent. */
export const requestPermission: Method = async (page, { permission }) => {
  const app = page.app();
  if (!isDeclaredPermissionRequest(app, permission)) return { granted: false };
  if (!(await page.askUser({ permission })) || page.gone.aborted) return { granted: false };
  // External runtimes are joined with those already granted, without duplicates: ['a'] and a wish
  // for ['a', 'b'] are sent as ['a', 'b']. Other wishes are sent as they were asked.
  const known = app.granted.runtimeExternal;
  const external = permission.runtimeExternal as string[] | undefined;
  const grant = external
    ? { ...permission, runtimeExternal: [...new Set([...known, ...external])] }
    : permission;
  // The record is fetched anew, since `app` dates from before the user was asked.
  page.app().granted = (await api.allowApp(app.id, grant)).granted;
  return { granted: true };
};

/** Whether an app may ask for this at all. */
export function isDeclaredPermissionRequest(
  { permissions }: Pick<AppRecord, 'permissions'>,
  request: unknown,
): request is Request {
  if (typeof request !== 'object' || !request || Array.isArray(request)) return false;
  const wishes = Object.entries(request);
  // `every` is true of an empty list, so the length keeps {} from passing.
  return wishes.length > 0 && wishes.every(([id, value]) => isDeclared(permissions ?? {}, id, value));
}

/**
 * Agents, folders and external runtimes are compared by content. Any other id must be declared as
 * `true` and the value be one that `VALUES` lists for it: 'allow' does for `saveAs` but not for
 * `network`. An id without an entry there is refused.
 */
function isDeclared(declared: AppPermissions, id: string, value: unknown): boolean {
  if (id === 'agents') return areAgentsDeclared(declared.agents, value);
  if (id === 'fs') return Array.isArray(value) && value.every(scope => isScopeDeclared(declared.fs, scope));
  if (id === 'runtimeExternal') return isWithin(declared.runtimeExternal, value);
  const values = VALUES.get(id);
  return declared[id] === true && (values?.includes(value) ?? false);
}

/** What can be wished of the permissions that an author declares with `true`. */
const VALUES = new Map<string, readonly unknown[]>([
  ...SWITCHED_PERMISSIONS.map(id => [id, [true, false]] as const),
  ...LOCAL_PERMISSION_IDS.map(id => [id, [true, 'allow', 'ask']] as const),
  ...BROWSER_PERMISSIONS.map(({ id }) => [id, [true, ...PERMISSION_MODES]] as const),
]);

function areAgentsDeclared(declared: AppPermissions['agents'], value: unknown): boolean {
  if (declared === '*') return value === '*' || isTextList(value);
  return isWithin(declared, value);
}

function isScopeDeclared(declared: FsScope[] | undefined, scope: unknown): boolean {
  // A null scope becomes an empty object and fails on its path instead of throwing.
  const { path, access } = (scope ?? {}) as FsScope;
  if (typeof path !== 'string' || (access !== 'read' && access !== 'read-write')) return false;
  if (path === 'workspace') return true;
  // Paths are compared as text, so '/tmp' doesn't cover '/tmp/a'. Declared read-write covers a
  // wish to read, but not the other way round.
  const known = Array.isArray(declared) ? declared.find(entry => entry?.path === path) : undefined;
  return known !== undefined && (access === 'read' || known.access === 'read-write');
}

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(item => typeof item === 'string');

/**
 * False where nothing is declared or the wish isn't a list of strings; an empty wish passes
 * against a declared list.
 */
const isWithin = (declared: unknown, value: unknown): boolean =>
  Array.isArray(declared) && isTextList(value) && value.every(id => declared.includes(id));
