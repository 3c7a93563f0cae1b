import { app, ipcMain, shell } from 'electron';
import { serverPort } from './backend.ts';
import { applyBadge } from './badge.ts';
import { DATA_DIR } from './config.ts';
import { getWindow } from './window.ts';

/** Answers what the page asks through its bridge (`pageBridge.ts`). */
export function answerPage(): void {
  ipcMain.handle('app:get-version', () => app.getVersion());
  ipcMain.handle('app:get-server-port', () => serverPort());
  ipcMain.handle('app:show-log-folder', async () => void (await shell.openPath(DATA_DIR)));
  ipcMain.on('app:set-badge-count', (_event, { count, description }) =>
    applyBadge(getWindow(), count, description),
  );
}
