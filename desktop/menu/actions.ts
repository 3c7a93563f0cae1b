import { pathToFileURL } from 'node:url';
import { app, clipboard, nativeTheme } from 'electron';
import { OFFLINE_HELP_FILE } from '../../server/config.ts';
import type { MenuAction } from '../../server/shared/records/config.ts';
import { type AppMenuActions, resolveMenuLocale } from '../../server/shared/rules/appMenu/index.ts';
import { postToBackend } from '../backend.ts';
import { openOutside } from '../openOutside.ts';
import { checkForUpdates } from '../updates/index.ts';
import { getWindow, openWindow } from '../window.ts';
import { loadMenuState, menuState, persistMenuState } from './state.ts';

/** What the entries of the menus do; `refresh` draws both menus anew. */
export const menuActions = (refresh: () => void): AppMenuActions => ({
  onNavigate(tab, extra) {
    const action: MenuAction = { type: 'navigate', tab, ...extra };
    const isOpen = getWindow() !== null;
    const window = openWindow();
    if (isOpen) sendMenuAction(action);
    else window?.webContents.once('did-finish-load', () => sendMenuAction(action));
  },
  onTheme(theme) {
    // Frames and boxes of the system follow it, and so does the page that follows the system.
    nativeTheme.themeSource = theme;
    store({ theme });
    refresh();
    sendMenuAction({ type: 'theme', theme });
  },
  onAccent(accent) {
    store({ accent });
    refresh();
    sendMenuAction({ type: 'accent', accent });
  },
  onLocale(locale) {
    // The backend can't ask the system.
    postToBackend({ type: 'set-locale', locale: resolveMenuLocale(locale, app.getLocale()) });
    store({ locale });
    refresh();
    sendMenuAction({ type: 'locale', locale });
  },
  onFeature(name, enabled) {
    loadMenuState();
    const features = { ...menuState.features, [name]: enabled };
    store({ features });
    refresh();
    sendMenuAction({ type: 'features', features });
  },
  onOpenAddress: address => void openOutside(address),
  onOpenOfflineHelp: () => void openOutside(pathToFileURL(OFFLINE_HELP_FILE).href),
  onCopy: text => clipboard.writeText(text),
  onCheckUpdates: () => void checkForUpdates({ manual: true }),
  onQuit: () => app.quit(),
});

/** Tells the backend, too, whose other pages know nothing of the menus. */
function store(change: Parameters<typeof persistMenuState>[0]): void {
  if (persistMenuState(change)) postToBackend({ type: 'config-changed' });
}

function sendMenuAction(action: MenuAction): void {
  getWindow()?.webContents.send('menu:action', action);
}
