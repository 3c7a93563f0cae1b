/*
 * Builds the application menu and the tray menu as plain templates, which the caller has to
 * install. Both builders resolve the locale first, because the labels depend on it, and then join
 * items written here with those from the shared entries. State is read while a template is built,
 * so a new language, port or log file shows only in a menu that is built again. Clicks go back to
 * the caller through the actions, while items with a role carry no handler.
 */
import {
  choiceEntries,
  helpEntries,
  type MenuActions,
  type MenuItemTemplate,
  type MenuState,
  SEPARATOR,
} from './entries.ts';
import { type MenuLabels, menuLabels } from './labels.ts';
import { resolveMenuLocale } from './language.ts';

export interface AppMenuState extends MenuState {
  platform: string;
  /** Null until the backend is there. */
  serverPort: number | null;
}

export interface AppMenuActions extends MenuActions {
  /**
   * Called from the tray and, outside macOS, from the settings menu. On macOS the application menu
   * quits through its role, without this call.
   */
  onQuit: () => void;
  onCheckUpdates: () => void;
}

/** The application menu of the desktop shell. */
export function buildAppMenu(state: AppMenuState, actions: AppMenuActions): MenuItemTemplate[] {
  const locale = resolveMenuLocale(state.locale, state.hostLocale);
  const labels = menuLabels(locale, state.brandName);
  const isMac = state.platform === 'darwin';
  const command = isMac ? 'Command' : 'Ctrl';
  // Built once for both layouts: on macOS it goes into the application menu, elsewhere to the top
  // of the settings menu, each with its own label.
  const settings = {
    label: isMac ? labels.settingsItem : labels.openSettings,
    accelerator: `${command}+,`,
    click: () => actions.onNavigate('settings'),
  };
  const choices = choiceEntries(labels, state, actions);
  // Only macOS gets an application menu, which already holds settings and quit, so just the
  // choices are left here. Elsewhere this menu has to offer all of them.
  const settingsMenu = isMac
    ? choices
    : [settings, SEPARATOR, ...choices, SEPARATOR, { label: labels.quit, click: actions.onQuit }];
  return [
    ...(isMac ? [applicationMenu(labels, settings, state.brandName)] : []),
    { label: labels.settingsMenu, submenu: settingsMenu },
    editMenu(labels),
    viewMenu(labels, command, isMac),
    {
      label: labels.helpMenu,
      submenu: [
        { label: labels.checkUpdates, click: actions.onCheckUpdates },
        SEPARATOR,
        ...helpEntries(locale, labels, state, actions),
        SEPARATOR,
        ...logEntries(labels, state, actions),
      ],
    },
  ];
}

/** The menu of the tray icon. */
export function buildTrayMenu(
  state: AppMenuState,
  actions: Pick<AppMenuActions, 'onCopy' | 'onOpenAddress' | 'onQuit'> & { onOpen: () => void },
): MenuItemTemplate[] {
  const labels = menuLabels(resolveMenuLocale(state.locale, state.hostLocale), state.brandName);
  return [
    { label: labels.trayOpen, click: actions.onOpen },
    SEPARATOR,
    ...logEntries(labels, state, actions).map(entry => ({ ...entry, enabled: true })),
    SEPARATOR,
    { label: labels.quit, click: actions.onQuit },
  ];
}

function logEntries(
  labels: MenuLabels,
  { logFile, serverPort }: AppMenuState,
  { onCopy, onOpenAddress }: Pick<MenuActions, 'onCopy' | 'onOpenAddress'>,
): MenuItemTemplate[] {
  // With no log file the first entry stays clickable and hands an empty string to `onCopy`.
  return [
    { label: labels.copyLogPath, click: () => onCopy(logFile ?? '') },
    {
      label: labels.openInBrowser,
      enabled: serverPort !== null,
      // The port is captured when the entry is built, so a backend that starts later needs a new
      // menu.
      click: () => onOpenAddress(`http://127.0.0.1:${serverPort}`),
    },
  ];
}

/**
 * The default name steps in only for undefined; an empty brand name would stay empty.
 */
function applicationMenu(
  labels: MenuLabels,
  settings: MenuItemTemplate,
  brandName = 'Vantrel',
): MenuItemTemplate {
  return {
    label: brandName,
    submenu: [
      { label: labels.about, role: 'about' },
      SEPARATOR,
      settings,
      SEPARATOR,
      { label: labels.services, role: 'services' },
      SEPARATOR,
      { label: labels.hide, role: 'hide' },
      { label: labels.hideOthers, role: 'hideOthers' },
      { label: labels.unhide, role: 'unhide' },
      SEPARATOR,
      { label: labels.quitApp, role: 'quit' },
    ],
  };
}

function editMenu(labels: MenuLabels): MenuItemTemplate {
  return {
    label: labels.edit,
    submenu: [
      { label: labels.undo, role: 'undo' },
      { label: labels.redo, role: 'redo' },
      SEPARATOR,
      { label: labels.cut, role: 'cut' },
      { label: labels.copy, role: 'copy' },
      { label: labels.paste, role: 'paste' },
      { label: labels.selectAll, role: 'selectAll' },
    ],
  };
}

/**
 * Accelerators take their modifier from the caller. Zoom in is bound to the equals key, which on a
 * US keyboard spares the user Shift for the plus sign.
 */
function viewMenu(labels: MenuLabels, command: string, isMac: boolean): MenuItemTemplate {
  return {
    label: labels.viewMenu,
    submenu: [
      { label: labels.reload, role: 'reload', accelerator: `${command}+R` },
      SEPARATOR,
      { label: labels.actualSize, role: 'resetZoom' },
      { label: labels.zoomIn, role: 'zoomIn', accelerator: `${command}+=` },
      { label: labels.zoomOut, role: 'zoomOut' },
      SEPARATOR,
      { label: labels.toggleFullscreen, role: 'togglefullscreen' },
      SEPARATOR,
      { label: labels.minimize, role: 'minimize' },
      ...(isMac
        ? ([
            { label: labels.zoom, role: 'zoom' },
            { label: labels.front, role: 'front' },
          ] as const)
        : []),
      { label: labels.closeWindow, role: 'close' },
    ],
  };
}
