import { app, dialog, autoUpdater as systemUpdater } from 'electron';
import { getRequestAuth } from '../../server/services/company/index.ts';
import { resolveMenuLocale } from '../../server/shared/rules/appMenu/index.ts';
import { loadCompanyServerConfig, loadConfig } from '../../server/storage/settings/index.ts';
import { UPDATE_DEV_TEST } from '../config.ts';
import { getWindow } from '../window.ts';
import { initUpdater } from './updater.ts';

const FIRST_CHECK_MS = 5000;

let updater: ReturnType<typeof startUpdater> | null = null;

/** Looks for an update now; who has asked for that (`manual`) hears in any case how it ended. */
export async function checkForUpdates(options?: { manual: boolean }): Promise<void> {
  updater ??= startUpdater();
  await (await updater).checkForUpdates(options);
}

export function scheduleAutoCheck(delayMs = FIRST_CHECK_MS): void {
  setTimeout(() => void checkForUpdates(), delayMs);
}

/** Installs the update that is ready, and then starts the application again; answers whether there is one. */
export const installAndStart = async (): Promise<boolean> => Boolean((await updater)?.installAndStart());

async function startUpdater() {
  const { autoUpdater: facility } = await import('electron-updater');
  facility.forceDevUpdateConfig = UPDATE_DEV_TEST;
  return initUpdater({
    facility,
    systemUpdater: process.platform === 'darwin' ? systemUpdater : null,
    version: app.getVersion(),
    dialog,
    getCompanyServerAuth: () => getRequestAuth(loadCompanyServerConfig()),
    getLocale: () => resolveMenuLocale(loadConfig().locale, app.getLocale()),
    getWindow,
  });
}
