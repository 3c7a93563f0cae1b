import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR } from '../config.ts';
import { replaceFile } from '../storage/jsonFile.ts';

const PIDS_DIR = join(DATA_DIR, 'pids');

/** Tells the desktop shell, which waits for this file, where the backend listens. */
export function writePortFile(port: number): void {
  replaceFile(join(DATA_DIR, '.server-port'), String(port));
}

export function writePidFile(name = 'backend'): void {
  try {
    mkdirSync(PIDS_DIR, { recursive: true });
    replaceFile(join(PIDS_DIR, `${name}.pid`), String(process.pid));
  } catch (error) {
    console.error(`[PID] Failed to write ${name}.pid:`, (error as Error).message);
  }
}

export function removePidFiles(): void {
  for (const name of ['backend', 'crewai']) {
    try {
      rmSync(join(PIDS_DIR, `${name}.pid`), { force: true });
    } catch (error) {
      console.warn(`[PID] Failed to remove ${name}.pid:`, (error as Error).message);
    }
  }
}
