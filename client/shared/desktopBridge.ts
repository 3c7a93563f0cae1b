import type { MenuAction } from '../../server/shared/records/config.ts';

interface DesktopBridge {
  onMenuAction?: (callback: (action: MenuAction) => void) => () => void;
  setBadgeCount?: (count: number, description: string) => void;
  /** What the page of a mini app does with files and pictures of this computer. */
  invokeAppLocalFiles?: (
    operation: string,
    context: { appId: string; documentId: string; permissions: Record<string, boolean> },
    args: object,
  ) => Promise<{ result?: unknown; error?: { code: string; message: string } } | null>;
  /** Ends that for a page that is gone. */
  cancelAppLocalFiles?: (appId: string, documentId: string) => Promise<unknown>;
}

const offered = (window as { desktopBridge?: DesktopBridge }).desktopBridge;

/** In the desktop shell; a plain browser has neither its menus nor its badge. */
export const isInShell = Boolean(offered);
/** What the desktop shell offers the page. */
export const desktopBridge: DesktopBridge = offered ?? {};
