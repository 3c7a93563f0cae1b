/*
 * Connects the channels of the page's bridge to the parts of the shell that answer them. Window,
 * port and locale are handed on as functions, so each request sees their present state.
 * `answerPage` may run only once, since Electron refuses a second handler for a channel.
 */
import { app, ipcMain, shell } from 'electron';
import { resolveMenuLocale } from '../server/shared/rules/appMenu/index.ts';
import { loadConfig } from '../server/storage/settings/index.ts';
import { setupAppLocalFilesIpc } from './appLocalFiles/index.ts';
import { serverPort } from './backend.ts';
import { applyBadge } from './badge.ts';
import { setupAgentBrowserIpc } from './browser/index.ts';
import { API_KEY, DATA_DIR } from './config.ts';
import { getWindow } from './window.ts';

/** Answers what the page asks through its bridge (`pageBridge.ts`). */
export function answerPage(): void {
  ipcMain.handle('app:get-version', () => app.getVersion());
  ipcMain.handle('app:get-server-port', () => serverPort());
  ipcMain.handle('app:show-log-folder', async () => void (await shell.openPath(DATA_DIR)));
  // A message without a reply, unlike the handlers above.
  ipcMain.on('app:set-badge-count', (_event, { count, description }) =>
    applyBadge(getWindow(), count, description),
  );
  setupAgentBrowserIpc(getWindow);
  setupAppLocalFilesIpc({
    getWindow,
    getServerPort: serverPort,
    dataDir: DATA_DIR,
    apiKey: API_KEY,
    getLocale: () => resolveMenuLocale(loadConfig().locale, app.getLocale()),
  });
}
