import { BrowserWindow, shell } from 'electron';
import { serverPort } from './backend.ts';
import { currentBranding } from './brand.ts';
import { asset, IS_DEV, PAGE_BRIDGE } from './config.ts';
import { judgeLink } from './links.ts';
import { closeSplashWindow } from './splash.ts';

let mainWindow: BrowserWindow | null = null;
let mayClose = false;

export const getWindow = (): BrowserWindow | null => mainWindow;

/** Opens the workbench. Closed by the user, its window only hides, until the application quits. */
export function createWindow(): BrowserWindow {
  const { title, iconPath } = currentBranding();
  const workbench = `http://localhost:${serverPort()}`;
  const window = new BrowserWindow({
    width: 1440,
    height: 900,
    minWidth: 1024,
    minHeight: 640,
    title,
    icon: iconPath ?? asset('app-icon.png'),
    show: false,
    webPreferences: {
      preload: PAGE_BRIDGE,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: !IS_DEV,
      webviewTag: true,
    },
  });
  mainWindow = window;
  const { webContents } = window;
  const openOutside = (url: string) => {
    if (judgeLink(url, workbench) !== 'nowhere') void shell.openExternal(url);
  };
  webContents.setWindowOpenHandler(({ url }) => {
    openOutside(url);
    return { action: 'deny' };
  });
  webContents.on('will-navigate', (event, url) => {
    if (judgeLink(url, workbench) === 'workbench') return;
    event.preventDefault();
    openOutside(url);
  });
  window.once('ready-to-show', () => {
    closeSplashWindow();
    window.show();
    if (IS_DEV) webContents.openDevTools();
  });
  window.on('close', event => {
    if (mayClose) return;
    event.preventDefault();
    window.hide();
  });
  window.on('closed', () => {
    mainWindow = null;
  });
  void window.loadURL(workbench);
  return window;
}

export function showWindow(): void {
  if (!mainWindow) return;
  if (mainWindow.isMinimized()) mainWindow.restore();
  mainWindow.show();
  mainWindow.focus();
}

/** Hides the window, whose page then saves what is being typed, and lets it close from now on. */
export function retireWindow(): void {
  mayClose = true;
  mainWindow?.hide();
}
