import type { FsScope } from '../../../server/shared/records/appPermissions.ts';
import { BROWSER_PERMISSIONS, LOCAL_PERMISSION_IDS } from '../../../server/shared/rules/appPermissions.ts';
import { translate as t } from '../../shared/i18n.ts';

export interface PermissionLine {
  icon: 'network' | 'knowledge' | 'agents' | 'browser' | 'folder' | 'other';
  /** Of a folder or file. */
  path?: string;
  text: string;
}

/** Says what an app wants to be allowed, one thing a line. */
export function linesOfPermission(request: Record<string, unknown>): PermissionLine[] {
  const { agents, fs } = request as { agents?: '*' | string[]; fs?: FsScope[] };
  const external = request.runtimeExternal as string[] | undefined;
  const lines: (PermissionLine | false)[] = [
    request.network === true && { icon: 'network', text: t('apps.import.permNetwork') },
    request.knowledge === true && { icon: 'knowledge', text: t('apps.import.permKnowledge') },
    agents === '*' && { icon: 'agents', text: t('apps.import.permAgentsAll') },
    Array.isArray(agents) &&
      agents.length > 0 && {
        icon: 'agents',
        text: t('apps.import.permAgentsListed', { count: agents.length }),
      },
    request.browser === true && { icon: 'browser', text: t('apps.import.permBrowser') },
    ...BROWSER_PERMISSIONS.map(({ id }) => Boolean(request[id]) && line(t(`chat.browser.permissions.${id}`))),
    ...LOCAL_PERMISSION_IDS.map(id => Boolean(request[id]) && line(t(`apps.import.${LOCAL_TEXTS[id]}`))),
    external !== undefined &&
      external.length > 0 &&
      line(t('apps.import.permRuntimeExternal', { list: external.join('、') })),
    ...(fs ?? []).map(({ path, access }): PermissionLine => {
      const text = t(`apps.import.${access === 'read-write' ? 'permFsWrite' : 'permFsRead'}`);
      return { icon: 'folder', path, text: `（${text}）` };
    }),
  ];
  return lines.filter(line => line !== false);
}

const line = (text: string): PermissionLine => ({ icon: 'other', text });

const LOCAL_TEXTS = {
  localDirectory: 'permLocalDirectory',
  saveAs: 'permSaveAs',
  clipboardImageRead: 'permClipboardImageRead',
  clipboardImageWrite: 'permClipboardImageWrite',
};
