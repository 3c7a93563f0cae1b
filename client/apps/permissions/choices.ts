import type { AppPermissions } from '../../../server/shared/records/appPermissions.ts';
import type { AppRecord } from '../../../server/shared/records/apps.ts';
import { BROWSER_PERMISSIONS, LOCAL_PERMISSION_IDS } from '../../../server/shared/rules/appPermissions.ts';
import { translate as t } from '../../shared/i18n.ts';

/** The permissions that are on or off. */
export const GENERAL_PERMISSIONS = ['network', 'knowledge', 'browser'] as const;

export type LocalPermission = (typeof LOCAL_PERMISSION_IDS)[number];

/** The names of their texts in `apps.import`. */
export const PERMISSION_TEXTS: Record<(typeof GENERAL_PERMISSIONS)[number] | LocalPermission, string> = {
  network: 'permNetwork',
  knowledge: 'permKnowledge',
  browser: 'permBrowser',
  localDirectory: 'permLocalDirectory',
  saveAs: 'permSaveAs',
  clipboardImageRead: 'permClipboardImageRead',
  clipboardImageWrite: 'permClipboardImageWrite',
};

const hasItems = (value: unknown): boolean => Array.isArray(value) && value.length > 0;

/** Whether there is anything for the user to allow. */
export function needsPermissionConsent({
  permissions,
  externalResources,
}: Pick<AppRecord, 'permissions' | 'externalResources'>): boolean {
  const declared: AppPermissions = permissions ?? {};
  const ids = [...GENERAL_PERMISSIONS, ...LOCAL_PERMISSION_IDS, ...BROWSER_PERMISSIONS.map(({ id }) => id)];
  return (
    ids.some(id => declared[id] === true) ||
    declared.agents === '*' ||
    [declared.agents, declared.fs, declared.runtimeExternal, externalResources].some(hasItems)
  );
}

/** What can be chosen for something that an app does with this computer, */
export const localModes = () =>
  (['allow', 'ask'] as const).map(value => ({
    value,
    label: t(`apps.import.${value === 'ask' ? 'localPermissionAsk' : 'localPermissionAllow'}`),
  }));

/** and for what a web page may do. */
export const webModes = () =>
  (['allow', 'ask', 'deny'] as const).map(value => ({
    value,
    label: t(`chat.browser.permissionModes.${value}`),
  }));

export const textOfAgents = (agents: unknown): string =>
  agents === '*'
    ? t('apps.import.permAgentsAll')
    : t('apps.import.permAgentsListed', { count: (agents as string[]).length });

export const textOfAccess = (access: string): string =>
  t(`apps.import.${access === 'read-write' ? 'permFsWrite' : 'permFsRead'}`);
