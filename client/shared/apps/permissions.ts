import type { FsScope } from '../../../server/shared/records/appPermissions.ts';
import type { AppRecord } from '../../../server/shared/records/apps.ts';
import type { PermissionMode } from '../../../server/shared/records/config.ts';
import {
  BROWSER_PERMISSIONS,
  LOCAL_PERMISSION_IDS,
  PERMISSION_MODES,
  SWITCHED_PERMISSIONS,
  type SwitchedPermission,
} from '../../../server/shared/rules/appPermissions.ts';
import { translate as t } from '../i18n.ts';
import { agentName } from '../names/agents.ts';
import { useBoardStore } from '../stores/board.ts';
import { joinList, withAside } from '../text.ts';

type Declared = Record<string, unknown> | null | undefined;

const TEXTS: Record<SwitchedPermission | (typeof LOCAL_PERMISSION_IDS)[number], string> = {
  network: 'permNetwork',
  knowledge: 'permKnowledge',
  browser: 'permBrowser',
  localDirectory: 'permLocalDirectory',
  saveAs: 'permSaveAs',
  clipboardImageRead: 'permClipboardImageRead',
  clipboardImageWrite: 'permClipboardImageWrite',
};

/** What an app may do with a permission, in the user's words. */
export const permissionLabel = (id: string): string =>
  id in TEXTS ? t(`apps.import.${TEXTS[id as keyof typeof TEXTS]}`) : t(`chat.browser.permissions.${id}`);

/** What an app asks for, of what it can do with this computer, */
export const askedLocally = (declared: Declared) =>
  LOCAL_PERMISSION_IDS.filter(id => declared?.[id] === true);
/** and of what its web pages can. */
export const askedByPages = (declared: Declared) =>
  BROWSER_PERMISSIONS.filter(({ id }) => declared?.[id] === true);

/**
 * Whether a page is shown like a website; in a frame, nothing keeps it from what web pages can do. Packages may name that
 * in an older form.
 */
export function isInView(ui: unknown): boolean {
  const { type, renderer } = (ui ?? {}) as Partial<Record<'type' | 'renderer', string>>;
  return type === 'browser' || renderer === 'webview';
}

/** With which agents it wants to speak, beside those of its own workflows; null for none. */
export function askedAgents(declared: Declared): '*' | string[] | null {
  const agents = declared?.agents;
  if (agents === '*') return agents;
  return Array.isArray(agents) && agents.length > 0 ? agents : null;
}

/** Whether there is anything for the user to allow. */
export function needsPermissionConsent({
  permissions,
  externalResources,
  ui,
}: Pick<AppRecord, 'permissions' | 'externalResources' | 'ui'>) {
  const { fs, runtimeExternal } = permissions ?? {};
  return (
    SWITCHED_PERMISSIONS.some(id => permissions?.[id] === true) ||
    askedAgents(permissions) !== null ||
    [
      askedLocally(permissions),
      isInView(ui) && askedByPages(permissions),
      fs,
      runtimeExternal,
      externalResources,
    ].some(list => Array.isArray(list) && list.length > 0)
  );
}

/** `names` where the agents aren't named beside it. */
export function agentsLabel(agents: '*' | string[], names: string[] = []): string {
  if (agents === '*') return t('apps.import.permAgentsAll');
  const label = t('apps.import.permAgentsListed', { count: agents.length });
  return names.length > 0 ? withAside(label, joinList(names)) : label;
}

/** How the agents of this computer are called. */
export const namesOfAgents = (agents: '*' | string[]): string[] =>
  agents === '*' ? [] : agents.map(id => agentName(useBoardStore().agents, id));

export const accessLabel = (access: FsScope['access']): string =>
  t(`apps.import.${access === 'read-write' ? 'permFsWrite' : 'permFsRead'}`);

interface ModeOption {
  value: PermissionMode;
  label: string;
}

/** What can be chosen for what an app does with this computer, */
export const localModes = (): ModeOption[] => [
  { value: 'allow', label: t('apps.import.localPermissionAllow') },
  { value: 'ask', label: t('apps.import.localPermissionAsk') },
];
/** and for what its web pages do. */
export const pageModes = (): ModeOption[] =>
  PERMISSION_MODES.map(value => ({ value, label: t(`chat.browser.permissionModes.${value}`) }));
