import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserWindow, type OpenExternalPermissionRequest } from 'electron';
import { atMost } from '../server/shared/atMost.ts';
import { serverPort } from './backend.ts';
import { applyBadge } from './badge.ts';
import { currentBranding, windowIcon } from './brand.ts';
import { observeAgentBrowserWindow } from './browser/index.ts';
import { IS_DEV, PAGE_BRIDGE } from './config.ts';
import { isAtHome, isContact, isWebAddress } from './links.ts';
import { openOutside } from './openOutside.ts';
import { closeSplashWindow } from './splash.ts';
import { mayLoseEditsNow } from './unsaved.ts';

/** What the page's last words need on their way to the backend. */
const SAVING_MS = 300;
/** A page that hangs neither answers nor closes. */
const PATIENCE_MS = 1000;
/** A page that crashes again so soon stays as it is until somebody opens the window. */
const CALM_MS = 60_000;

let preparedWindow: BrowserWindow | null = null;
let mainWindow: BrowserWindow | null = null;
let mayClose = false;

export const getWindow = (): BrowserWindow | null => mainWindow;

/** Makes the first window while the backend starts, so that its page can load as soon as that is ready. */
export function prepareWindow(): void {
  preparedWindow = makeWindow();
}

function makeWindow(): BrowserWindow {
  return new BrowserWindow({
    width: 1440,
    height: 900,
    minWidth: 1024,
    minHeight: 640,
    title: currentBranding().title,
    icon: windowIcon(),
    show: false,
    webPreferences: {
      preload: PAGE_BRIDGE,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: !IS_DEV,
      webviewTag: true,
    },
  });
}

/** Opens the workbench. Closed by the user, its window only hides, until the application quits. */
export function createWindow(): BrowserWindow {
  const workbench = `http://127.0.0.1:${serverPort()}`;
  const window = preparedWindow ?? makeWindow();
  preparedWindow = null;
  mainWindow = window;
  keepAtHome(window, workbench);
  observeAgentBrowserWindow(window);
  let isRevealed = false;
  const reveal = () => {
    if (isRevealed || mayClose) return;
    isRevealed = true;
    closeSplashWindow();
    window.show();
    if (IS_DEV) window.webContents.openDevTools();
  };
  window.once('ready-to-show', reveal);
  // It has the brand's title, whatever the page calls itself.
  window.on('page-title-updated', event => event.preventDefault());
  window.on('focus', () => applyBadge(window, 0));
  window.on('close', event => {
    if (mayClose) return;
    event.preventDefault();
    hide(window);
  });
  // A page that objects to its end, as to "Reload", would otherwise only stay, without a word.
  window.webContents.on('will-prevent-unload', event => {
    if (mayClose || mayLoseEditsNow(window)) event.preventDefault();
  });
  reviveAfterCrash(window);
  window.on('closed', () => {
    mainWindow = null;
  });
  // Also a window whose page could not be loaded is shown: its menu can load it again.
  window
    .loadURL(workbench)
    .catch(error => console.error('[Shell] The workbench did not load', error))
    .finally(reveal);
  return window;
}

/** The page counts what is unread, also while the window is hidden: without it, nobody would hear of a reminder. */
function reviveAfterCrash({ webContents }: BrowserWindow): void {
  let lastCrash = 0;
  webContents.on('render-process-gone', () => {
    const isCalm = Date.now() - lastCrash > CALM_MS;
    lastCrash = Date.now();
    if (!isCalm || mayClose) return;
    // Electron is still busy with its end.
    setImmediate(() => !webContents.isDestroyed() && webContents.reload());
  });
}

/** On macOS, a full screen stays behind, black, when its window is hidden. */
function hide(window: BrowserWindow): void {
  if (process.platform === 'darwin' && window.isFullScreen()) {
    window.once('leave-full-screen', () => window.hide());
    window.setFullScreen(false);
  } else {
    window.hide();
  }
}

/** The window shows the workbench alone: other pages open in the system's browser. */
function keepAtHome({ webContents }: BrowserWindow, workbench: string): void {
  const openLink = (url: string) => {
    if (isWebAddress(url)) void openOutside(url);
  };
  webContents.setWindowOpenHandler(({ url }) => {
    openLink(url);
    return { action: 'deny' };
  });
  webContents.on('will-navigate', (event, url) => {
    if (isAtHome(url, workbench)) return;
    event.preventDefault();
    openLink(url);
  });
  webContents.session.setPermissionRequestHandler((_page, permission, answer, details) =>
    answer(
      permission !== 'openExternal' || isContact((details as OpenExternalPermissionRequest).externalURL),
    ),
  );
  // What is embedded in the page reaches nothing of this computer.
  webContents.on('will-attach-webview', (_event, preferences) => {
    delete preferences.preload;
    Object.assign(preferences, {
      nodeIntegration: false,
      nodeIntegrationInSubFrames: false,
      contextIsolation: true,
      webviewTag: false,
      navigateOnDragDrop: false,
      // Agents go on in their pages while the user does something else.
      backgroundThrottling: false,
    });
  });
}

/** Brings the window to the front, but not while the application quits. */
export function showWindow(): void {
  if (!mainWindow || mayClose) return;
  if (mainWindow.webContents.isCrashed()) mainWindow.webContents.reload();
  if (mainWindow.isMinimized()) mainWindow.restore();
  mainWindow.show();
  mainWindow.focus();
}

/** The same for the tray, the dock and the menus, which also open a window when there is none. */
export function openWindow(): BrowserWindow | null {
  if (mainWindow) showWindow();
  else if (serverPort() !== null && !mayClose) createWindow();
  return mainWindow;
}

/** Closes the window for good. The user sees it go at once; its page first saves what is being typed. */
export async function endWindow(): Promise<void> {
  mayClose = true;
  closeSplashWindow();
  const window = mainWindow;
  if (!window) return;
  window.hide();
  // Its answer says that it has heard of that, however busy it is.
  await atMost(
    PATIENCE_MS,
    window.webContents.executeJavaScript('0').catch(() => {}),
  );
  await sleep(SAVING_MS);
  const closed = once(window, 'closed');
  window.close();
  await atMost(PATIENCE_MS, closed);
  if (!window.isDestroyed()) window.destroy();
}
