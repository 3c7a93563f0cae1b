import { existsSync } from 'node:fs';
import { app, Menu, nativeTheme } from 'electron';
import { GUIDE_FILE, LOG_FILE } from '../../server/config.ts';
import { type AppMenuState, buildAppMenu, buildTrayMenu } from '../../server/shared/rules/appMenu/index.ts';
import { serverPort } from '../backend.ts';
import { currentBranding } from '../brand.ts';
import { getTray } from '../tray.ts';
import { openWindow } from '../window.ts';
import { menuActions } from './actions.ts';
import { loadMenuState, menuState, watchMenuState } from './state.ts';

/** From now on the menus show the settings, whoever changes them. */
export function startMenus(): void {
  loadMenuState();
  refreshMenus();
  watchMenuState(() => {
    followTheme();
    refreshMenus();
  });
}

/** The look that was once chosen here would also decide what "Follow System" means, when a browser chooses that. */
function followTheme(): void {
  if (nativeTheme.themeSource !== 'system') nativeTheme.themeSource = menuState.theme;
}

/** After a change of what the menus show or are called. */
export function refreshMenus(): void {
  refreshAppMenu();
  refreshTrayMenu();
}

const actions = menuActions(refreshMenus);

function refreshAppMenu(): void {
  Menu.setApplicationMenu(Menu.buildFromTemplate(buildAppMenu(currentState(), actions)));
}

function refreshTrayMenu(): void {
  const menu = buildTrayMenu(currentState(), { ...actions, onOpen: openWindow });
  getTray()?.setContextMenu(Menu.buildFromTemplate(menu));
}

const currentState = (): AppMenuState => ({
  ...menuState,
  platform: process.platform,
  brandName: currentBranding().title,
  hasLocalGuide: existsSync(GUIDE_FILE),
  serverPort: serverPort(),
  logFile: LOG_FILE,
  hostLocale: app.getLocale(),
});
