import type { PermissionMode } from '../records/config.ts';

/** What a web page may ask for, in the order in which the user is shown it. */
export const BROWSER_PERMISSIONS = [
  { id: 'media', group: 'device' },
  { id: 'geolocation', group: 'device' },
  { id: 'notifications', group: 'device' },
  { id: 'clipboard-read', group: 'device' },
  { id: 'clipboard-sanitized-write', group: 'device' },
  { id: 'fullscreen', group: 'device' },
  { id: 'display-capture', group: 'device' },
  { id: 'download', group: 'actions' },
  { id: 'upload', group: 'actions' },
  { id: 'sensitive', group: 'actions' },
] as const;

export const PERMISSION_MODES: readonly PermissionMode[] = ['allow', 'ask', 'deny'];

/** What is on or off for a mini app. With `browser`, agents may read and operate its page. */
export const SWITCHED_PERMISSIONS = ['network', 'knowledge', 'browser'] as const;
export type SwitchedPermission = (typeof SWITCHED_PERMISSIONS)[number];

/** What a mini app may ask to do with this computer, beside files and programs. */
export const LOCAL_PERMISSION_IDS = [
  'localDirectory',
  'saveAs',
  'clipboardImageRead',
  'clipboardImageWrite',
] as const;

export const FS_ACCESS = ['read', 'read-write'] as const;

interface AppPermissions {
  /** What the app declares that it needs. */
  permissions?: Record<string, boolean>;
  /** What the user chose. */
  granted?: Record<string, string>;
}

/** Whether a mini app may do something. An app that is still being written asks each time. */
export function resolveAppPermission(
  { permissions, granted }: AppPermissions,
  permission: string,
  draft = false,
): PermissionMode {
  if (permissions?.[permission] !== true) return 'deny';
  const mode = granted?.[permission];
  if (draft) return mode === 'deny' ? 'deny' : 'ask';
  return mode === 'ask' || mode === 'deny' ? mode : 'allow';
}
