import { join } from 'node:path';

/** What a process of Electron tells about itself. */
export function passForElectron(type: 'browser' | 'utility'): void {
  Object.assign(process, {
    type,
    resourcesPath: join(import.meta.dirname, 'resources'),
    // As with the real program, it runs scripts only when ELECTRON_RUN_AS_NODE says so.
    execPath: process.env.ELECTRON_PROGRAM ?? process.execPath,
  });
  Object.defineProperty(process, 'versions', { value: { ...process.versions, electron: '45.8.3' } });
}
