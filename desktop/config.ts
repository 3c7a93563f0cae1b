import { join, resolve } from 'node:path';
import { app } from 'electron';
import { DATA_DIR, ENTERPRISE_CONFIG_DIR, IS_DEV as IS_DEV_BACKEND } from '../server/config.ts';

export { API_KEY, DATA_DIR } from '../server/config.ts';

/** The folder of the built shell, beside the backend's. */
const SHELL_DIR = import.meta.dirname;
/** In the packaged application the backend lies beside the archive that holds the shell. */
export const BACKEND_ENTRY = join(SHELL_DIR, '..', 'server.js').replace('app.asar', 'app.asar.unpacked');
export const PAGE_BRIDGE = join(SHELL_DIR, 'pageBridge.cjs');
export const SPLASH_PAGE = join(SHELL_DIR, 'splash.html');
export const asset = (name: string): string => join(SHELL_DIR, 'assets', name);

/** Started from the project, and not as users would. */
export const IS_DEV = !app.isPackaged && IS_DEV_BACKEND;
/** Lets an application that isn't packaged look for updates too. */
export const UPDATE_DEV_TEST = process.env.VANTREL_UPDATE_DEV_TEST === '1';

/** The environment of the backend, which works in another folder than the shell. */
export function backendEnvironment(lastPort: number): NodeJS.ProcessEnv {
  return {
    ...process.env,
    VANTREL_DATA_DIR: DATA_DIR,
    VANTREL_ENTERPRISE_CONFIG: ENTERPRISE_CONFIG_DIR && resolve(ENTERPRISE_CONFIG_DIR),
    VANTREL_LOCALE: app.getLocale(),
    VANTREL_LAST_PORT: String(lastPort),
  };
}
