import { isRecord } from '../../../shared/isRecord.ts';
import type { AppGrants, AppPermissions } from '../../../shared/records/appPermissions.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import { mergeGrants, reconcileGrants } from '../permissions/index.ts';

interface GrantWishes {
  /** The choices that came with the save. */
  granted?: unknown;
  /** False: the save can't open anything outside of the app by itself. */
  selfGrant?: unknown;
}

/** What the user's choices are after a save; undefined when there are none. */
export function grantsForSave(
  declared: AppPermissions | undefined,
  before: Pick<AppMeta, 'permissions' | 'granted'>,
  { granted: wishes, selfGrant }: GrantWishes,
): AppGrants | undefined {
  const explicit = isRecord(wishes) ? wishes : null;
  const namesExternal = explicit !== null && 'runtimeExternal' in explicit;
  const merged = explicit ? mergeGrants(before.granted, explicit) : before.granted;
  const grants = reconcileGrants(declared, merged, before.permissions, {
    grantExternal: selfGrant !== false && !namesExternal,
  });
  if (namesExternal) {
    const asked = Array.isArray(declared?.runtimeExternal) ? declared.runtimeExternal : [];
    const wanted = Array.isArray(explicit.runtimeExternal) ? explicit.runtimeExternal : [];
    const chosen = [...new Set(wanted)].filter(id => asked.includes(id));
    if (chosen.length > 0) grants.runtimeExternal = chosen;
    else delete grants.runtimeExternal;
  }
  return Object.keys(grants).length > 0 ? grants : undefined;
}
