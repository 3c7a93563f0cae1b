import { BookOpen, FolderOpen, FolderPen, Globe, ShieldAlert } from '@lucide/vue';
import type { Component } from 'vue';
import { BROWSER_PERMISSIONS, LOCAL_PERMISSION_IDS } from '../../../server/shared/rules/appPermissions.ts';
import { translate as t } from '../../shared/i18n.ts';

export interface PermissionLine {
  icon: Component;
  text: string;
  hint?: string;
}

/** Everything that a business declares it wants, one thing a line. */
export function permissionLines(declared: unknown): PermissionLine[] {
  const { fs = [], network, knowledge, ...others } = (declared ?? {}) as Record<string, unknown>;
  const scopes = fs as { path: string; access: string }[];
  return [
    ...scopes.map(({ path, access }) => {
      const mayWrite = access === 'read-write';
      return {
        icon: mayWrite ? FolderPen : FolderOpen,
        text: path === 'workspace' ? t('mapSharing.import.workspace') : path,
        hint: t(`mapSharing.import.${mayWrite ? 'fsWrite' : 'fsRead'}`),
      };
    }),
    ...(network === true ? [{ icon: Globe, text: t('mapSharing.import.network') }] : []),
    ...(knowledge === true ? [{ icon: BookOpen, text: t('mapSharing.import.knowledgePermission') }] : []),
    ...Object.entries(others)
      .filter(([, value]) => (Array.isArray(value) ? value.length > 0 : value))
      .map(([id, value]) => ({ icon: ShieldAlert, text: labelOf(id), hint: listed(value) })),
  ];
}

function labelOf(id: string): string {
  if (BROWSER_PERMISSIONS.some(permission => permission.id === id))
    return t(`chat.browser.permissions.${id}`);
  const isKnown = ['browser', 'runtimeExternal', ...LOCAL_PERMISSION_IDS].includes(id);
  return isKnown ? t(`mapSharing.import.permission.${id}`) : id;
}

const listed = (value: unknown) => (Array.isArray(value) ? value.join(', ') : undefined);
