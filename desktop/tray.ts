/*
 * Keeps a reference to the tray icon, since a collected Tray vanishes; double-clicking it opens
 * the window.
 */
import { Tray } from 'electron';
import { currentBranding, trayIcon } from './brand.ts';
import { openWindow } from './window.ts';

let tray: Tray | null = null;

export const getTray = (): Tray | null => tray;

export function createTray(): void {
  tray = new Tray(trayIcon());
  tray.setToolTip(currentBranding().title);
  tray.on('double-click', openWindow);
}
