import type { AccentColor, LocaleSetting, Theme } from '../../server/shared/records/config.ts';
import type { TabId } from './stores/navigation.ts';

/** A choice in the menus of the desktop shell, which has already stored it. */
export type MenuAction =
  | { type: 'navigate'; tab: TabId; docId?: string }
  | { type: 'features'; features: Record<string, boolean> }
  | { type: 'theme'; theme: Theme }
  | { type: 'accent'; accent: AccentColor }
  | { type: 'locale'; locale: LocaleSetting };

interface DesktopBridge {
  onMenuAction?: (callback: (action: MenuAction) => void) => () => void;
  setBadgeCount?: (count: number, description: string) => void;
}

const offered = (window as { desktopBridge?: DesktopBridge }).desktopBridge;

/** In the desktop shell; a plain browser has neither its menus nor its badge. */
export const isInShell = Boolean(offered);
/** What the desktop shell offers the page. */
export const desktopBridge: DesktopBridge = offered ?? {};
