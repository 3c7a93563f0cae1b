import { isRecord } from '../../../shared/isRecord.ts';
import type { AppGrants, AppPermissions } from '../../../shared/records/appPermissions.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import { mergeGrants, reconcileGrants, refusedOf } from '../permissions/index.ts';

interface GrantWishes {
  /** The choices that came with the save. */
  granted?: unknown;
  /** False: the save can't open anything outside of the app by itself. */
  selfGrant?: unknown;
}

/** What the user's choices are after a save; undefined when there are none. */
export function grantsForSave(
  declared: AppPermissions | undefined,
  before: AppMeta,
  { granted: wishes, selfGrant }: GrantWishes,
): AppGrants | undefined {
  const explicit = isRecord(wishes) ? wishes : null;
  const namesExternal = explicit !== null && 'runtimeExternal' in explicit;
  const chosen = choicesOf(before);
  const merged = explicit ? mergeGrants(chosen, explicit) : chosen;
  const grants = reconcileGrants(declared, merged, before.permissions, {
    grantExternal: selfGrant !== false && !namesExternal,
    refused: refusedOf(before),
  });
  if (namesExternal) {
    const asked = Array.isArray(declared?.runtimeExternal) ? declared.runtimeExternal : [];
    const wanted = Array.isArray(explicit.runtimeExternal) ? explicit.runtimeExternal : [];
    const ids = [...new Set(wanted)].filter(id => asked.includes(id));
    if (ids.length > 0) grants.runtimeExternal = ids;
    else delete grants.runtimeExternal;
  }
  return Object.keys(grants).length > 0 ? grants : undefined;
}

/** What the user has really chosen: a package also comes with a no to all that it never asked for. */
function choicesOf({ permissions, granted }: Pick<AppMeta, 'permissions' | 'granted'>): AppGrants {
  const isAsked = ([id]: [string, unknown]) => id === 'fs' || Boolean(permissions?.[id]);
  return Object.fromEntries(Object.entries(granted ?? {}).filter(isAsked));
}
