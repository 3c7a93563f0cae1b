/*
 * Opens a small frameless window over the others while the backend starts, and remembers it so
 * that a later call can close it.
 */
import { pathToFileURL } from 'node:url';
import { BrowserWindow } from 'electron';
import { currentBranding, windowIcon } from './brand.ts';
import { asset, SPLASH_PAGE } from './config.ts';

let splashWindow: BrowserWindow | null = null;

/** Shows the brand's picture while the backend starts. */
export function createSplashWindow(): void {
  const { title, iconPath, splashPath } = currentBranding();
  const window = new BrowserWindow({
    width: 420,
    height: 220,
    frame: false,
    alwaysOnTop: true,
    resizable: false,
    backgroundColor: '#ffffff',
    icon: windowIcon(),
    show: false,
    webPreferences: { contextIsolation: true, nodeIntegration: false },
  });
  splashWindow = window;
  // A window closed before its page is ready is already destroyed, and show() would throw on it.
  window.once('ready-to-show', () => !window.isDestroyed() && window.show());
  const image = pathToFileURL(splashPath ?? iconPath ?? asset('icon.png')).href;
  // It may be closed before it has loaded.
  window.loadFile(SPLASH_PAGE, { query: { title, image } }).catch(() => {});
}

export function closeSplashWindow(): void {
  // After the first call the variable is null, so closing again does nothing.
  if (splashWindow && !splashWindow.isDestroyed()) splashWindow.destroy();
  splashWindow = null;
}
