/*
 * Turns an answer of the user into the whole record of grants to be stored; saving it is left to
 * the caller. Both ways in check the answer first and throw on the first thing that the app
 * doesn't ask for or that is malformed, so a refused answer changes nothing. What passes is laid
 * over what the app may do now, and is then cut to its declaration by reconcileGrants.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppGrants, AppPermissions } from '../../../shared/records/appPermissions.ts';
import {
  FS_ACCESS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
} from '../../../shared/rules/appPermissions.ts';
import {
  type Asking,
  declaredOf,
  effectiveGrants,
  grantedOf,
  isMode,
  isWebPermission,
  listOf,
  scopesOf,
} from './effective.ts';
import { mergeGrants } from './merge.ts';
import { reconcileGrants } from './reconcile.ts';
import { denied, invalid } from './refusals.ts';

/** What is to be stored when the user allows or forbids something that the app asks for. */
export function mergeDeclaredGrants(job: Asking, grant: unknown): AppGrants {
  if (!isRecord(grant)) throw invalid('grantObject');
  const declared = declaredOf(job);
  for (const [key, value] of Object.entries(grant)) checkGrant(key, value, declared);
  return change(job, grant);
}

export function updateWebPermission(job: Asking, id: unknown, mode: unknown): AppGrants {
  if (!isWebPermission(id)) throw invalid('unknownWebPermission');
  // Asked before the mode is looked at, so an undeclared permission is refused as such, whatever
  // mode comes with it.
  if (declaredOf(job)[id as string] !== true) throw denied('undeclaredWebPermission');
  if (!isMode(mode)) throw invalid('mode');
  return change(job, { [id as string]: mode });
}

/** Everything that the user isn't asked about stays as it is now, also where nothing is stored about it. */
function change(job: Asking, grant: Record<string, unknown>): AppGrants {
  const declared = declaredOf(job);
  // Undefined agents become null: reconcileAgents would take undefined for "not answered yet" and
  // allow all that the app declares.
  const { agents = null, ...present } = effectiveGrants(job);
  // A switch without an answer is false in `present`. Were it missing here, reconcileGrants would
  // turn it on.
  const stored = { ...grantedOf(job), ...present, agents };
  // The declaration also serves as the previous one, so nothing counts as new and what was left
  // out isn't added.
  return reconcileGrants(declared, mergeGrants(stored, grant), declared);
}

function checkGrant(key: string, value: unknown, declared: AppPermissions): void {
  const refusal = () => denied('undeclared', { key });
  const isLocal = LOCAL_PERMISSION_IDS.some(id => id === key);
  const isFlag = SWITCHED_PERMISSIONS.some(id => id === key);
  if (isWebPermission(key) || isLocal || isFlag) {
    if (declared[key] !== true) throw refusal();
    if (isWebPermission(key) && value !== true && !isMode(value)) throw invalid('webPermission');
    if (isFlag && typeof value !== 'boolean') throw invalid('flag', { key });
    if (isLocal && value !== true && value !== 'allow' && value !== 'ask') throw invalid('localPermission');
  } else if (key === 'agents') {
    const asked = declared.agents;
    // Its own agents are always the app's to speak with.
    if (value === null) return;
    if (asked !== '*' && !Array.isArray(asked)) throw refusal();
    if (value !== '*' && !isTexts(value)) throw invalid('agents');
    // With ['a'] asked for, ['a', 'b'] and '*' are both refused; an app that asks for '*' may be
    // given any list.
    if (asked !== '*' && (value === '*' || !value.every(id => asked.includes(id)))) throw refusal();
  } else if (key === 'fs') {
    if (!isScopes(value)) throw invalid('fs');
    for (const { path, access } of value) {
      const scope = scopesOf(declared).find(entry => entry.path === path);
      // Reading may be granted where writing is asked for, but not the other way round.
      const isAsked = scope && (access === 'read' || scope.access === 'read-write');
      if (path !== 'workspace' && !isAsked) throw refusal();
    }
  } else if (key === 'runtimeExternal') {
    if (!isTexts(value)) throw invalid('runtimeExternal');
    if (!value.every(id => listOf(declared.runtimeExternal).includes(id))) throw refusal();
  } else throw refusal();
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(item => typeof item === 'string');

const isScopes = (value: unknown): value is { path: string; access: string }[] =>
  Array.isArray(value) &&
  value.every(
    scope =>
      isRecord(scope) && typeof scope.path === 'string' && FS_ACCESS.some(access => access === scope.access),
  );
