import type { MenuAction } from '../../server/shared/records/config.ts';

interface DesktopBridge {
  onMenuAction?: (callback: (action: MenuAction) => void) => () => void;
  setBadgeCount?: (count: number, description: string) => void;
}

const offered = (window as { desktopBridge?: DesktopBridge }).desktopBridge;

/** In the desktop shell; a plain browser has neither its menus nor its badge. */
export const isInShell = Boolean(offered);
/** What the desktop shell offers the page. */
export const desktopBridge: DesktopBridge = offered ?? {};
