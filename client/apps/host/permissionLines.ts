/*
 * Turns the permissions an app asks for into display lines, each with an icon and a text. Switched
 * permissions come first under their own icons, then agents, browser and local permissions,
 * outside resources and finally folders. Entries that were not asked for become false or null on
 * the way and are filtered out at the end, so an empty request gives an empty list.
 */
import type { FsScope } from '../../../server/shared/records/appPermissions.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  SWITCHED_PERMISSIONS,
  type SwitchedPermission,
} from '../../../server/shared/rules/appPermissions.ts';
import {
  accessLabel,
  agentsLabel,
  askedAgents,
  namesOfAgents,
  permissionLabel,
} from '../../shared/apps/permissions.ts';
import { translate as t } from '../../shared/i18n.ts';
import { joinList, withAside } from '../../shared/text.ts';

export interface PermissionLine {
  icon: SwitchedPermission | 'agents' | 'folder' | 'other';
  /** Of a folder or file. */
  path?: string;
  text: string;
}

/** Says what an app wants to be allowed, one thing a line. `places` tells where outside resources and folders are. */
export function linesOfPermission(
  request: Record<string, unknown>,
  places: Record<string, string> = {},
): PermissionLine[] {
  const { fs, runtimeExternal: external } = request as { fs?: FsScope[]; runtimeExternal?: string[] };
  const agents = askedAgents(request);
  // With places { a: 'b' } the id a reads "a (b)"; an id without a place stays as it is.
  const named = (id: string) => (places[id] ? `${id} (${places[id]})` : id);
  const lines: (PermissionLine | false | null)[] = [
    ...SWITCHED_PERMISSIONS.map(id => request[id] === true && { icon: id, text: permissionLabel(id) }),
    agents && { icon: 'agents', text: agentsLabel(agents, namesOfAgents(agents)) },
    ...[...BROWSER_PERMISSIONS.map(({ id }) => id), ...LOCAL_PERMISSION_IDS].map(
      id => Boolean(request[id]) && line(permissionLabel(id)),
    ),
    external !== undefined &&
      external.length > 0 &&
      line(t('apps.import.permRuntimeExternal', { list: joinList(external.map(named)) })),
    ...(fs ?? []).map(
      ({ path, access }): PermissionLine => ({
        icon: 'folder',
        path: places[path] ?? path,
        text: withAside('', accessLabel(access)),
      }),
    ),
  ];
  // Drops just the two markers for what was not asked, so the order above is the order shown.
  return lines.filter(line => line !== false && line !== null);
}

/**
 * Gives the common icon to lines that have none of their own.
 */
const line = (text: string): PermissionLine => ({ icon: 'other', text });
