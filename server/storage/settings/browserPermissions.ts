import type { BrowserPermission } from '../../shared/records/browser.ts';
import type { PermissionMode } from '../../shared/records/config.ts';
import { Refusal } from '../../shared/refusal.ts';
import { BROWSER_PERMISSIONS, PERMISSION_MODES } from '../../shared/rules/appPermissions.ts';
import { changeConfig, loadConfig } from './appFile.ts';

const refusal = (code: string, message: string) => new Refusal(400, message, { code });
const isMode = (mode: unknown): mode is PermissionMode => PERMISSION_MODES.includes(mode as PermissionMode);

/** What would give a website something of the user's, who is asked each time. */
const ASKED: readonly string[] = ['media', 'geolocation', 'clipboard-read', 'display-capture', 'upload'];

/** What the browser of a chat may do, until the user decides otherwise. */
export function list(chatId: string): BrowserPermission[] {
  const stored = loadConfig().agentBrowserPermissions?.[chatId] ?? {};
  return BROWSER_PERMISSIONS.map(({ id, group }) => {
    const mode = stored[id];
    return { id, group, mode: isMode(mode) ? mode : ASKED.includes(id) ? 'ask' : 'allow' };
  });
}

/** Read anew each time: the user may just have changed it. */
export const modeFor = (chatId: string, permission: string): PermissionMode =>
  list(chatId).find(({ id }) => id === permission)?.mode ?? 'deny';

export function update(chatId: string, permission: unknown, mode: unknown): BrowserPermission[] {
  const known = BROWSER_PERMISSIONS.find(({ id }) => id === permission);
  if (!known) throw refusal('INVALID_PERMISSION', '未知浏览器权限');
  if (!isMode(mode)) throw refusal('INVALID_PERMISSION_MODE', '权限模式必须是 allow | ask | deny');
  const { agentBrowserPermissions: all = {} } = loadConfig();
  changeConfig({ agentBrowserPermissions: { ...all, [chatId]: { ...all[chatId], [known.id]: mode } } });
  return list(chatId);
}

/** With the chat: who gets its id later decides anew. */
export function forget(chatId: string): void {
  const { agentBrowserPermissions: all } = loadConfig();
  if (!all?.[chatId]) return;
  const others = Object.entries(all).filter(([id]) => id !== chatId);
  changeConfig({ agentBrowserPermissions: Object.fromEntries(others) });
}
