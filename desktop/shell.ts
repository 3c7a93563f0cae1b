import { app, dialog, ipcMain } from 'electron';
import { messageOf } from '../server/shared/messageOf.ts';
import { postToBackend, serverPort, startServer, stopServer } from './backend.ts';
import { currentBranding } from './brand.ts';
import { closeSplashWindow, createSplashWindow } from './splash.ts';
import { createWindow, getWindow, retireWindow, showWindow } from './window.ts';

/** What the menus and the updates know of the application. */
export const shell = {
  getWindow,
  createWindow,
  serverPort,
  postToBackend,
  brandTitle: () => currentBranding().title,
  quit: () => app.quit(),
};
export type Shell = typeof shell;

let isQuitting = false;
let isPrepared = false;

/** Starts the application and follows what the system tells it. Each step relies on the ones before it. */
export async function run(): Promise<void> {
  app.on('second-instance', () => showWindow());
  // It goes on in the tray.
  app.on('window-all-closed', () => {});
  app.on('before-quit', event => {
    isQuitting = true;
    if (isPrepared) return;
    event.preventDefault();
    void prepareQuit();
  });
  ipcMain.handle('app:get-version', () => app.getVersion());
  await app.whenReady();
  try {
    app.setName(currentBranding().title);
    createSplashWindow();
    await startServer(endAfterBackend);
    createWindow();
  } catch (error) {
    closeSplashWindow();
    if (isQuitting) return;
    console.error('[Shell] Startup failed', error);
    dialog.showErrorBox(`${currentBranding().title} 启动失败`, messageOf(error));
    app.quit();
  }
}

function endAfterBackend(code: number): void {
  if (isQuitting) return;
  console.error(`[Shell] The backend has ended by itself (${code})`);
  dialog.showErrorBox(currentBranding().title, '后端服务异常退出，应用即将关闭。');
  app.quit();
}

/** Updates are installed where the application quits by itself, so in the end it is asked to do that. */
async function prepareQuit(): Promise<void> {
  retireWindow();
  await stopServer();
  isPrepared = true;
  app.quit();
}
